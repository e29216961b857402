// Which links the model was given by the user, or by a mail or a document that he has asked for. Any other could carry off
// whatever it has read, to a site that a note on the board has named.

import { type Fields, fields, isList, isText, readJson } from '../../model/reading.ts';
import { jobsOf, type StoredConversation } from './conversation.ts';
import { toolRow } from './tool-rows.ts';

export function madeUpLinks(
  session: Pick<StoredConversation, 'messages' | 'jobs'>,
  links: readonly string[],
): string[] {
  const written = session.messages.flatMap(({ role, asks, text }) => (role === 'user' && !asks ? text : []));
  const brought = jobsOf(session as StoredConversation).flatMap(({ name, status, result }) =>
    toolRow(name)?.source === 'Gmail' && status === 'completed' ? textsIn(result?.content) : [],
  );
  const given = [...written, ...brought];
  // People write them without their beginning.
  return links.filter((link) => {
    const wanted = link.replace(/^https:\/\/|\/$/g, '');
    return !given.some((text) => text.includes(wanted));
  });
}

/** Also those in the JSON that a tool answers: there a link can be written in many ways. */
function textsIn(value: unknown): string[] {
  if (isText(value)) {
    const read = /^\s*[[{]/.test(value) ? readJson(value) : undefined;
    return read ? textsIn(read) : [value];
  }
  const { data: _, ...rest }: Fields = fields(value);
  return (isList(value) ? value : Object.values(rest)).flatMap(textsIn);
}
