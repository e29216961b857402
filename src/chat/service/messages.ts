// What people write on boards and in conversations.

import { eventRoutes } from '../../cloud/routes.ts';
import { notify, tellNotified } from '../../cloud/service/notify.ts';
import { demandShare } from '../../cloud/service/uploads.ts';
import { isList, isText } from '../../model/reading.ts';
import { Pace, telling, writing } from '../../service/pace.ts';
import { Refusal } from '../../service/refusal.ts';
import { risen } from '../../service/store.ts';
import { accountPlace } from '../../service/streams.ts';
import { on, type Subject } from '../../service/subject.ts';
import { validGif } from '../gifs.ts';
import { type Gif, longestText, type Message, mostFiles, type NewMessage } from '../messages.ts';
import { chatRoutes } from '../routes.ts';
import { attach, detach, hasFiles } from './attachments.ts';
import { findMessage, lastSeq, type MessageRow, messageTables, readPage, writtenBy } from './message-store.ts';
import { membersOf, type Place, participant } from './places.ts';
import { unreadReplies } from './threads.ts';

/**
 * A longer list isn't an error: readMessage then treats the message as mentioning nobody.
 */
const mostMentions = 1000;
/** Different ones to a message. */
const mostEmoji = 50;

/**
 * Each route passes through participant, which supplies the place, and messages are filed under
 * place.key, so boards and conversations share nearly all of the code. A change is stored before
 * tell announces it, because whoever hears of it may read the page at once.
 */
export const messages: Subject = {
  name: 'messages',
  tables: messageTables,

  handlers(service) {
    const { store, streams, now } = service;
    /** A list of notifications has an end: what matters in it mustn't be pushed out by hundreds of mentions. */
    const pace = new Pace();
    // Sending, editing and reacting draw on words, typing on signs, so that signs of typing don't
    // use up what a member may write.
    const words = new Pace(writing);
    const signs = new Pace(telling);

    /** Those who don't look at the place hear of it as well: conversations count what is unread. */
    function tell(place: Place, news: { messageId?: string; senderId?: string; createdAt?: number } = {}): void {
      // Only send fills in the news; after an edit, a deletion or a reaction the event says no
      // more than that something has changed.
      streams.tell(place.key, { type: 'messages', ...news });
      if (place.conversation)
        for (const account of membersOf(store, place.conversation.id))
          streams.tell(accountPlace(account), { type: 'inbox' });
    }

    // Deleted messages are found as well, since their rows stay; edit, remove and react look at
    // the deleted flag themselves.
    function find(place: Place, id: string): MessageRow {
      const message = findMessage(store, place.key, id);
      if (!message) throw new Refusal(404, 'This message is no longer there.');
      return message;
    }

    function own(place: Place, id: string, account: string): MessageRow {
      const message = find(place, id);
      if (message.account !== account) throw new Refusal(403, 'Only the author can change a message.');
      return message;
    }

    return [
      on(eventRoutes.place, participant, ({ account, place }) => streams.open(place.key, account.id)),

      on(chatRoutes.messages, participant, ({ account, place, query }) => {
        // Left out, it stays undefined and readPage starts from the newest message. A word such as
        // "abc" becomes NaN and is refused in the next line.
        const before = query.before === undefined ? undefined : Number(query.before);
        if (before !== undefined && !Number.isSafeInteger(before)) throw new Refusal(400, 'There is no such message.');
        const page = readPage(store, place.key, account.id, query.thread || null, before);
        if (!place.conversation || query.thread) return page;
        const unread = unreadReplies(store, place.conversation.id, account.id);
        const marked = (message: Message): Message => ({ ...message, unreadReplies: unread.get(message.id) ?? 0 });
        // With nothing unread the page goes out without the field, so readers take its absence for
        // 0.
        return unread.size ? { ...page, messages: page.messages.map(marked) } : page;
      }),

      on(chatRoutes.send, participant, async ({ account, place, body }) => {
        const message = readMessage(await body());
        const createdAt = now();
        // What comes again, since its answer was lost, takes no room.
        if (!findMessage(store, place.key, message.id)) {
          words.take(account.id, createdAt);
          demandShare(service, account.id, Buffer.byteLength(message.text), writtenBy(store, account.id));
        }
        // The message is looked up again within the write: two sends with the same id can both
        // have missed it above, and the later one must come out as a repeat instead of failing on
        // the unique index.
        const isNew = await store.writeAside(() => {
          const known = findMessage(store, place.key, message.id);
          if (known && known.account !== account.id)
            throw new Refusal(409, 'This message can’t be sent. Write it anew.');
          if (known) return false;
          if (message.parentId) {
            const root = find(place, message.parentId);
            if (root.parent) throw new Refusal(400, 'Reply to the message that began the thread.');
          }
          // Numbers have to rise within a place, since pages are sorted and cut by them. The last
          // one is read inside the write so that two sends don't start from the same number.
          const seq = risen(lastSeq(store, place.key), createdAt);
          store.run(
            'INSERT INTO messages (place, seq, id, account, text, created_at, parent, gif) VALUES (?, ?, ?, ?, ?, ?, ?, ?)',
            ...[place.key, seq, message.id, account.id, message.text, createdAt, message.parentId, message.gif],
          );
          // Should a file be refused here, the row inserted just above has to go with it, which is
          // why both steps share one write.
          attach(store, place.key, account.id, message.id, message.files);
          // Mentions beyond the pace are dropped and the message is sent all the same, unlike
          // words.take above, which stands before the write. The pace is asked last, so messages
          // that mention nobody don't use it up.
          if (place.board && message.mentions.length && pace.tryTake(account.id, createdAt))
            notify(service, {
              ...{ kind: 'mention', board: place.board.id, by: account.id },
              ...{ to: message.mentions, about: message.id, parent: message.parentId },
            });
          if (place.conversation) {
            const { id, kind } = place.conversation;
            // Whoever has left a direct conversation is back in it as soon as one of the two writes.
            if (kind === 'direct') store.run('UPDATE conversation_members SET has_left = 0 WHERE conversation = ?', id);
          }
          return true;
        });
        // A repeat tells nobody, as nothing has changed.
        if (isNew) tell(place, { messageId: message.id, senderId: account.id, createdAt });
        return {};
      }),

      on(chatRoutes.edit, participant, async ({ account, place, path, body }) => {
        const text = readText((await body()).text);
        const message = own(place, path.message, account.id);
        if (message.deleted) throw new Refusal(409, 'This message has been deleted.');
        // The same text again costs nothing and doesn't mark the message as edited.
        if (message.text === text) return {};
        words.take(account.id, now());
        // Only what is added needs room: from "plan" to "new plan" that is 4 bytes, and a shorter
        // text is accepted even when the share is full.
        const growth = Buffer.byteLength(text) - Buffer.byteLength(message.text);
        if (growth > 0) demandShare(service, account.id, growth, writtenBy(store, account.id));
        // Blank text is fine as long as a GIF or a file remains, the same rule that readMessage
        // applies to new messages.
        if (!text.trim() && message.gif === null && !hasFiles(store, place.key, message.id))
          throw new Refusal(400, 'Write something, or delete the message.');
        store.run(
          'UPDATE messages SET text = ?, edited_at = ? WHERE place = ? AND id = ?',
          ...[text, now(), place.key, message.id],
        );
        tell(place);
        return {};
      }),

      on(chatRoutes.remove, participant, ({ account, place, path }) => {
        const { id, deleted } = own(place, path.message, account.id);
        if (deleted) return {};
        const deleteFiles = store.write(() => {
          // The row stays, emptied, so that its number and the replies naming it as their parent
          // keep their place.
          store.run(
            "UPDATE messages SET deleted = 1, text = '', gif = NULL WHERE place = ? AND id = ?",
            ...[place.key, id],
          );
          store.run('DELETE FROM message_reactions WHERE place = ? AND message = ?', place.key, id);
          return detach(service, place.key, id);
        });
        // Runs only after the write has succeeded; if that fails, the files are still needed.
        deleteFiles();
        tell(place);
        // It goes from the lists of those whom it mentioned.
        if (place.board)
          for (const each of store.all<{ account: string }>(
            "SELECT account FROM notifications WHERE board = ? AND about = ? AND kind = 'mention'",
            ...[place.board.id, id],
          ))
            tellNotified(service, each.account);
        return {};
      }),

      on(chatRoutes.react, participant, async ({ account, place, path, body }) => {
        const { emoji, remove } = await body();
        if (!isText(emoji, 60) || !/^[^\s<>&"]+$/u.test(emoji)) throw new Refusal(400, 'Choose an emoji.');
        const message = find(place, path.message);
        if (message.deleted) throw new Refusal(409, 'This message has been deleted.');
        words.take(account.id, now());
        // In the order of the table's key; the count below takes the first three and leaves out
        // the account.
        const which = [place.key, message.id, emoji, account.id];
        const { changes } = store.write(() => {
          if (remove === true)
            return store.run(
              'DELETE FROM message_reactions WHERE place = ? AND message = ? AND emoji = ? AND account = ?',
              ...which,
            );
          // Counts the other emoji only. On a message with 50 different ones, joining one of them
          // finds 49 and passes, while a new one finds 50 and is refused.
          const { n } = store.get<{ n: number }>(
            'SELECT count(DISTINCT emoji) AS n FROM message_reactions WHERE place = ? AND message = ? AND emoji <> ?',
            ...which.slice(0, 3),
          )!;
          if (n >= mostEmoji) throw new Refusal(409, 'This message has as many different reactions as it can hold.');
          return store.run('INSERT OR IGNORE INTO message_reactions VALUES (?, ?, ?, ?, ?)', ...which, now());
        });
        // Giving a reaction twice, or removing one that isn't there, changes no row and stays
        // silent.
        if (changes) tell(place);
        return {};
      }),

      on(chatRoutes.typing, participant, ({ account, place }) => {
        signs.take(account.id, now());
        streams.tell(place.key, { type: 'typing', userId: account.id, name: account.name });
        return {};
      }),
    ];
  },
};

/**
 * A message after checking: gif is already the JSON text that its column holds, and null stands
 * for no parent or no GIF.
 */
type Read = {
  id: string;
  text: string;
  parentId: string | null;
  files: readonly string[];
  gif: string | null;
  mentions: readonly string[];
};

/**
 * Stops with a 400 at the first field that doesn't fit. Mentions are the exception: unusable ones
 * are left out.
 */
function readMessage({ id, text, parentId, files, gif, mentions }: { [Field in keyof NewMessage]?: unknown }): Read {
  // The sender chooses the id, and by it a repeated send is recognised.
  if (!isText(id) || !/^[\w-]{1,100}$/.test(id)) throw new Refusal(400, 'Invalid message.');
  if (parentId && !isText(parentId, 100)) throw new Refusal(400, 'Invalid message.');
  const attached = files ?? [];
  if (!isList(attached, mostFiles) || !attached.every((file) => isText(file, 100)))
    throw new Refusal(400, `A message has at most ${mostFiles} files.`);
  // Everybody's application loads it.
  if (gif && !validGif(gif)) throw new Refusal(400, 'This GIF can’t be sent. Choose another one.');
  // A file named twice is attached once, in the place of its first mention: a, b, a becomes a, b.
  const read = {
    ...{ id, text: readText(text ?? ''), parentId: (parentId as string) || null },
    files: [...new Set(attached as string[])],
    mentions: isList(mentions, mostMentions) ? mentions.filter((each) => isText(each, 100)) : [],
    gif: gif ? JSON.stringify(gif, gifFields) : null,
  };
  if (!read.text.trim() && !read.files.length && !read.gif) throw new Refusal(400, 'Write something first.');
  return read;
}

/**
 * As the list given to JSON.stringify, these are the only fields that get stored; whatever else
 * was sent with the GIF is dropped.
 */
const gifFields: (keyof Gif)[] = ['id', 'title', 'url', 'preview', 'width', 'height'];

/**
 * Serves new and edited messages alike. The length counts UTF-16 units, so 👍 is 2 here but 4 bytes
 * in the member's share.
 */
function readText(text: unknown): string {
  if (!isText(text)) throw new Refusal(400, 'Invalid message.');
  if (text.length > longestText)
    throw new Refusal(400, `A message has at most ${longestText.toLocaleString('en')} characters.`);
  return text;
}
