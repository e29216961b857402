// Large files, sent in numbered parts. Each part goes to its place in one file as soon as it has arrived whole, so
// that finishing an upload takes no time. What then becomes of the file is said by its kind.

import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { open, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { Done } from '../../bridge/route.ts';
import { isText, isWithin } from '../../model/reading.ts';
import { dropReplaced } from '../../service/copies.ts';
import { diskIsFull } from '../../service/files.ts';
import { paceOf } from '../../service/pace.ts';
import { Refusal } from '../../service/refusal.ts';
import type { Migrations, Store } from '../../service/store.ts';
import { type Handler, on, type Service, type Upload, type UploadKind } from '../../service/subject.ts';
import { uploadRoutes } from '../routes.ts';
import { member } from './guards.ts';

/** In bytes. On a line that breaks every minute, one still arrives. */
const partSize = 1024 * 1024;
/** In bytes. */
export const largestFile = 2 * 1024 ** 3;
/** Nobody goes on with an upload after a day. */
const longestPause = 24 * 60 * 60 * 1000;
/** Of one member: each is a file, whatever it is going to hold. Those that were begun first go. */
const mostUnderWay = 200;
/** So much of the disk may be full of what one member has sent for himself, or hasn't finished sending. */
const largestShare = 1 / 4;
/** What is sent when an upload begins, in bytes. */
const longestStart = 4096;

export const uploadTables: Migrations = [
  `CREATE TABLE uploads (
     id TEXT PRIMARY KEY, account TEXT NOT NULL, kind TEXT NOT NULL, target TEXT NOT NULL, size INTEGER NOT NULL,
     fields TEXT NOT NULL, started_at INTEGER NOT NULL, answer TEXT
   ) WITHOUT ROWID;
   CREATE TABLE upload_parts (upload TEXT NOT NULL, part INTEGER NOT NULL, PRIMARY KEY (upload, part)) WITHOUT ROWID;`,
  'CREATE INDEX uploads_under_way ON uploads (account) WHERE answer IS NULL',
];

/** Bytes that a member has announced and not finished sending. */
export const underWay = (store: Store, account: string): number =>
  store.get<{ size: number }>('SELECT total(size) AS size FROM uploads WHERE account = ? AND answer IS NULL', account)!
    .size;

async function forget({ store, files }: Service, id: string): Promise<void> {
  // First the file: on a full disk, nothing can be written before it has gone.
  await files.drop('uploads', id);
  store.write(() => {
    store.run('DELETE FROM uploads WHERE id = ?', id);
    store.run('DELETE FROM upload_parts WHERE upload = ?', id);
  });
}

/** Those that nobody has gone on with for a day; with an account, all of its own. */
export async function dropUnfinished(service: Service, account?: string): Promise<void> {
  const { store, files, now } = service;
  const unfinished = store.all<{ id: string; started_at: number }>(
    'SELECT id, started_at FROM uploads WHERE answer IS NULL AND account = coalesce(?, account)',
    account ?? null,
  );
  for (const { id, started_at } of unfinished) {
    const { mtimeMs } = await stat(files.path('uploads', id)).catch(() => ({ mtimeMs: 0 }));
    if (account || Math.max(started_at, mtimeMs) < now() - longestPause) await forget(service, id);
  }
}

/** Refuses what would leave too little of the disk to others. `own` are the bytes that the member has there already. */
export function demandShare({ store, files }: Service, account: string, size: number, own: number): void {
  files.demandRoom(size);
  if (own + underWay(store, account) + size > files.disk.size * largestShare)
    throw new Refusal(
      413,
      'Your messages and files take up too much room. Delete those that nobody needs, or end review links.',
    );
}

/** In bytes, of what files leave to edits: so much of it one member may fill on one day. */
const edits = paceOf({ atOnce: 2 ** 24, every: 2, aDay: 2 ** 25 });

/** Call it for whatever people write on boards: on a full disk, too, everybody can go on, and nobody takes that from others. */
export function demandEditRoom({ store, files, now }: Service, account: string, size: () => number): void {
  if (files.hasRoom(0)) return;
  if (!edits(store).tryTake(account, now(), size())) throw diskIsFull();
}

type Row = Omit<Upload, 'fields'> & { kind: string; fields: string; answer: string | null };

export function answerUploads(service: Service, kinds: Readonly<Record<string, UploadKind>>): Handler[] {
  const { store, files, now, newId } = service;
  /** Uploads that are being finished: the application asks again when an answer is late. */
  const finishing = new Map<string, Promise<Record<string, unknown>>>();

  function find(id: string, account: string): Row {
    const row = store.get<Row>('SELECT * FROM uploads WHERE id = ? AND account = ?', id, account);
    if (!row) throw new Refusal(404, 'This upload has ended. Start it again.');
    return row;
  }

  async function finish(row: Row): Promise<Record<string, unknown>> {
    const { n } = store.get<{ n: number }>('SELECT count(*) AS n FROM upload_parts WHERE upload = ?', row.id)!;
    if (n !== Math.ceil(row.size / partSize))
      throw new Refusal(409, 'Parts of this file are missing. Upload it again.');
    const kind = kinds[row.kind]!;
    const upload = { ...row, fields: JSON.parse(row.fields) };
    kind.check(upload);
    const arrived = files.path('uploads', row.id);
    // It is gone from there when the service was stopped right after this step.
    if (existsSync(arrived)) await files.keep(arrived, kind.folder, row.id);
    const { answer, givenUp } = store.write(() => {
      kind.check(upload);
      const done = kind.complete(upload);
      store.run('UPDATE uploads SET answer = ? WHERE id = ?', JSON.stringify(done.answer), row.id);
      store.run('DELETE FROM upload_parts WHERE upload = ?', row.id);
      return done;
    });
    // Somebody may just be about to read it. What is still there at the next start goes then.
    if (givenUp) setTimeout(() => dropReplaced(service, kind.folder, givenUp).catch(console.error), 10_000).unref();
    return answer;
  }

  /** All of a part, or the piece of it that begins at a byte. */
  async function takePart(
    path: { upload: string; part: string },
    account: string,
    bytes: (largest: number) => Promise<Buffer>,
    from?: string,
  ): Promise<Done> {
    const { id, size, answer } = find(path.upload, account);
    const part = Number(path.part);
    const start = (part - 1) * partSize;
    if (answer || !Number.isInteger(part) || part < 1 || start >= size)
      throw new Refusal(400, 'This file has no such part.');
    files.demandRoom(partSize);
    const content = await bytes(partSize);
    const length = Math.min(partSize, size - start);
    const begun = Number(from ?? 0);
    const end = begun + content.length;
    const isInPlace = Number.isInteger(begun) && isWithin(begun, 0, length - 1);
    if (!isInPlace || (from === undefined ? end !== length : end > length))
      throw new Refusal(400, 'A part of this file has arrived incomplete.');
    const file = await open(files.path('uploads', id), 'r+');
    try {
      // A part that comes again doesn't count while it is half written. A piece is the same each time.
      if (from === undefined) store.run('DELETE FROM upload_parts WHERE upload = ? AND part = ?', id, part);
      // It stops halfway when the disk is nearly full, and only then says why.
      for (let sent = 0; sent < content.length; )
        sent += (await file.write(content, sent, content.length - sent, start + begun + sent)).bytesWritten;
      // Also a piece: it doesn't come again, should the power fail before the next.
      await file.datasync();
    } finally {
      await file.close();
    }
    if (end === length) store.run('INSERT OR REPLACE INTO upload_parts VALUES (?, ?)', id, part);
    return {};
  }

  return [
    on(uploadRoutes.startUpload, member, async ({ account, body }) => {
      const fields = await body(longestStart);
      const { kind, target, size } = fields;
      if (!isText(kind) || !Object.hasOwn(kinds, kind) || !isText(target, 100) || !isWithin(size, 0, largestFile))
        throw new Refusal(400, 'The online service can’t take this file.');
      const upload = { id: newId(), account: account.id, target, size, fields };
      kinds[kind]!.check(upload);
      demandShare(service, account.id, size, kinds[kind]!.held ? service.held(account.id) : 0);
      const path = files.path('uploads', upload.id);
      mkdirSync(dirname(path), { recursive: true });
      // Without a pause: what begins at the same moment counts as well.
      writeFileSync(path, '');
      store.run(
        'INSERT INTO uploads VALUES (?, ?, ?, ?, ?, ?, ?, NULL)',
        ...[upload.id, account.id, kind, target, size, JSON.stringify(fields), now()],
      );
      const tooMany = store.all<{ id: string }>(
        'SELECT id FROM uploads WHERE account = ? AND answer IS NULL ORDER BY started_at DESC LIMIT -1 OFFSET ?',
        ...[account.id, mostUnderWay],
      );
      for (const { id } of tooMany) await forget(service, id);
      return { id: upload.id, partSize, inPieces: true };
    }),

    on(uploadRoutes.uploadPart, member, ({ account, path, bytes }) => takePart(path, account.id, bytes)),
    on(uploadRoutes.uploadPiece, member, ({ account, path, bytes }) => takePart(path, account.id, bytes, path.from)),

    on(uploadRoutes.completeUpload, member, async ({ account, path }) => {
      const row = find(path.upload, account.id);
      if (row.answer) return JSON.parse(row.answer);
      const running = finishing.get(row.id) ?? finish(row).finally(() => finishing.delete(row.id));
      finishing.set(row.id, running);
      return running;
    }),

    on(uploadRoutes.cancelUpload, member, async ({ account, path }) => {
      const { id, answer } = find(path.upload, account.id);
      if (answer || finishing.has(id)) return {};
      await forget(service, id);
      return {};
    }),
  ];
}
