// Invitations are texts that people send each other: where the host is, and the secret that lets one person in.

import { readTeamLink } from '../../cloud/team-link.ts';
import { fields, readJson } from '../../model/reading.ts';

const mark = 'PN1.';
const loopback = ['127.0.0.1', 'localhost', '[::1]'];

/** The origin of an address that somebody has typed. What is said there must stay between both ends. */
export function address(value: unknown): string {
  const { protocol, hostname, origin, username, password, pathname, search, hash } = new URL(String(value));
  if (username || password || search || hash || pathname !== '/') throw new Error('Enter only the host address.');
  if (protocol !== 'https:' && !(protocol === 'http:' && loopback.includes(hostname)))
    throw new Error('Internet connections require an HTTPS address.');
  return origin;
}

export type Invitation = { server: string; invite: string };

export const writeInvitation = (invitation: Invitation): string =>
  mark + Buffer.from(JSON.stringify(invitation)).toString('base64url');

export function readInvitation(code: unknown): Invitation {
  const text = String(code).trim();
  if (readTeamLink(text)?.invited)
    throw new Error(
      'This invitation is to a team. Paste it on Home, which opens by the Quillfen icon at the top left.',
    );
  const read = text.startsWith(mark) && readJson(Buffer.from(text.slice(mark.length), 'base64url').toString());
  if (typeof read !== 'object' || !read) throw new Error('Paste a Quillfen invitation.');
  const { server, invite } = fields(read);
  return { server: address(server), invite: String(invite) };
}
