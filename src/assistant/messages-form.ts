// Everything that is said to models has the form of the Responses interface. For Anthropic it is put into the Messages form,
// and its answers back.

import { type Fields, fields, isList, isText, readJson } from '../model/reading.ts';

/**
 * Whatever isn't a list counts as empty, so a request without `input` or `tools` doesn't fail
 * here.
 */
const entries = (value: unknown): readonly Fields[] => (isList(value) ? value.map(fields) : []);

/** One text, or several parts if there are pictures. An empty text would be refused, and with it all that is ever said. */
function blocksOf(content: unknown): Fields[] {
  const blocks = (isText(content) ? [{ text: content }] : entries(content)).map(
    ({ text, refusal, image_url: image }: Fields): Fields => {
      // Only a base64 data URL with some data becomes a picture: "data:image/png;base64,AAAA"
      // gives the media type "image/png" and the data "AAAA". Everything else is treated as text.
      const [, media, data] = /^data:([^;,]+);base64,(.*)$/s.exec(String(image ?? '')) ?? [];
      if (data) return { type: 'image', source: { type: 'base64', media_type: media, data } };
      return { type: 'text', text: String(text ?? refusal ?? '') };
    },
  );
  // Beside pictures the parts stay separate and in order, and empty texts are dropped. Picture
  // blocks have no `text`, so they pass this filter.
  if (blocks.some(({ type }) => type === 'image')) return blocks.filter(({ text }) => text !== '');
  const text = blocks.map(({ text }) => text).join('\n');
  // Trimming is only for the test: a text that isn't blank keeps its spaces. An empty list of
  // parts joins to an empty string and so becomes "Continue." too.
  return [{ type: 'text', text: text.trim() ? text : 'Continue.' }];
}

function turnOf(item: Fields): { role: 'user' | 'assistant'; blocks: Fields[] } | undefined {
  const { type, role, call_id: id, name, arguments: args, output, content } = item;
  if (type === 'function_call')
    return { role: 'assistant', blocks: [{ type: 'tool_use', id, name, input: fields(readJson(args)) }] };
  if (type === 'function_call_output') {
    // A textual result goes through as it is, even when empty. Only a list of parts takes the way
    // through `blocksOf`.
    const answer = isText(output) ? output : blocksOf(output);
    return { role: 'user', blocks: [{ type: 'tool_result', tool_use_id: id, content: answer }] };
  }
  // Items that are neither calls nor messages, such as reasoning, have no counterpart and are
  // skipped by the caller.
  if (!role && type !== 'message') return undefined;
  // A message without a role counts as the assistant's, and any role other than "assistant"
  // becomes "user".
  return { role: !role || role === 'assistant' ? 'assistant' : 'user', blocks: blocksOf(content) };
}

export function anthropicRequest(request: Fields): Fields {
  const { model, instructions, max_output_tokens, input, tools, tool_choice } = request;
  const messages: { role: string; content: Fields[] }[] = [];
  for (const item of entries(input)) {
    const turn = turnOf(item);
    if (!turn) continue;
    const last = messages.at(-1);
    // Neighbours of one side are joined, so that sides alternate and the results of parallel calls
    // share one user message. The push changes only the array that `turnOf` made, not the request.
    if (last?.role === turn.role) last.content.push(...turn.blocks);
    else messages.push({ role: turn.role, content: turn.blocks });
  }
  const offered = entries(tools);
  return {
    model,
    max_tokens: max_output_tokens,
    system: instructions,
    messages,
    ...(offered.length > 0 && {
      tools: offered.map(({ name, description, parameters }) => ({ name, description, input_schema: parameters })),
    }),
    ...(tool_choice ? { tool_choice: { type: 'tool', name: fields(tool_choice)['name'] } } : {}),
  };
}

/**
 * The reverse of `turnOf` for answers: the input becomes JSON text again, "{}" if there is none,
 * and every block that isn't a tool call is taken as a message.
 */
export const anthropicResponse = (body: unknown): { output: Fields[] } => ({
  output: entries(fields(body)['content']).map(({ type, id, name, input, text = '' }) =>
    type === 'tool_use'
      ? { type: 'function_call', call_id: id, name, arguments: JSON.stringify(input ?? {}) }
      : { type: 'message', role: 'assistant', content: [{ type: 'output_text', text }] },
  ),
});
