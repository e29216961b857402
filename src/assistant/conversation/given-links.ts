// Which links a model has from nobody else. One of its own making could carry off whatever it has read, to a site that a
// note on the board or a mail has named.

import { type Fields, fields, isList, isText } from '../../model/reading.ts';
import { jobOf, type StoredConversation } from './conversation.ts';

export function madeUpLinks(
  session: Pick<StoredConversation, 'messages' | 'input' | 'jobs'>,
  links: readonly string[],
): string[] {
  const { input = [], messages } = session;
  // People write them without their beginning.
  const open = new Map(links.map((link) => [link, link.replace(/^https:\/\/|\/$/g, '')]));
  const madeUp: string[] = [];
  for (const item of input) {
    const { type, role, name, call_id: id } = item;
    if (open.size === 0) break;
    if (name === 'register_download_links') continue;
    const result = type === 'function_call_output' && jobOf(session as StoredConversation, String(id))?.result;
    const texts = textsIn(result || item);
    // Whoever has written it first: the model may have noted it elsewhere, and read it back.
    const isOfModel = type === 'function_call' || role === 'assistant';
    for (const [link, wanted] of open)
      if (texts.some((text) => text.includes(wanted))) {
        open.delete(link);
        if (isOfModel) madeUp.push(link);
      }
  }
  const isSaid = (wanted: string): boolean =>
    messages.some(({ role, text }) => role === 'user' && text.includes(wanted));
  return [...madeUp, ...[...open].flatMap(([link, wanted]) => (isSaid(wanted) ? [] : link))];
}

function textsIn(value: unknown): string[] {
  if (isText(value)) return [value];
  const { image_url: _, data, ...rest }: Fields = fields(value);
  return (isList(value) ? value : Object.values(rest)).flatMap(textsIn);
}
