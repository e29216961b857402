// One question to a model and its answer, in the shapes of the two sorts of providers: "openai" has Responses, all
// others have Messages.

import { fields, isList, isText } from '../model/reading.ts';
import type { Plan } from './plan/plan.ts';
import { planSchema } from './plan/schema.ts';
import { validatePlan } from './plan/validation.ts';
import { systemRules } from './system-rules.ts';

const name = 'propose_canvas_actions';
const description = 'Carries out supported native edits, or prepares a preview when one is explicitly requested.';

/** `context` is what the model is told of the board. */
export function buildRequest(provider: string, model: string, prompt: string, context: unknown) {
  const content = `${prompt}\n\nBoard reference data: ${JSON.stringify(context)}`;
  if (provider === 'openai')
    return {
      model,
      store: false,
      instructions: systemRules,
      input: content,
      max_output_tokens: 4000,
      tools: [{ type: 'function', name, description, parameters: planSchema, strict: false }],
    };
  return {
    model,
    max_tokens: 4000,
    system: systemRules,
    messages: [{ role: 'user', content }],
    tools: [{ name, description, input_schema: planSchema }],
  };
}

/** A plan wins over whatever the model says beside it. One that can't be carried out makes the whole answer fail. */
export function parseResponse(provider: string, data: unknown): { plan: Plan } | { text: string } {
  const isResponses = provider === 'openai';
  const entries = entriesOf(fields(data)[isResponses ? 'output' : 'content']);
  const call = entries.find(
    (entry) => entry['type'] === (isResponses ? 'function_call' : 'tool_use') && entry['name'] === name,
  );
  if (call) return { plan: validatePlan(isResponses ? JSON.parse(String(call['arguments'])) : call['input']) };
  const parts = isResponses ? entries.flatMap(({ content }) => entriesOf(content)) : entries;
  const said = parts.flatMap(({ type, text }) =>
    type === (isResponses ? 'output_text' : 'text') && isText(text) ? text : [],
  );
  return { text: said.join('\n') || 'No response text returned.' };
}

const entriesOf = (value: unknown) => (isList(value) ? value.map(fields) : []);
