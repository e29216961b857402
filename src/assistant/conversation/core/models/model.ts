// A way to a model: the online service, a key of the user's own, or the Codex tool. The engine knows nothing else of it.

import type { Fields } from '../../../../model/reading.ts';
import type { ActiveRun, ToolDefinition } from '../parts.ts';

export type ModelRequest = {
  instructions: string;
  /** In the form of the Responses interface. */
  input: readonly Fields[];
  tools: readonly ToolDefinition[];
};

/** Shows a message while it is written: always all of it so far. An empty text takes it back. */
export type Say = (text: string, key?: string) => void;

export type Model = {
  /**
   * Lets the model work on the request, and answers what it said and called. Calls that nobody has carried out are
   * carried out by the engine, which then asks again.
   */
  answer(run: ActiveRun, request: ModelRequest, say: Say): Promise<Fields[]>;
};

/** The request as the Responses interface takes it. Nothing of it is stored there. */
export const responsesRequest = ({ instructions, input, tools }: ModelRequest): Fields => ({
  instructions,
  input,
  ...(tools.length > 0 && {
    tools: tools.map(({ name, description, inputSchema }) => ({
      type: 'function',
      name,
      description,
      parameters: inputSchema,
      strict: false,
    })),
    parallel_tool_calls: false,
  }),
  include: ['reasoning.encrypted_content'],
  max_output_tokens: 16_000,
  store: false,
});
