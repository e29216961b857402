// Answers of models, in the form that the Responses interface streams them.

import { type Fields, fields, isList, isText } from '../../../../model/reading.ts';

/** What the model has said itself, so that nobody takes it for a lost connection. */
export class ModelFailure extends Error {
  readonly isFinal = true;
}

/** What the model answers, in its order. `onText` hears each piece of what it says. */
export async function readChatResponse(
  events: AsyncIterable<unknown>,
  onText: (delta: string) => void,
): Promise<Fields[]> {
  const items = new Map<number, Fields>();
  let isComplete = false;
  for await (const event of events) {
    const { type, output_index: at, item, delta, response, message } = fields(event);
    if (type === 'response.output_item.added' || type === 'response.output_item.done')
      items.set(Number(at), fields(item));
    if ((type === 'response.output_text.delta' || type === 'response.refusal.delta') && isText(delta)) onText(delta);
    if (type === 'response.failed' || type === 'response.incomplete' || type === 'error') {
      const reason = fields(fields(response)['error'])['message'] ?? message;
      throw new ModelFailure(isText(reason) && reason ? reason : 'Chat response did not complete.');
    }
    if (type !== 'response.completed') continue;
    isComplete = true;
    const { output } = fields(response);
    if (isList(output)) for (const [index, entry] of output.entries()) items.set(index, fields(entry));
  }
  if (!isComplete) throw new Error('Chat disconnected before finishing the response.');
  return [...items].sort(([a], [b]) => a - b).map(([, entry]) => entry);
}

/** What the items say to the user; a refusal is an answer, too. */
export const textOf = (items: readonly Fields[]): string =>
  items
    .flatMap(({ type, content }) => (type === 'message' && isList(content) ? content.map(fields) : []))
    .flatMap(({ text, refusal }) => [text, refusal].find((each) => isText(each) && each !== '') ?? [])
    .join('\n');
