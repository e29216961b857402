// Whether a model has a link from somebody else. One of its own making could carry off whatever it has read, to a site that
// a note on the board or a mail has named.

import { type Fields, fields, isList, isText } from '../../model/reading.ts';
import { jobOf, type StoredConversation } from './conversation.ts';

export function isGivenLink(session: Pick<StoredConversation, 'messages' | 'input' | 'jobs'>, link: string): boolean {
  const { input = [], messages } = session;
  // People write it without its beginning.
  const wanted = link.replace(/^https:\/\/|\/$/g, '');
  const has = (value: unknown): boolean => textsIn(value).some((text) => text.includes(wanted));
  for (const item of input) {
    const { type, role, name, call_id: id } = item;
    if (type === 'function_call') {
      // Elsewhere it may have written the link itself, and read it back.
      if (name !== 'register_download_links' && has(item)) return false;
    } else if (
      has(type === 'function_call_output' ? (jobOf(session as StoredConversation, String(id))?.result ?? item) : item)
    )
      return role !== 'assistant';
  }
  return messages.some(({ role, text }) => role === 'user' && text.includes(wanted));
}

function textsIn(value: unknown): string[] {
  if (isText(value)) return [value];
  const { image_url: _, data, ...rest }: Fields = fields(value);
  return (isList(value) ? value : Object.values(rest)).flatMap(textsIn);
}
