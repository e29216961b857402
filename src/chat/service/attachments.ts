// Files that go with messages: one is announced, then uploaded, then named by the message that it comes with.

import { extname } from 'node:path';
import { largestFile } from '../../cloud/service/uploads.ts';
import { mimeType } from '../../media/media-types.ts';
import { byteLimit } from '../../model/byte-limit.ts';
import { isText, isWithin, misleading } from '../../model/reading.ts';
import { Pace, writing } from '../../service/pace.ts';
import { Refusal } from '../../service/refusal.ts';
import { file } from '../../service/reply.ts';
import type { Store } from '../../service/store.ts';
import { on, type Service, type Subject, type UploadKind } from '../../service/subject.ts';
import { chatRoutes } from '../routes.ts';
import { writtenBy } from './message-store.ts';
import { participant, placeOf } from './places.ts';

/**
 * `file` and `message` begin as NULL: a finished upload fills in the first, `attach` the second,
 * together with `rank`, the file's position in its message. `place` is a key such as "board:" and
 * an id.
 */
const tables = [
  `CREATE TABLE attachments (
     id TEXT PRIMARY KEY, place TEXT NOT NULL, account TEXT NOT NULL, name TEXT NOT NULL, size INTEGER NOT NULL,
     created_at INTEGER NOT NULL, file TEXT, message TEXT, rank INTEGER
   ) WITHOUT ROWID;
   CREATE INDEX attachments_of ON attachments (place, message);`,
];

type Row = { id: string; place: string; account: string; name: string; size: number; file: string | null };

const folder = 'attachments';
/** Files that no message has come to name go after 90 days, or with the account. */
const longestWait = 90 * 24 * 60 * 60 * 1000;

const find = (store: Store, id: string): Row | undefined =>
  store.get<Row>('SELECT * FROM attachments WHERE id = ?', id);

/** Bytes of the files that a member has sent with messages. */
const attachedBy = (store: Store, account: string): number =>
  store.get<{ size: number }>(
    'SELECT total(size) AS size FROM attachments WHERE account = ? AND file IS NOT NULL',
    account,
  )!.size;

/** Call it in the transaction of a new message. */
export function attach(store: Store, place: string, account: string, message: string, files: readonly string[]): void {
  for (const [rank, id] of files.entries()) {
    // The conditions do the checking: the file must be the sender's own, in this place, fully
    // uploaded and not yet in a message. An id that is named twice fails the second time, as the
    // first has set `message`.
    const { changes } = store.run(
      `UPDATE attachments SET message = ?, rank = ?
       WHERE id = ? AND place = ? AND account = ? AND file IS NOT NULL AND message IS NULL`,
      ...[message, rank, id, place, account],
    );
    // Files earlier in the list are already taken by now, so the caller's transaction has to undo
    // them.
    if (!changes) throw new Refusal(409, 'A file of this message is missing. Attach it again.');
  }
}

export const hasFiles = (store: Store, place: string, message: string): boolean =>
  !!store.get('SELECT 1 FROM attachments WHERE place = ? AND message = ?', place, message);

/** Call it in the transaction in which their message goes. Answers what deletes them. */
export function detach({ store, files }: Service, place: string, message: string): () => void {
  // The names are read before the rows go, since nothing else tells which files belonged to the
  // message. None is null here, because `attach` only takes rows that have a file.
  const gone = store.all<{ file: string }>(
    'SELECT file FROM attachments WHERE place = ? AND message = ?',
    place,
    message,
  );
  store.run('DELETE FROM attachments WHERE place = ? AND message = ?', place, message);
  // To be called once the transaction has held: a rollback brings back rows, but not files.
  return () => {
    for (const each of gone) void files.drop(folder, each.file).catch(console.error);
  };
}

export const attachments: Subject = {
  name: 'attachments',
  tables,

  handlers: ({ store, files, now }, pace = new Pace(writing)) => [
    on(chatRoutes.attach, participant, async ({ account, place, body, newId: id }) => {
      // Taken before the body is read, so an announcement that is refused below counts too.
      pace.take(account.id, now());
      const { name: given, size } = await body();
      const name = isText(given) ? given.replace(misleading, '').trim() : '';
      // A size of 0, a fraction, or a name of which nothing is left gets this same refusal.
      if (!name || !Number.isSafeInteger(size) || !isWithin(size, 1, largestFile))
        throw new Refusal(400, `A file may have up to ${byteLimit(largestFile)}.`);
      // A long name loses its beginning, not its end, because the media type is later found from
      // the extension.
      const attachment = { id, name: name.slice(-255), size };
      // If the same id comes again, the first row stays as it is.
      store.run(
        'INSERT OR IGNORE INTO attachments (id, place, account, name, size, created_at) VALUES (?, ?, ?, ?, ?, ?)',
        ...[attachment.id, place.key, account.id, attachment.name, size, now()],
      );
      return { file: attachment };
    }),

    on(chatRoutes.file, participant, ({ place, path, message }) => {
      const found = find(store, path.file);
      // `participant` is asked about the place in the path, not about the file. An id from another
      // place, or one whose upload hasn't finished, is therefore answered like one that doesn't
      // exist.
      if (!found?.file || found.place !== place.key) throw new Refusal(404, 'This file is no longer there.');
      return file(files.path(folder, found.file), mimeType(extname(found.name).toLowerCase()), { message });
    }),
  ],

  tidy({ store, files, now }) {
    // AND binds before OR: age and a departed account matter only for files without a message,
    // while an erased board takes all its files along, those in messages too.
    const isOld = `(message IS NULL AND
      (created_at < ? OR account IN (SELECT id FROM accounts WHERE left_at IS NOT NULL))
      OR place IN (SELECT 'board:' || id FROM boards WHERE erased_at IS NOT NULL))`;
    const old = store.all<{ file: string | null }>(`SELECT file FROM attachments WHERE ${isOld}`, now() - longestWait);
    if (old.length) store.run(`DELETE FROM attachments WHERE ${isOld}`, now() - longestWait);
    for (const { file } of old) if (file) void files.drop(folder, file).catch(console.error);
  },

  uploads({ store }) {
    const kind: UploadKind = {
      folder,
      check({ target, size, account }) {
        const found = find(store, target);
        // The size must be exactly the announced one, so the limit that was checked at the
        // announcement holds for the upload as well.
        if (!found || found.account !== account || found.size !== size)
          throw new Refusal(409, 'No message is waiting for this file.');
        // "board:7" becomes "boards" and "7", the form in which `placeOf` takes them. Its answer
        // isn't used; the call matters only if it throws.
        const [where, id] = found.place.split(':') as [string, string];
        placeOf(store, `${where}s`, id, account);
      },
      complete({ id, target }) {
        // The first finished upload wins. A later one for the same target, or one whose row has
        // gone meanwhile, changes nothing and hands back its own id as given up.
        const { changes } = store.run('UPDATE attachments SET file = ? WHERE id = ? AND file IS NULL', id, target);
        return { answer: {}, givenUp: changes ? null : id };
      },
      held: (account) => attachedBy(store, account) + writtenBy(store, account),
    };
    // One kind serves both names, since the row itself knows whether its place is a board or a
    // conversation.
    return { chat: kind, direct: kind };
  },
};
