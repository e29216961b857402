// The threads of review links: what a board and its guests tell of them, each thing once however often it comes.

import { ARCHIVE_LIMITS } from '../../boards/archive.ts';
import { hash } from '../../cloud/service/sessions.ts';
import { fields, isFlag, isList, isOneOf, isText, textsIn } from '../../model/reading.ts';
import { limits } from '../../model/scene.ts';
import { listsBy } from '../../model/scene-index.ts';
import { Refusal } from '../../service/refusal.ts';
import { type Migrations, risen, type Store } from '../../service/store.ts';
import type { Service } from '../../service/subject.ts';
import type { GuestNews, GuestThread } from '../links/guests.ts';
import type { OperationResult } from '../links/threads.ts';
import {
  authorOf,
  isBoardDrawing,
  linesOf,
  stretchOf,
  type Thread,
  type ThreadReply,
  wordsOf,
} from '../links/threads.ts';

/**
 * SQLite takes no two NULLs for equal, so UNIQUE (review, client_id) lets any number of guests'
 * threads stand side by side with an empty client_id, and the same holds for guest_id and for
 * replies. review_updates keeps a key for each change already carried out, which update() looks
 * at.
 */
export const threadTables: Migrations = [
  `CREATE TABLE review_threads (
     id TEXT PRIMARY KEY, review TEXT NOT NULL REFERENCES reviews, client_id TEXT, guest_id TEXT, source_id TEXT NOT NULL,
     author TEXT NOT NULL, text TEXT NOT NULL, time REAL NOT NULL, end_time REAL, created_at INTEGER NOT NULL,
     resolved INTEGER NOT NULL, shared INTEGER NOT NULL, origin TEXT NOT NULL, version INTEGER NOT NULL,
     deleted INTEGER NOT NULL, strokes TEXT NOT NULL, styles TEXT NOT NULL,
     UNIQUE (review, client_id), UNIQUE (review, guest_id)
   );
   CREATE INDEX threads_by_version ON review_threads (review, version);
   CREATE TABLE review_replies (
     id TEXT PRIMARY KEY, thread TEXT NOT NULL REFERENCES review_threads, client_id TEXT, guest_id TEXT,
     author TEXT NOT NULL, text TEXT NOT NULL, created_at INTEGER NOT NULL, origin TEXT NOT NULL,
     UNIQUE (thread, client_id), UNIQUE (thread, guest_id)
   );
   CREATE TABLE review_updates (review TEXT NOT NULL, key TEXT NOT NULL, PRIMARY KEY (review, key)) WITHOUT ROWID;`,
];

/**
 * As SQLite stores it: resolved and deleted are 0 or 1 here, and threadsOf turns them into
 * booleans for the board.
 */
type Row = Omit<Thread, 'resolved' | 'deleted' | 'replies'> & { resolved: number; deleted: number };
type ReplyRow = ThreadReply & { thread: string; origin: Thread['origin'] };

/**
 * created_at is stored in milliseconds and read in seconds: 1700000000500 becomes 1700000000.5.
 * The division by 1000.0 keeps the fraction, which whole numbers would lose. guest_id is left out,
 * so no reader of these fields can pass it on.
 */
const threadFields = `id, client_id, source_id, author, text, time, end_time, created_at / 1000.0 AS created_at, resolved,
  shared, origin, version, deleted, strokes, styles`;

/**
 * Replies have no version of their own. They are chosen by that of their thread, so a thread that
 * changed brings all its replies and not just the new ones. Threads are inserted with version 0,
 * hence the default of -1, which lets every one through.
 */
function repliesOf(store: Store, review: string, since = -1): ReadonlyMap<string, readonly ReplyRow[]> {
  const replies = store.all<ReplyRow>(
    `SELECT r.id, r.client_id, r.author, r.text, r.created_at / 1000.0 AS created_at, r.origin, thread
     FROM review_replies r JOIN review_threads t ON t.id = thread WHERE review = ? AND version > ? ORDER BY r.rowid`,
    ...[review, since],
  );
  return listsBy(replies, ({ thread }) => thread);
}

/** Everything, for the board. */
export function threadsOf(store: Store, review: string): Thread[] {
  const replies = repliesOf(store, review);
  return store
    .all<Row>(`SELECT ${threadFields} FROM review_threads WHERE review = ? ORDER BY rowid`, review)
    .map((row) => ({
      ...row,
      resolved: row.resolved === 1,
      deleted: row.deleted === 1,
      replies: (replies.get(row.id) ?? []).map(({ thread: _, origin: __, ...reply }) => reply),
    }));
}

/** What guests may see of it, as far as it is new to them. `sources` are the files in their order. */
export function newsForGuests(store: Store, review: string, sources: readonly string[], since: number): GuestNews {
  // Must use the same `since` as the query of the threads below, or a thread would come without
  // its replies.
  const replies = repliesOf(store, review, since);
  const news = { version: versionOf(store, review), threads: [] as GuestThread[], gone: [] as string[] };
  for (const row of store.all<Row>(
    `SELECT ${threadFields} FROM review_threads WHERE review = ? AND version > ? ORDER BY rowid`,
    ...[review, since],
  )) {
    const { id, author, text, time, end_time, created_at, origin, strokes, styles } = row;
    // Of a thread that is deleted or no longer shared, guests get the id alone. It may name one
    // that a guest has never seen.
    if (row.deleted || !row.shared) {
      news.gone.push(id);
      continue;
    }
    // The fields are picked by name, so that client_id, source_id and the version don't reach
    // guests. The file is given as its place in `sources` instead, which is -1 if it isn't among
    // them.
    news.threads.push({
      ...{ id, author, text, time, end_time, created_at, origin, strokes, styles },
      resolved: row.resolved === 1,
      file: sources.indexOf(row.source_id),
      isDrawing: isBoardDrawing(row),
      replies: (replies.get(id) ?? []).map(({ thread: _, client_id: __, ...reply }) => reply),
    });
  }
  return news;
}

/**
 * The review must exist: without a row, reading its version throws.
 */
const versionOf = (store: Store, review: string): number =>
  store.get<{ version: number }>('SELECT version FROM reviews WHERE id = ?', review)!.version;

/** A thread has changed: whoever asks for what is new finds it. Call it within the transaction. */
function note({ store, now }: Service, review: string, thread: string): void {
  // Review and thread get the same number. Without the one on the thread, the queries with
  // `version > ?` would pass it over; without the one on the review, news would carry an old
  // version.
  const version = risen(versionOf(store, review), now());
  store.run('UPDATE reviews SET version = ? WHERE id = ?', version, review);
  store.run('UPDATE review_threads SET version = ? WHERE id = ?', version, thread);
}

/** Of any content: what comes in is cut here. */
type Words = Readonly<Record<string, unknown>>;
/**
 * The origin decides which of the columns client_id and guest_id gets the name. The other one
 * stays NULL.
 */
type From = { origin: 'app'; clientId: string } | { origin: 'guest'; guestId: string };

/** Only guests' drawings are written anew: a board's must come back to it letter by letter. */
function drawn(words: Words, origin: Thread['origin']): { strokes: string; styles: string } {
  // For a guest, strokes and styles come from the same lines, so the two lists are equally long
  // and belong together by index. For a board, each list is stored as it came, and whatever isn't
  // a list becomes an empty one.
  const lines = linesOf(words);
  if (origin === 'guest')
    return {
      strokes: JSON.stringify(lines.map(({ stroke }) => stroke)),
      styles: JSON.stringify(lines.map(({ style }) => style)),
    };
  const text = (list: unknown): string => JSON.stringify(isList(list) ? list : []);
  return { strokes: text(words.strokes), styles: text(words.styles) };
}

/**
 * Neither looks for a thread of the same name nor for room: change() does both beforehand. The
 * caller also has to hold the transaction, since the insert and note() belong together.
 */
export function addThread(service: Service, review: string, source: string, words: Words, from: From): void {
  const { store, now, newId } = service;
  const id = newId();
  const { start, end } = stretchOf({ time: words.time, end_time: words.end });
  const { strokes, styles } = drawn(words, from.origin);
  // The values go by the order of the columns in threadTables. The fixed ones say that a new
  // thread is shared, has version 0 and isn't deleted. note() raises the version right after, for
  // which the row must already be there.
  store.run(
    'INSERT INTO review_threads VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, 1, ?, 0, 0, ?, ?)',
    ...[
      id,
      review,
      from.origin === 'app' ? from.clientId : null,
      from.origin === 'guest' ? from.guestId : null,
      source,
    ],
    ...[authorOf(words.author), wordsOf(words.text), start, end, now(), words.resolved === true ? 1 : 0],
    ...[from.origin, strokes, styles],
  );
  note(service, review, id);
}

export function addReply(service: Service, review: string, thread: string, words: Words, from: From): void {
  const { store, now, newId } = service;
  // Counted before the insert: with limits.replies there already, the next one is refused and
  // nothing is written.
  const { n } = store.get<{ n: number }>('SELECT count(*) AS n FROM review_replies WHERE thread = ?', thread)!;
  if (n >= limits.replies) throw new Refusal(409, 'This comment has as many replies as it can hold.');
  store.run(
    'INSERT INTO review_replies VALUES (?, ?, ?, ?, ?, ?, ?, ?)',
    ...[newId(), thread, from.origin === 'app' ? from.clientId : null, from.origin === 'guest' ? from.guestId : null],
    ...[authorOf(words.author), wordsOf(words.text), now(), from.origin],
  );
  note(service, review, thread);
}

/**
 * What a guest sends again takes the place of what came before: its answer may have been lost, and he has gone on writing.
 * Answers whether there was anything of that name.
 */
export function reword(service: Service, review: string, guestId: string, words: Words): boolean {
  const { store } = service;
  const named = { review, guestId, author: authorOf(words.author), text: wordsOf(words.text) };
  return store.write(() => {
    // A guest's name may stand for a thread or for a reply, so both are looked up. If both are
    // found, the thread is the one that is changed.
    const thread = store.get<{ id: string; strokes: string }>(
      'SELECT id, strokes FROM review_threads WHERE review = @review AND guest_id = @guestId',
      named,
    );
    const reply = store.get<{ id: string; thread: string }>(
      `SELECT r.id, thread FROM review_replies r JOIN review_threads t ON t.id = thread
       WHERE review = @review AND r.guest_id = @guestId`,
      named,
    );
    const drawing = drawn(words, 'guest');
    // Room is asked for only if the drawing grows. So a guest can still mend his words or shorten
    // a drawing when the review is full.
    if (thread && drawing.strokes.length > thread.strokes.length) requireRoomToDraw(store, review);
    // The comparison with <> leaves a row alone that already says the same. Then `changes` is 0,
    // the version stays, and nobody is told of the same thread twice.
    const { changes } = thread
      ? store.run(
          `UPDATE review_threads SET author = @author, text = @text, strokes = @strokes, styles = @styles
           WHERE id = @id AND (author, text, strokes) <> (@author, @text, @strokes)`,
          { ...named, ...drawing, id: thread.id },
        )
      : store.run(
          'UPDATE review_replies SET author = @author, text = @text WHERE id = @id AND (author, text) <> (@author, @text)',
          { ...named, id: reply?.id ?? '' },
        );
    // For a reply this is the thread that holds it, since versions are kept there. The answer is
    // true even if nothing had to be changed, because the name was found.
    const changed = thread?.id ?? reply?.thread;
    if (changes && changed) note(service, review, changed);
    return !!changed;
  });
}

/**
 * The id comes from outside and is checked along with the review, so a thread of another review is
 * not found. Deleted threads are found, which lets an update take a deletion back.
 */
export const threadIn = (store: Store, review: string, id: unknown): Row | undefined =>
  isText(id, 100)
    ? store.get<Row>(`SELECT ${threadFields} FROM review_threads WHERE id = ? AND review = ?`, id, review)
    : undefined;

/** What the board calls its own user: to a guest, that would be himself. */
const nameless = 'You';

/**
 * Carries out what a board tells in the name of an account. Each operation counts by itself, and one that can't be taken
 * keeps no other away.
 */
export function carryOut(
  service: Service,
  review: string,
  sources: readonly string[],
  operations: readonly unknown[],
  account: string,
): OperationResult[] {
  // Made once for the whole call, so that all its operations draw on the same room.
  const take = roomToSay(service.store, review);
  return operations.map((value) => {
    const known = fields(value);
    const operation = known.author === nameless ? { ...known, author: account } : known;
    const clientId = isText(operation.clientId, 300) ? operation.clientId : '';
    try {
      if (!clientId) throw new Refusal(400, 'This change has no name.');
      // Each operation gets a transaction of its own. With one around them all, a refusal would
      // concern its neighbours too.
      service.store.write(() => change(service, review, sources, { ...operation, clientId }, take));
      return { clientId, ok: true };
    } catch (error) {
      // Only a refusal below 500 becomes the answer to its operation. Any other error ends the
      // whole call, and the operations after it are not tried.
      if (error instanceof Refusal && error.status < 500) return { clientId, error: error.message };
      throw error;
    }
  });
}

type Operation = { readonly [field: string]: unknown; readonly clientId: string };

function change(
  service: Service,
  review: string,
  sources: readonly string[],
  operation: Operation,
  take: (bytes: number) => void,
): void {
  const { store } = service;
  const { kind, clientId, id, sourceId } = operation;
  const from = { origin: 'app', clientId } as const;
  if (kind === 'create') {
    // A board may send again what has already arrived. That counts as done and is answered with
    // ok, even if there is no more room by now, as this comes before the checks. Without it, the
    // UNIQUE constraint would throw an error that isn't a Refusal and break off the call.
    if (store.get('SELECT 1 FROM review_threads WHERE review = ? AND client_id = ?', review, clientId)) return;
    if (!isOneOf(sourceId, sources)) throw new Refusal(400, 'This item is not part of the review.');
    requireRoom(store, review, sourceId);
    take(JSON.stringify(operation).length);
    addThread(service, review, sourceId, operation, from);
    return;
  }
  const thread = threadIn(store, review, id);
  if (!thread) throw new Refusal(404, 'This comment is not part of the review.');
  if (kind === 'reply') {
    // As with threads, a repeated reply is done already. Its name need only be unique within the
    // thread.
    if (store.get('SELECT 1 FROM review_replies WHERE thread = ? AND client_id = ?', thread.id, clientId)) return;
    take(wordsOf(operation['text']).length);
    addReply(service, review, thread.id, operation, from);
  } else if (kind === 'update') update(service, review, thread, operation, take);
  else throw new Refusal(400, 'Unknown change of a review.');
}

function update(
  service: Service,
  review: string,
  thread: Row,
  operation: Operation,
  take: (bytes: number) => void,
): void {
  const { store } = service;
  const { deleted, shared, resolved, strokes, styles, withdrawn } = fields(operation.fields);
  const gone = textsIn(withdrawn);
  // The same name with the same fields counts once. If resolved: true is followed by resolved:
  // false and the first then arrives again, its key is known and the thread stays open.
  const key = hash(JSON.stringify([operation.clientId, deleted, shared, resolved, strokes, styles, ...gone]));
  if (!store.run('INSERT OR IGNORE INTO review_updates VALUES (?, ?)', review, key).changes) return;
  // A field that is missing or of another type keeps the stored value, so an update may carry just
  // what has changed.
  const flag = (value: unknown, was: number): number => (isFlag(value) ? Number(value) : was);
  const list = (value: unknown, was: string): string => (isList(value) ? JSON.stringify(value) : was);
  const [lines, looks] = [list(strokes, thread.strokes), list(styles, thread.styles)];
  // Only the difference counts. A drawing that goes from 300 letters to 100 gives take(-200),
  // which makes room for the operations after it.
  take(lines.length + looks.length - thread.strokes.length - thread.styles.length);
  store.run(
    'UPDATE review_threads SET deleted = ?, shared = ?, resolved = ?, strokes = ?, styles = ? WHERE id = ?',
    ...[flag(deleted, thread.deleted), flag(shared, thread.shared), flag(resolved, thread.resolved)],
    ...[lines, looks, thread.id],
  );
  // Guests' replies have no client_id, so none of them can be withdrawn here.
  for (const reply of gone)
    store.run('DELETE FROM review_replies WHERE thread = ? AND client_id = ?', thread.id, reply);
  note(service, review, thread.id);
}

/** One comment more than a board holds, and it could take none of them. */
export function requireRoom(store: Store, review: string, source: string): void {
  // Deleted threads don't count against the number of comments, though roomToSay still counts
  // their bytes.
  const { n } = store.get<{ n: number }>(
    'SELECT count(*) AS n FROM review_threads WHERE review = ? AND source_id = ? AND deleted = 0',
    ...[review, source],
  )!;
  if (n >= limits.comments) throw new Refusal(409, 'This file has as many comments as it can hold.');
}

/** A board is answered with all that was ever said and drawn at a link, and its file holds no more than that. */
export function roomToSay(store: Store, review: string): (bytes: number) => void {
  // total() gives 0 where there are no rows, while sum() would give NULL and make the whole
  // addition NULL.
  const { said } = store.get<{ said: number }>(
    `SELECT (SELECT total(octet_length(strokes) + octet_length(styles) + octet_length(text))
               FROM review_threads WHERE review = @review) +
            (SELECT total(octet_length(r.text)) FROM review_replies r JOIN review_threads t ON t.id = thread
               WHERE review = @review) AS said`,
    { review },
  )!;
  let left = ARCHIVE_LIMITS.metadata - said;
  return (bytes) => {
    // Math.max matters once a review is over the limit. With left at -50, an update that only
    // resolves a thread takes 0 bytes, and 0 > 0 lets it pass, where 0 > -50 would refuse it.
    if (bytes > Math.max(0, left))
      throw new Refusal(409, 'This review has as many comments and drawings as it can hold. Share it anew.');
    left -= bytes;
  };
}

/** Of all that guests draw at one link. Each line becomes a drawing on the board, which can't hold any number of them. */
const mostDrawn = { lines: 5000, letters: 16_000_000 };

export function requireRoomToDraw(store: Store, review: string): void {
  // Looks at what is there, not at what is coming: with 4,999 lines one more drawing is still
  // taken, with 5,000 none. Deleted threads give their room back. json_array_length needs strokes
  // to be a JSON list, as drawn() writes it.
  const { lines, letters } = store.get<{ lines: number; letters: number }>(
    `SELECT total(json_array_length(strokes)) AS lines, total(length(strokes)) AS letters
     FROM review_threads WHERE review = ? AND origin = 'guest' AND deleted = 0`,
    review,
  )!;
  if (lines >= mostDrawn.lines || letters >= mostDrawn.letters)
    throw new Refusal(409, 'This review has as many drawings as it can hold. Write what you mean.');
}
