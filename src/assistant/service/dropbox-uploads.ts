// Files on their way to Dropbox. One that was broken off goes on where it was; it appears there once it is whole, and
// nothing that is there already is ever replaced.

import { createHash } from 'node:crypto';
import { type Fields, fields, isText, isWithin } from '../../model/reading.ts';
import { Refusal } from '../../service/refusal.ts';
import type { Service } from '../../service/subject.ts';
import type { DropboxUploaded } from '../routes.ts';
import { type Dropbox, noFolder, readFolder } from './dropbox.ts';
import { SiteRefusal } from './sites.ts';

/**
 * A row holds what is needed to go on after a break. It goes when the upload is finished, has
 * failed for good or has outlived its session.
 */
export const uploadTables = [
  // `digests` holds those of the blocks that have arrived.
  `CREATE TABLE assistant_uploads (
     id TEXT PRIMARY KEY, account TEXT NOT NULL REFERENCES accounts, path TEXT NOT NULL, size INTEGER NOT NULL,
     hash TEXT NOT NULL, session TEXT NOT NULL, at INTEGER NOT NULL, sent INTEGER NOT NULL, digests BLOB NOT NULL
   )`,
];

/**
 * digests holds 32 bytes for each block begun: with 10 MiB sent there are three blocks, so 96
 * bytes.
 */
type Upload = { id: string; path: string; size: number; hash: string; session: string; sent: number; digests: Buffer };

/** In bytes. */
export const largestChunk = 8 * 1024 * 1024;
/**
 * Dropbox's content_hash is built from blocks of this size, so another size would make every
 * comparison of hashes fail.
 */
const block = 4 * 1024 * 1024;
const digestSize = 32;
/** In milliseconds: Dropbox keeps what has begun for a week. */
const lifetime = 6 * 24 * 60 * 60_000;

const sha256 = (bytes: Uint8Array): Buffer => createHash('sha256').update(bytes).digest();

/**
 * Binds the uploads of one account. The caller uses start, then chunk from the offset it is given
 * until the size is reached, then finish.
 */
export function uploadsOf({ store, now, newId }: Service, dropbox: Dropbox, account: string) {
  const { ask, send } = dropbox;

  // An id that is malformed, unknown or another account's gets the same answer, so it doesn't
  // reveal which uploads exist.
  const find = (id: unknown): Upload => {
    const found =
      isText(id) && store.get<Upload>('SELECT * FROM assistant_uploads WHERE id = ? AND account = ?', id, account);
    if (!found) throw new Refusal(409, 'This upload to Dropbox has ended. Start it again.');
    return found;
  };
  const drop = ({ id }: Upload) => store.run('DELETE FROM assistant_uploads WHERE id = ?', id);

  const at = async (path: string): Promise<Fields | undefined> => {
    try {
      // The await matters: without it a rejection would leave the function without passing through
      // the catch below.
      return await ask('get_metadata', { path });
    } catch (error) {
      if (error instanceof SiteRefusal && error.status === 404) return undefined;
      throw error;
    }
  };

  /** The same file may be there already; nothing else may. */
  async function there(path: string, hash: string): Promise<DropboxUploaded | undefined> {
    const known = await at(path);
    if (!known) return undefined;
    // A folder has no content_hash, so it counts as something else in the way.
    if (known['content_hash'] !== hash) throw taken(path);
    return { complete: true, result: { path_display: String(known['path_display']) } };
  }

  return {
    async start({ path, size, hash }: Fields): Promise<DropboxUploaded | { id: string; offset: number }> {
      // The path needs a name after its last slash: "/a.pdf" passes, "/" and "/Plans/" don't.
      if (!isText(path, 1700) || !/^\/.*[^/]$/s.test(path) || !isWithin(size, 0, 2 ** 40) || !isText(hash, 64))
        throw new Refusal(400, 'This is no upload to Dropbox.');
      const known = await there(path, hash);
      if (known) return known;
      // Old rows go before the search below, so that no session is resumed that Dropbox may have
      // given up. Age counts from the start, not from the last chunk.
      store.run('DELETE FROM assistant_uploads WHERE at < ?', now() - lifetime);
      const begun = store.get<Upload>(
        'SELECT * FROM assistant_uploads WHERE account = ? AND path = ? AND size = ? AND hash = ?',
        ...[account, path, size, hash],
      );
      if (begun) return { id: begun.id, offset: begun.sent };
      // Dropbox would make it without asking.
      const folder = readFolder(path.slice(0, path.lastIndexOf('/')));
      if (folder && (await at(folder))?.['.tag'] !== 'folder') throw new Refusal(404, noFolder);
      const { session_id: session } = fields(await (await send('upload_session/start', {}, Buffer.alloc(0))).json());
      const id = newId();
      // Written only once Dropbox has opened the session. The values follow the order of the
      // table's columns.
      store.run(
        'INSERT INTO assistant_uploads VALUES (?, ?, ?, ?, ?, ?, ?, 0, ?)',
        ...[id, account, path, size, hash, String(session), now(), Buffer.alloc(0)],
      );
      return { id, offset: 0 };
    },

    async chunk(id: unknown, offset: number, bytes: Buffer): Promise<{ offset: number }> {
      const upload = find(id);
      const { session, size, sent, digests } = upload;
      const end = offset + bytes.length;
      // A chunk starts on a block boundary, and only the last may end off one. A file of 10 MiB
      // can come as 8 and 2 MiB, but not as 5 and 5.
      if (!bytes.length || offset % block || end > size || (end < size && bytes.length % block))
        throw new Refusal(400, 'This is no part of the upload to Dropbox.');
      if (offset > sent) throw new Refusal(409, 'A part of the upload to Dropbox is missing. Start it again.');
      const cursor = { session_id: session, offset };
      try {
        // If the answer to the first 8 MiB is lost, sent stays 0 and the chunk comes again.
        // Dropbox then names 8 MiB as the correct offset, which equals end, so the upload goes on.
        await send('upload_session/append_v2', { cursor }, bytes);
      } catch (error) {
        // It was taken before, and only the answer was lost.
        if (correctOffset(error) !== end) throw ended(error, upload);
      }
      const blocks = Array.from({ length: Math.ceil(bytes.length / block) }, (_, at) =>
        sha256(bytes.subarray(at * block, (at + 1) * block)),
      );
      // Cuts back to the digests before this chunk, so a repeated chunk replaces its own and isn't
      // counted twice. At 8 MiB the first 64 bytes stay.
      const before = digests.subarray(0, (offset / block) * digestSize);
      store.run(
        'UPDATE assistant_uploads SET sent = ?, digests = ? WHERE id = ?',
        ...[end, Buffer.concat([before, ...blocks]), upload.id],
      );
      return { offset: end };
    },

    async finish(id: unknown): Promise<DropboxUploaded> {
      const upload = find(id);
      const { path, size, hash, session, sent, digests } = upload;
      // Hashing the joined digests gives Dropbox's content_hash, without reading the file again.
      // An empty file has no chunks and is compared by the hash of no bytes.
      if (sent !== size || sha256(digests).toString('hex') !== hash) {
        drop(upload);
        throw new Refusal(409, 'The file changed while it was uploaded to Dropbox. Nothing was added there.');
      }
      // With add and no autorename, Dropbox refuses a name that is taken by other content, instead
      // of replacing the file or choosing another name.
      const commit = { path, mode: 'add', autorename: false, mute: false };
      let answer: DropboxUploaded | undefined;
      try {
        const cursor = { session_id: session, offset: size };
        const { path_display } = fields(
          await (await send('upload_session/finish', { cursor, commit }, Buffer.alloc(0))).json(),
        );
        answer = { complete: true, result: { path_display: String(path_display) } };
      } catch (error) {
        // It may be there all the same, or something else that has come meanwhile.
        answer = await there(path, hash);
        // there throws by itself if another file has taken the place, so only an empty place leads
        // here.
        if (!answer) throw ended(error, upload);
      }
      drop(upload);
      return answer;
    },
  };

  /** What Dropbox no longer knows has to begin anew. */
  function ended(error: unknown, upload: Upload): unknown {
    // Other errors are returned unchanged and the row stays, so the upload can be resumed after a
    // passing trouble.
    if (!(error instanceof SiteRefusal) || !/not_found|offset|closed/.test(String(error.said['error_summary'])))
      return error;
    drop(upload);
    return new Refusal(409, 'Dropbox no longer knows this upload. Start it again.', { cause: error });
  }
}

const taken = (path: string): Refusal =>
  new Refusal(
    409,
    `Another file named “${path.slice(path.lastIndexOf('/') + 1)}” is in this Dropbox folder. It was left as it is.`,
  );

function correctOffset(error: unknown): unknown {
  // Anything but a refusal by the site gives undefined, which equals no offset, so the caller
  // treats it as a real failure.
  return error instanceof SiteRefusal ? fields(error.said['error'])['correct_offset'] : undefined;
}
