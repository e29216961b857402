// What the ids stand for that a model gets in place of addresses. Each is good for an hour, in one run of the
// application, and for the account that it was given to.

import { randomUUID } from 'node:crypto';
import { linkKey } from '../../../imports/project-links.ts';
import type { FollowLinks } from '../../imported.ts';
import type { Downloaded } from './downloads.ts';

export type Source = { name: string /** In bytes, if known. */; size?: number | undefined } & (
  | { kind: 'attachment'; messageId: string; partId: string }
  | { kind: 'link'; url: string }
  /** Its address only says where it lies. */
  | { kind: 'dropbox'; fileId: string; url: string }
);

export type Ticket = Source & {
  owner: string;
  /** In milliseconds. */
  expires: number;
  /** The user wants it although it is large. */
  allowLarge?: boolean;
  /** The user was asked whether it belongs here at all. */
  isWanted?: boolean;
  /** Of the conversation that brings it. */
  follow?: FollowLinks;
  /** Of all who ask for it, the first has it downloaded. */
  download?: Promise<Downloaded>;
};

const lifetime = 3_600_000;
const most = 2000;

export type Tickets = ReturnType<typeof createTickets>;

export function createTickets() {
  const tickets = new Map<string, Ticket>();
  const ids = new Map<string, string>();

  const all = {
    /** The same id for a source that is known already, for another hour. */
    issue(owner: string, source: Source): string {
      const key = `${owner}:${keyOf(source)}`;
      const expires = Date.now() + lifetime;
      const known = ids.get(key);
      if (known) {
        tickets.get(known)!.expires = expires;
        return known;
      }
      for (const [old, id] of ids)
        if (tickets.get(id)!.expires <= Date.now()) {
          tickets.delete(id);
          ids.delete(old);
        }
      if (tickets.size >= most) throw new Error('This import session is full. Restart Assistant after saving.');
      const id = randomUUID();
      ids.set(key, id);
      tickets.set(id, { ...source, owner, expires });
      return id;
    },

    issueLink: (owner: string, url: string, name = url): string => all.issue(owner, { kind: 'link', name, url }),

    /** Nothing for an id of another account, or one that has expired. */
    find(owner: string, id: unknown): Ticket | undefined {
      const ticket = tickets.get(id as string);
      return ticket?.owner === owner && ticket.expires > Date.now() ? ticket : undefined;
    },
  };
  return all;
}

function keyOf(source: Source): string {
  if (source.kind === 'attachment') return `${source.messageId}:${source.partId}`;
  return source.kind === 'dropbox' ? source.fileId : linkKey(source.url);
}

/** Where it comes from, for the user to read. */
export const placeOf = (source: Source, otherwise: string): string => ('url' in source ? source.url : otherwise);
