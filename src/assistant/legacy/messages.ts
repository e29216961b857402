// The requests of this panel speak the Responses form. For Anthropic they are put into the Messages form, and its answers
// back, so that everything else knows one shape.

import { type Fields, fields, isList, isText } from '../../model/reading.ts';

const entries = (value: unknown): readonly Fields[] => (isList(value) ? value.map(fields) : []);

/** An empty text would be refused, and with it all that is ever said in the conversation. */
const textOf = (content: unknown): string =>
  (isText(content)
    ? content
    : entries(content)
        .map(({ text }) => text ?? '')
        .join('\n')) || 'Continue.';

function blockOf(item: Fields): { role: 'user' | 'assistant'; block: Fields } | undefined {
  const { type, role, call_id: id, name, arguments: args, output, content } = item;
  if (type === 'function_call')
    return { role: 'assistant', block: { type: 'tool_use', id, name, input: JSON.parse(String(args)) } };
  if (type === 'function_call_output')
    return { role: 'user', block: { type: 'tool_result', tool_use_id: id, content: output } };
  if (!role && type !== 'message') return undefined;
  const block = { type: 'text', text: textOf(content) };
  return { role: !role || role === 'assistant' ? 'assistant' : 'user', block };
}

export function anthropicRequest(request: Fields): Fields {
  const { model, instructions, max_output_tokens, input, tools, tool_choice } = request;
  const messages: { role: string; content: Fields[] }[] = [];
  for (const item of entries(input)) {
    const found = blockOf(item);
    if (!found) continue;
    const last = messages.at(-1);
    if (last?.role === found.role) last.content.push(found.block);
    else messages.push({ role: found.role, content: [found.block] });
  }
  return {
    model,
    max_tokens: max_output_tokens,
    system: instructions,
    messages,
    tools: entries(tools).map(({ name, description, parameters }) => ({ name, description, input_schema: parameters })),
    ...(tool_choice ? { tool_choice: { type: 'tool', name: fields(tool_choice)['name'] } } : {}),
  };
}

export const anthropicResponse = (body: unknown): { output: Fields[] } => ({
  output: entries(fields(body)['content']).map(({ type, id, name, input, text = '' }) =>
    type === 'tool_use'
      ? { type: 'function_call', call_id: id, name, arguments: JSON.stringify(input ?? {}) }
      : { type: 'message', role: 'assistant', content: [{ type: 'output_text', text }] },
  ),
});
