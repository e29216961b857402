// Conversations of two people or of a group, and who is there to read them.

import { eventRoutes } from '../../cloud/routes.ts';
import { profileOf } from '../../cloud/service/accounts.ts';
import { member } from '../../cloud/service/guards.ts';
import { people } from '../../cloud/service/members.ts';
import { hash } from '../../cloud/service/sessions.ts';
import { isList, isText, misleading } from '../../model/reading.ts';
import type { Member } from '../../people/presence.ts';
import { Pace } from '../../service/pace.ts';
import { Refusal } from '../../service/refusal.ts';
import { Reply } from '../../service/reply.ts';
import type { Store } from '../../service/store.ts';
import { accountPlace, conversationPlace } from '../../service/streams.ts';
import { on, type Service, type Subject } from '../../service/subject.ts';
import { folded } from '../../text/folded.ts';
import type { Conversation } from '../conversations.ts';
import { conversationRoutes } from '../routes.ts';
import { type ConversationRow, inConversation, membersOf } from './places.ts';
import { markThread, threadTables, unreadReplies } from './threads.ts';

/**
 * Groups have NULL as their `pair`, and UNIQUE lets NULL occur any number of times. Whoever leaves
 * keeps the row with `has_left` set, so `read_seq` is still there on coming back.
 */
const tables = [
  `CREATE TABLE conversations (
     id TEXT PRIMARY KEY, kind TEXT NOT NULL, name TEXT NOT NULL, created_at INTEGER NOT NULL,
     -- The two people of a direct conversation: there is one for each pair.
     pair TEXT UNIQUE
   ) WITHOUT ROWID;
   CREATE TABLE conversation_members (
     conversation TEXT NOT NULL REFERENCES conversations, account TEXT NOT NULL REFERENCES accounts,
     read_seq INTEGER NOT NULL DEFAULT 0, has_left INTEGER NOT NULL DEFAULT 0, PRIMARY KEY (conversation, account)
   ) WITHOUT ROWID;
   CREATE INDEX conversations_of ON conversation_members (account);`,
  threadTables,
];

/** The one who creates a group is among them. */
const mostMembers = 20;
const longestName = 100;
/** Counting goes no further. */
const mostUnread = 1000;
/** Whoever hasn't been heard of for so long isn't there, in milliseconds. */
const absence = 30_000;
/** Whoever comes within so many milliseconds is one piece of news. */
const together = 500;

type InboxRow = ConversationRow & { created_at: number; read_seq: number };
type MemberRow = { conversation: string; id: string; name: string; pictured_at: number };

/** It is read by everybody in a conversation after each message, so pictures are only looked at when they are new. */
function inboxOf(store: Store, me: string, known?: string): { conversations: Conversation[]; pictures: string } {
  const rows = store.all<InboxRow>(
    `SELECT c.*, read_seq FROM conversation_members JOIN conversations c ON id = conversation
     WHERE account = ? AND has_left = 0`,
    me,
  );
  // A group lists those who are still in it. A direct conversation keeps its other person even
  // after they have left, because it has no name but theirs.
  const people = store.all<MemberRow>(
    `SELECT other.conversation, a.id, a.name, a.pictured_at
     FROM conversation_members mine JOIN conversations c ON c.id = mine.conversation
     JOIN conversation_members other ON other.conversation = c.id AND (other.has_left = 0 OR kind = 'direct')
     JOIN accounts a ON a.id = other.account
     WHERE mine.account = ? AND mine.has_left = 0 ORDER BY a.name COLLATE NOCASE`,
    me,
  );
  // One mark for each person and state of the picture, however many conversations are shared.
  // Sorting makes the hash independent of the order by name, so a new name alone doesn't make the
  // pictures count as new.
  const marks = new Set(people.map(({ id, pictured_at }) => `${id} ${pictured_at}`));
  const pictures = hash([...marks].sort().join());
  const avatars = new Map<string, string>();
  // When the caller already knows this hash, every avatar below is an empty string, and the caller
  // has to go on using the pictures it has.
  if (pictures !== known)
    for (const { id } of people) if (!avatars.has(id)) avatars.set(id, profileOf(store, id).avatar);
  // Both queries above ask for the same memberships of this account, so each conversation among
  // `people` finds its list here.
  const byConversation = new Map<string, Member[]>(rows.map(({ id }) => [id, []]));
  for (const { conversation, id, name } of people)
    byConversation.get(conversation)!.push({ id, name, avatar: avatars.get(id) ?? '' });

  const dated = rows.map((row) => {
    const place = conversationPlace(row.id);
    // Replies and deleted messages count here too, so a reply in a thread also moves its
    // conversation up.
    const last = store.get<{ id: string; account: string; created_at: number }>(
      'SELECT id, account, created_at FROM messages WHERE place = ? ORDER BY seq DESC LIMIT 1',
      place,
    );
    // The limit sits inside the subquery, so counting stops early: of 5000 unread messages, 1000
    // are looked at. Replies are left out, since `read_seq` is only moved by reading beside the
    // threads; they are added from `unreadReplies`.
    const { unread } = store.get<{ unread: number }>(
      `SELECT count(*) AS unread FROM
         (SELECT 1 FROM messages WHERE place = ? AND seq > ? AND parent IS NULL AND account <> ? AND deleted = 0 LIMIT ?)`,
      ...[place, row.read_seq, me, mostUnread],
    )!;
    const replies = [...unreadReplies(store, row.id, me).values()].reduce((sum, count) => sum + count, 0);
    const members = byConversation.get(row.id)!;
    const others = members.filter(({ id }) => id !== me).map(({ name }) => name);
    // Without a name of its own, a conversation is called after the others in it, such as "Ann,
    // Bo", in the order of the query. Each member may thus see a different name.
    const conversation: Conversation = {
      ...{ id: row.id, kind: row.kind, name: row.name || others.join(', '), members, unread: unread + replies },
      readSeq: row.read_seq,
      ...{ lastId: last?.id ?? null, lastAt: last?.created_at ?? null, senderId: last?.account ?? null },
    };
    // A conversation without messages is sorted by when it was made, so a new one doesn't sink to
    // the end.
    return { conversation, at: last?.created_at ?? row.created_at };
  });
  return { conversations: dated.sort((a, b) => b.at - a.at).map(({ conversation }) => conversation), pictures };
}

/** The other one of a direct conversation that this account is in. */
export function directPeer(
  store: Store,
  conversation: string,
  account: string,
): { id: string; name: string } | undefined {
  // Answers nothing for a group, for an account that isn't in the conversation, or when the other
  // account is gone. `has_left` isn't asked: somebody who merely left the conversation is still
  // its other person.
  return store.get(
    `SELECT a.id, a.name FROM conversations c
     JOIN conversation_members me ON me.conversation = c.id AND me.account = @account
     JOIN conversation_members other ON other.conversation = c.id AND other.account <> @account
     JOIN accounts a ON a.id = other.account
     WHERE c.id = @conversation AND kind = 'direct' AND left_at IS NULL`,
    { conversation, account },
  );
}

export const conversations: Subject = {
  name: 'conversations',
  tables,

  handlers(service) {
    const { store, streams, now } = service;
    // Shared by the handlers below: the account's stream reports who comes and goes, and the inbox
    // answers with who is there.
    const { online, came, left } = presence(service);
    /** Every group makes the inbox of all its members longer. */
    const pace = new Pace();

    const tell = (accounts: readonly string[]): void => {
      for (const account of accounts) streams.tell(accountPlace(account), { type: 'inbox' });
    };
    /** Something about its people or its name has changed. */
    const tellMembers = (id: string): void => {
      // Two audiences: those who have this conversation open, and the inboxes of its members,
      // wherever they are.
      streams.tell(conversationPlace(id), { type: 'members' });
      tell(membersOf(store, id));
    };

    return [
      on(eventRoutes.account, member, ({ account }) => {
        const stream = streams.open(accountPlace(account.id), account.id);
        return new Reply(stream.status, stream.headers, (response) => {
          // `came` asks whether the account was there before, so it runs before this stream is
          // written. "close" also comes when the connection breaks off, so `left` doesn't depend
          // on a proper goodbye.
          came(account.id);
          stream.write(response);
          response.once('close', () => left(account.id));
        });
      }),

      on(conversationRoutes.inbox, member, ({ account, query }) => ({
        me: account.id,
        ...inboxOf(store, account.id, query.pictures),
        online: online(),
      })),

      on(conversationRoutes.people, member, ({ account, query }) => {
        const words = folded((query.q ?? '').trim());
        // An empty search finds everybody else, since every name contains the empty string.
        const found = people(store).filter(({ id, name }) => id !== account.id && folded(name).includes(words));
        return { people: found.map(({ id, name }) => ({ id, name, avatar: profileOf(store, id).avatar })) };
      }),

      on(conversationRoutes.create, member, async ({ account, body, newId }) => {
        const { users, name } = await body();
        const known = new Set(people(store).map(({ id }) => id));
        // Naming somebody twice, or oneself, does no harm. The cast is made good only below, where
        // each id must be that of a known person.
        const others = [...new Set(isList(users) ? users : [])].filter((id) => id !== account.id) as string[];
        if (!others.length) throw new Refusal(400, 'Choose somebody to write to.');
        // The creator is one more: 19 others make a full group of 20, and 20 others are refused.
        if (others.length >= mostMembers) throw new Refusal(400, `A group has at most ${mostMembers} members.`);
        if (!others.every((id) => known.has(id))) throw new Refusal(404, 'This person is no longer in your workspace.');
        const members = [account.id, ...others];
        // Sorting gives the same text whichever of the two begins: "a" writing to "b" and "b"
        // writing to "a" both look for "a b".
        const pair = others.length === 1 ? members.sort().join(' ') : null;
        // Looking and inserting happen in one transaction, so two people who write to each other
        // at the same moment end up in one conversation.
        const id = store.write(() => {
          const there = pair && store.get<{ id: string }>('SELECT id FROM conversations WHERE pair = ?', pair);
          if (there) {
            // Only the one who asks comes back in. If the other person has left, that stays so.
            store.run(
              'UPDATE conversation_members SET has_left = 0 WHERE conversation = ? AND account = ?',
              ...[there.id, account.id],
            );
            return there.id;
          }
          // A call that comes again under the same id gets what the first one made. This stands
          // before the pace, so finding a conversation costs nothing.
          if (store.get('SELECT 1 FROM conversations WHERE id = ?', newId)) return newId;
          pace.take(account.id, now());
          store.run(
            'INSERT INTO conversations VALUES (?, ?, ?, ?, ?)',
            ...[newId, pair ? 'direct' : 'group', pair ? '' : readName(name), now(), pair],
          );
          for (const each of members)
            store.run('INSERT INTO conversation_members (conversation, account) VALUES (?, ?)', newId, each);
          return newId;
        });
        tell(members);
        return { conversation: { id } };
      }),

      on(conversationRoutes.members, inConversation, ({ account, conversation }) => ({
        me: account.id,
        members: membersOf(store, conversation.id).map((id) => profileOf(store, id)),
      })),

      on(conversationRoutes.profile, inConversation, ({ account, conversation, query }) => {
        const id = query.user || account.id;
        // Without this, any id could be asked for through any conversation.
        if (!membersOf(store, conversation.id).includes(id))
          throw new Refusal(404, 'This person is no longer in this conversation.');
        return { profile: profileOf(store, id) };
      }),

      on(conversationRoutes.rename, inConversation, async ({ account, conversation, body }) => {
        if (conversation.kind !== 'group') throw new Refusal(400, 'Only groups have a name.');
        pace.take(account.id, now());
        // An empty name is allowed: the inbox then calls the group after its members again.
        const name = readName((await body()).name);
        store.run('UPDATE conversations SET name = ? WHERE id = ?', name, conversation.id);
        tellMembers(conversation.id);
        return { name };
      }),

      on(conversationRoutes.read, inConversation, async ({ account, conversation, body }) => {
        const { seq, thread } = await body();
        if (!Number.isSafeInteger(seq)) throw new Refusal(400, 'There is no such message.');
        // A thread has its own mark, so reading it leaves `read_seq` alone, and the other way
        // round.
        if (isText(thread, 100)) {
          if (markThread(store, conversation.id, account.id, thread, seq as number)) tell([account.id]);
          return {};
        }
        // The mark only moves forward. If it stands at 40 and a late call says 35, no row changes
        // and no inbox is told.
        const { changes } = store.run(
          'UPDATE conversation_members SET read_seq = @seq WHERE conversation = @id AND account = @account AND read_seq < @seq',
          { seq: seq as number, id: conversation.id, account: account.id },
        );
        if (changes) tell([account.id]);
        return {};
      }),

      on(conversationRoutes.leave, inConversation, ({ account, conversation }) => {
        store.run(
          'UPDATE conversation_members SET has_left = 1 WHERE conversation = ? AND account = ?',
          ...[conversation.id, account.id],
        );
        // Ended before the news goes out, so that the one who leaves doesn't hear it in this
        // conversation. Their own inbox is told through the account's place instead.
        streams.end(conversationPlace(conversation.id), account.id);
        tell([account.id]);
        tellMembers(conversation.id);
        return {};
      }),
    ];
  },
};

/**
 * What isn't text counts as no name. Trimming comes last, because taking characters out can bare a
 * space at either end: "  Team \n A " becomes "Team A". The length is measured after all this, and
 * a longer name is refused, not cut.
 */
function readName(value: unknown): string {
  const name = isText(value) ? value.replace(/\s+/g, ' ').replace(misleading, '').trim() : '';
  if (name.length > longestName) throw new Refusal(400, `A name has at most ${longestName} characters.`);
  return name;
}

/**
 * Who is there: whoever hears the stream of his account. Streams end and begin again, so nobody leaves at the end of one.
 */
function presence({ streams, now }: Service) {
  /** When somebody was last heard of. */
  const seen = new Map<string, number>();
  // The place of an empty id is the beginning that all places of accounts share; cutting it off
  // leaves the id.
  const prefix = accountPlace('');
  const hearing = (): string[] =>
    streams.places.filter((place) => place.startsWith(prefix)).map((place) => place.slice(prefix.length));
  const online = (): string[] => {
    // Somebody last heard of exactly `absence` ago is already gone. Entries are cleared out here,
    // whenever somebody asks, and a Map allows that while it is being walked.
    for (const [account, at] of seen) if (now() - at >= absence) seen.delete(account);
    // An account can be in both lists, with one page closed a moment ago and another still open,
    // hence the set.
    return [...new Set([...hearing(), ...seen.keys()])];
  };
  const isOnline = (account: string): boolean => online().includes(account);
  /** Everybody learns of those who come and go. After a restart of the service, all of them come at once. */
  let isTelling = false;
  const tellAll = (): void => {
    if (isTelling) return;
    isTelling = true;
    // The first arrival starts the timer, and those that follow within 500 ms share it. Who is to
    // be told is only looked up when it fires, so latecomers are included. `unref` keeps a waiting
    // timer from holding up the end of the process.
    setTimeout(() => {
      isTelling = false;
      for (const account of hearing()) streams.tell(accountPlace(account), { type: 'inbox' });
    }, together).unref();
  };
  return {
    online,
    came(account: string): void {
      // Somebody who returns within 30 seconds still counts as there, so a reconnection is no
      // news.
      if (!isOnline(account)) tellAll();
    },
    left(account: string): void {
      seen.set(account, now());
      // The extra 100 ms make sure that the time in `seen` has run out. A page closes at 0 s,
      // opens again at 10 s and closes at 20 s: the check at 30.1 s still finds the account there,
      // and the one at 50.1 s tells everybody.
      setTimeout(() => {
        if (!isOnline(account)) tellAll();
      }, absence + 100).unref();
    },
  };
}
