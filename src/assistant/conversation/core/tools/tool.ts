// What a tool is made of: what a model is told of it, and what it does.

import type { Api } from '../../../../cloud/core/api.ts';
import { clamp } from '../../../../model/clamp.ts';
import { type Fields, isText } from '../../../../model/reading.ts';
import type { ImportService } from '../../../imported.ts';
import type { Inspected, Look, Native } from '../../../native.ts';
import type { Plan } from '../../../plan/plan.ts';
import type { ToolResult } from '../../conversation.ts';
import type { ActiveRun, ToolDefinition, VideoStore } from '../parts.ts';

/** The rest of what there is to know of it stands in `toolRows`. */
export type Tool = Omit<ToolDefinition, 'name'> & {
  /** What it will have the board do, or why it can't: the user is asked for nothing that is refused anyway. */
  plan?(call: ToolCall): Plan;
  use(call: ToolCall): unknown;
};

export type ToolCall = { run: ActiveRun; args: Fields; at: ToolServices };

export type ToolServices = {
  native: Native;
  api: Api;
  screenshot(): Promise<ToolResult>;
  videoStore?: VideoStore | undefined;
  stopTransfer(): void;
  inspect(run: ActiveRun, look?: Look): Promise<Inspected>;
  imports: ImportService;
};

export const text = { type: 'string' } as const;
const whole = (minimum: number, maximum?: number) => ({ type: 'integer', minimum, ...(maximum && { maximum }) });
export const paging = (most = 100) => ({ offset: whole(0), limit: whole(1, most) });

export const schema = (properties: Fields, required: readonly string[] = []): Fields => ({
  type: 'object',
  properties,
  required,
  additionalProperties: false,
});

/** A stretch of a list, and where the next one begins. A model may leave both numbers out, or write them as texts. */
export function page<Entry>(entries: readonly Entry[], { offset, limit }: Fields, usual = 100) {
  const from = Math.max(0, Math.trunc(Number(offset)) || 0);
  const next = from + clamp(Math.trunc(Number(limit ?? usual)) || usual, 1, 100);
  return {
    entries: entries.slice(from, next),
    total: entries.length,
    nextOffset: next < entries.length ? next : null,
  };
}

/** One that others offer as well, in the form of this list. */
export const withParameters = (tool: { description: string; parameters: Fields }) => ({
  description: tool.description,
  inputSchema: tool.parameters,
});

/** What tools know of each conversation of a user, until the application ends. */
export function remembering<Memory>(make: () => Memory): (call: ToolCall) => Memory {
  const all = new WeakMap<ToolServices, Map<string, Memory>>();
  return ({ at, run }) => {
    const known = all.get(at) ?? new Map<string, Memory>();
    all.set(at, known);
    const scope = `${run.owner}:${run.session.id}`;
    const memory = known.get(scope) ?? make();
    known.set(scope, memory);
    return memory;
  };
}

const sources = remembering(() => new Map<unknown, Fields>());
/** What was found in the conversation and can be imported, in that order. */
export const sourcesOf = (call: ToolCall): readonly Fields[] => [...sources(call).values()];
export function noteSources(call: ToolCall, ...found: (readonly Fields[] | undefined)[]): void {
  for (const source of found.flat()) if (source?.['importId']) sources(call).set(source['importId'], source);
}

/** Is this the id of something that the user has written in the conversation? What a widget has asked is that only once. */
export const isRequest = ({ session, requestId }: ActiveRun, id: unknown): boolean =>
  session.messages.some(
    (message) =>
      message.id === id &&
      message.role === 'user' &&
      (!message.asks || id === requestId) &&
      isText(message.text) &&
      message.text.trim() !== '',
  );
