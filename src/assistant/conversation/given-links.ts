// Which links the model was given by the user, or by a mail or a document that he has asked for. Any other could carry off
// whatever it has read, to a site that a note on the board has named.

import { type Fields, fields, isList, isText, readJson } from '../../model/reading.ts';
import { jobsOf, type StoredConversation } from './conversation.ts';
import { toolRow } from './tool-rows.ts';

/**
 * So many links of one site count in mails. Whoever writes one could put a link for each word there is into it, and would
 * learn from those that are followed what the model has read.
 */
const mostOfSite = 100;

export function madeUpLinks(
  session: Pick<StoredConversation, 'messages' | 'jobs'>,
  links: readonly string[],
): string[] {
  const written = session.messages.flatMap(({ role, asks, text }) => (role === 'user' && !asks ? text : []));
  const brought = jobsOf(session as StoredConversation).flatMap(({ name, status, result }) =>
    toolRow(name)?.source === 'Gmail' && status === 'completed' ? textsIn(result?.content) : [],
  );
  const isFlooded = (link: string): boolean => {
    const site = new URL(link).hostname.split('.').slice(-2).join('.');
    return brought.reduce((sum, text) => sum + text.split(site, mostOfSite + 2).length - 1, 0) > mostOfSite;
  };
  // People write them without their beginning.
  return links.filter((link) => {
    const wanted = link.replace(/^https:\/\/|\/$/g, '');
    const isIn = (text: string): boolean => holds(text, wanted);
    return !written.some(isIn) && !(brought.some(isIn) && !isFlooded(link));
  });
}

/** From its beginning: “dropbox.com” has the name of another site in it. */
function holds(text: string, link: string): boolean {
  for (let at = text.indexOf(link); at >= 0; at = text.indexOf(link, at + 1))
    if (!/[\p{L}\p{N}.@_-]$/u.test(text.slice(Math.max(0, at - 2), at))) return true;
  return false;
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
