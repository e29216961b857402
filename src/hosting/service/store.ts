// The boards that this computer hosts, who may do what on them, and their media: one database, and one file for each
// distinct content, named by its digest. Every rule of a hosted board stands here; the server only passes things on.

import { createHash, randomBytes, randomUUID } from 'node:crypto';
import {
  appendFileSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { ARCHIVE_LIMITS } from '../../boards/archive.ts';
import type { Access } from '../../boards/board-files.ts';
import { growth, isTooLarge } from '../../boards/full-boards.ts';
import { boardIsFull } from '../../cloud/routes.ts';
import { accepted, carriedOutAgain } from '../../model/accepted.ts';
import { byteLimit } from '../../model/byte-limit.ts';
import { type Change, compare, type Identified, type Shared, shared } from '../../model/changes.ts';
import { isList, isOneOf, isText } from '../../model/reading.ts';
import { Recent } from '../../model/recent.ts';
import type { Scene } from '../../model/scene.ts';
import { startOf } from '../../model/start-of.ts';
import { copyNews } from '../../service/copies.ts';
import { isDiskFull } from '../../service/refusal.ts';
import { Store as Database } from '../../service/store.ts';
import {
  type BoardView,
  type Edited,
  type HostedMedium,
  isHostable,
  isId,
  type Member,
  mediumTypes,
  type StoredMedium,
} from '../wire.ts';

// Times are milliseconds. Tokens and invitations are kept as digests alone.
const tables = [
  `boards (id TEXT PRIMARY KEY, name TEXT NOT NULL, scene TEXT NOT NULL, revision INTEGER NOT NULL DEFAULT 0)`,
  `members (
     id TEXT PRIMARY KEY, board TEXT NOT NULL, name TEXT NOT NULL, role TEXT NOT NULL,
     secret TEXT UNIQUE NOT NULL, revoked INTEGER NOT NULL DEFAULT 0
   )`,
  `invites (
     secret TEXT PRIMARY KEY, board TEXT NOT NULL, role TEXT NOT NULL, expires INTEGER NOT NULL,
     used INTEGER NOT NULL DEFAULT 0
   )`,
  `assets (
     id TEXT NOT NULL, board TEXT NOT NULL, name TEXT NOT NULL, type TEXT NOT NULL, extension TEXT NOT NULL,
     hash TEXT NOT NULL, size INTEGER NOT NULL, created INTEGER NOT NULL, PRIMARY KEY (id, board)
   )`,
  `events (
     board TEXT NOT NULL, revision INTEGER NOT NULL, actor TEXT NOT NULL, created INTEGER NOT NULL,
     changes TEXT NOT NULL, PRIMARY KEY (board, revision)
   )`,
];

const day = 86_400_000;
const mostBytes = 2 ** 31;
/** Of a board's log, in bytes. Media have a limit, so edits can't be the way to fill the disk of whoever hosts. */
const longestLog = 2 ** 28;
/** The whole board is written again once the lists of changes since the last time are as long, in signs of JSON. */
const leastRewritten = 256 * 1024;
/** Of the boards in memory, in signs of JSON. */
const mostInMemory = 2 ** 27;

type MediumRow = HostedMedium & { board: string; hash: string; created: number };
/** `written` and `since` are the sizes of the stored scene and of the lists since then, as JSON; `size` is today's. */
type Held = {
  readonly revision: number;
  readonly scene: Shared;
  readonly written: number;
  readonly since: number;
  readonly size: number;
};

export const token = (): string => randomBytes(32).toString('base64url');
export const hash = (value: string | Uint8Array): string => createHash('sha256').update(value).digest('hex');

/** As much of a name as there is room for; `usual` if there is none. */
const named = (name: unknown, usual: string, longest: number): string => startOf(String(name || usual), longest);

export class Store {
  readonly #database: Database;
  readonly #copy: string;
  readonly #blobs: string;
  readonly #now: () => number;
  readonly #longestLog: number;
  /** What edits have added to the logs since one was last cut. */
  #logged = 0;
  /** By member, the media of which parts have come, the last one first. */
  readonly #arriving = new Map<string, readonly string[]>();
  readonly #held = new Recent<Held>({ size: mostInMemory }, ({ written, since }) => written + since);

  constructor(directory: string, now: () => number = Date.now, log = longestLog) {
    this.#now = now;
    this.#longestLog = log;
    this.#copy = join(directory, 'boards-copy.sqlite');
    this.#blobs = join(directory, 'blobs');
    mkdirSync(this.#blobs, { recursive: true });
    // What was being written when the host was killed.
    for (const name of readdirSync(this.#blobs)) if (name.endsWith('.part')) rmSync(join(this.#blobs, name));
    this.#database = new Database(join(directory, 'boards.sqlite'));
    // Earlier hosts have made these without a version.
    this.#database.migrate([{ name: 'hosted', tables: tables.map((table) => `CREATE TABLE IF NOT EXISTS ${table}`) }]);
  }

  create(name: unknown, user: unknown): { board: string; token: string } {
    const board = randomUUID();
    const scene = JSON.stringify({ version: 1, items: [], groups: [], annotations: [] });
    return this.#database.write(() => {
      this.#database.run(
        'INSERT INTO boards (id, name, scene) VALUES (?, ?, ?)',
        ...[board, named(name, 'Shared board', 100), scene],
      );
      return { board, token: this.#admit(board, named(user, 'Owner', 60), 'owner') };
    });
  }

  authenticate(secret: unknown): Member {
    const member = this.#database.get<Member>(
      'SELECT id, board, name, role FROM members WHERE secret = ? AND revoked = 0',
      hash(String(secret ?? '')),
    );
    if (!member) throw new Error('Invitation or sign-in is no longer valid.');
    return member;
  }

  /** Answers what lets one person in, once, within a day. */
  invite({ board, role: own }: Member, role: unknown): string {
    if (own !== 'owner') throw new Error('Only the owner can invite people.');
    if (!isOneOf(role, ['editor', 'viewer'])) throw new Error('Invalid role.');
    const invitation = token();
    this.#database.run(
      'INSERT INTO invites (secret, board, role, expires) VALUES (?, ?, ?, ?)',
      ...[hash(invitation), board, role as string, this.#now() + day],
    );
    return invitation;
  }

  /** Everybody who may come to the board, whether he is there or not. */
  people({ board }: Member): Pick<Member, 'id' | 'name' | 'role'>[] {
    return this.#database.all(
      'SELECT id, name, role FROM members WHERE board = ? AND revoked = 0 ORDER BY rowid',
      board,
    );
  }

  redeem(invitation: unknown, name: unknown): { board: string; token: string } {
    if (!isText(name, 60) || !name.trim()) throw new Error('Enter your name (up to 60 characters).');
    const secret = hash(String(invitation ?? ''));
    return this.#database.write(() => {
      const found = this.#database.get<{ board: string; role: Access }>(
        'UPDATE invites SET used = 1 WHERE secret = ? AND used = 0 AND expires > ? RETURNING board, role',
        ...[secret, this.#now()],
      );
      if (!found) throw new Error('This invitation has expired or has already been used.');
      return { board: found.board, token: this.#admit(found.board, name.trim(), found.role) };
    });
  }

  board({ board: id }: Pick<Member, 'board'>): BoardView {
    const { name } = this.#database.get<{ name: string }>('SELECT name FROM boards WHERE id = ?', id)!;
    const { revision, scene } = this.#read(id);
    return { id, name, revision, scene, assets: this.#media(id).map(described) };
  }

  /**
   * What others have changed meanwhile is respected, and a valid board stays valid whatever is sent. Answers what to tell
   * everybody.
   */
  edit({ id: actor, board: id, role }: Member, changes: unknown): Edited {
    requireEditor(role);
    const before = this.#read(id);
    const sent = changes as readonly Change[];
    const effect = accepted(before.scene, sent);
    const { board: scene } = effect;
    const isThere = ({ type, assetId }: Identified): boolean => type === 'note' || !!this.#medium(id, String(assetId));
    if (!compare(before.scene.items, scene.items).changed.every(([, item]) => isThere(item)))
      throw new Error('Upload this reference before adding it to the board.');
    const size = before.size + growth(before.scene, scene);
    // What lay on the owner's board comes after its media. Nothing of it may go, however much others have added by then.
    if (isTooLarge(size, before.size, role === 'owner' ? ARCHIVE_LIMITS.metadata : 0))
      return { revision: before.revision, changes: [], refusal: boardIsFull };
    const edit = JSON.stringify(effect.changes);
    const next = { ...before, scene, revision: before.revision + 1, since: before.since + edit.length, size };
    const isHeavy = next.since > Math.max(next.written, leastRewritten);
    try {
      const written = this.#database.write(() => {
        const row = [id, next.revision, actor, this.#now(), edit];
        this.#database.run('INSERT INTO events VALUES (?, ?, ?, ?, ?)', ...row);
        this.#logged += edit.length;
        const written = isHeavy ? this.#write(id, next) : next;
        if (this.#logged > this.#longestLog / 4) this.#cutLog(id);
        return written;
      });
      this.#held.set(id, written);
    } catch (error) {
      if (!isDiskFull(error)) throw error;
      const refusal = 'The disk of this board’s host is full. Your last change has been taken back.';
      return { revision: before.revision, changes: [], refusal, isPassing: true };
    }
    // Another version may put the words of two people together in another way.
    const hasWords = sent.some(({ had }) => had?.['text'] !== undefined);
    return { revision: next.revision, changes: hasWords ? effect.changes : sent };
  }

  /** The same file under the same id can come again: its first answer may have been lost. */
  addAsset(
    { board, role }: Member,
    { id, name, type, extension }: Readonly<Record<string, unknown>>,
    bytes: Uint8Array,
  ): void {
    requireEditor(role);
    if (!isId(id) || !isOneOf(type, mediumTypes) || !isHostable(extension)) throw new Error('Unsupported media.');
    const digest = hash(bytes);
    const media = this.#media(board);
    const known = media.find((medium) => medium.id === id);
    if (known && known.hash !== digest) throw new Error('Conflicting asset ID.');
    if (!known && sizeOf(media) + bytes.length > mostBytes)
      throw new Error(`This test board has reached its ${byteLimit(mostBytes)} storage limit.`);
    this.#keep(digest, bytes);
    if (known) return;
    this.#database.run(
      'INSERT INTO assets (id, board, name, type, extension, hash, size, created) VALUES (?, ?, ?, ?, ?, ?, ?, ?)',
      ...[id, board, named(name, 'Reference', 200), type as string, extension, digest, bytes.length, this.#now()],
    );
  }

  /**
   * A part of one: `from` is its place, `size` that of the whole. Answers how much has arrived, which is where the sender
   * goes on. A member has two under way at most: a film, and a picture that passes it.
   */
  addPart(
    member: Member,
    info: Readonly<Record<string, unknown>>,
    { from, size }: { from: number; size: number },
    bytes: Uint8Array,
  ): number {
    requireEditor(member.role);
    const id = String(info['id']);
    const others = (this.#arriving.get(member.id) ?? []).filter((each) => each !== id);
    const fileOf = (medium: string): string => join(this.#blobs, `${member.id}.${hash(medium)}.part`);
    for (const medium of others.splice(1)) rmSync(fileOf(medium), { force: true });
    this.#arriving.set(member.id, [id, ...others]);
    const file = fileOf(id);
    const received = statSync(file, { throwIfNoEntry: false })?.size ?? 0;
    if (from !== received) return received;
    appendFileSync(file, bytes);
    if (received + bytes.length < size) return received + bytes.length;
    try {
      this.addAsset(member, info, readFileSync(file));
    } finally {
      rmSync(file, { force: true });
      this.#arriving.set(member.id, others);
    }
    return size;
  }

  asset({ board }: Member, id: string): MediumRow & { file: string } {
    const medium = this.#medium(board, id);
    if (!medium) throw new Error('Reference not found.');
    return { ...medium, file: join(this.#blobs, medium.hash) };
  }

  storage({ board }: Member): StoredMedium[] {
    const used = new Set(
      this.#read(board).scene.items.flatMap(({ type, assetId }) => (type === 'note' ? [] : assetId)),
    );
    const old = this.#now() - day;
    return this.#media(board).map((medium) => {
      const isUsed = used.has(medium.id);
      return { ...described(medium), used: isUsed, eligible: !isUsed && medium.created < old };
    });
  }

  /** Answers how many were removed: all of them or none. */
  cleanup(member: Member, ids: unknown): number {
    if (member.role !== 'owner') throw new Error('Only the owner can clean up assets.');
    const eligible = new Set<unknown>(this.storage(member).flatMap((medium) => (medium.eligible ? medium.id : [])));
    if (!isList(ids) || !ids.every((id) => eligible.has(id)))
      throw new Error('Only unused assets older than 24 hours can be removed.');
    const digests = this.#database.write(() =>
      ids.flatMap(
        (id) =>
          this.#database.get<{ hash: string }>(
            'DELETE FROM assets WHERE id = ? AND board = ? RETURNING hash',
            ...[id as string, member.board],
          )?.hash ?? [],
      ),
    );
    // Only now: a file without its row does no harm, a row without its file would.
    for (const digest of new Set(digests))
      if (!this.#database.get('SELECT 1 FROM assets WHERE hash = ?', digest))
        rmSync(join(this.#blobs, digest), { force: true });
    return ids.length;
  }

  /** Keeps a whole copy of the database beside it. It is asked for every hour. */
  copy = (): Promise<void> => copyNews(this.#database, this.#copy, this.#now());

  close(): void {
    try {
      for (const [id, held] of this.#held) if (held.since) this.#write(id, held);
    } catch {
      // Without room for it, the lists tell the next start.
    }
    this.#database.close();
  }

  #admit(board: string, name: string, role: Access): string {
    const secret = token();
    this.#database.run(
      'INSERT INTO members (id, board, name, role, secret) VALUES (?, ?, ?, ?, ?)',
      ...[randomUUID(), board, name, role, hash(secret)],
    );
    return secret;
  }

  /** The whole board, which then needs none of the lists so far. */
  #write(id: string, held: Held): Held {
    const text = JSON.stringify(held.scene);
    this.#database.run('UPDATE boards SET scene = ?, revision = ? WHERE id = ?', ...[text, held.revision, id]);
    return { ...held, written: text.length, since: 0, size: text.length };
  }

  /** The oldest edits go, but for those that the stored board lacks. */
  #cutLog(board: string): void {
    this.#logged = 0;
    this.#database.run(
      `DELETE FROM events WHERE board = @board AND revision <= (SELECT revision FROM boards WHERE id = @board)
         AND revision <= (SELECT max(revision) FROM
           (SELECT revision, sum(octet_length(changes)) OVER (ORDER BY revision DESC) AS size
            FROM events WHERE board = @board)
          WHERE size > @longest)`,
      { board, longest: this.#longestLog },
    );
  }

  #read(id: string): Held {
    const known = this.#held.get(id);
    if (known) return known;
    const stored = this.#database.get<{ revision: number; scene: string }>(
      'SELECT revision, scene FROM boards WHERE id = ?',
      id,
    )!;
    const later = this.#database.all<{ revision: number; changes: string }>(
      'SELECT revision, changes FROM events WHERE board = ? AND revision > ? ORDER BY revision',
      ...[id, stored.revision],
    );
    const lists = later.map(({ changes }) => changes);
    const written = shared(JSON.parse(stored.scene) as Scene);
    const scene = carriedOutAgain(written, lists);
    const held = {
      revision: later.at(-1)?.revision ?? stored.revision,
      scene,
      written: stored.scene.length,
      since: lists.reduce((sum, { length }) => sum + length, 0),
      size: stored.scene.length + growth(written, scene),
    };
    this.#held.set(id, held);
    return held;
  }

  #medium = (board: string, id: string): MediumRow | undefined =>
    this.#database.get<MediumRow>('SELECT * FROM assets WHERE id = ? AND board = ?', id, board);

  #media = (board: string): MediumRow[] =>
    this.#database.all<MediumRow>('SELECT * FROM assets WHERE board = ? ORDER BY created, rowid', board);

  /** Under its digest a file only ever appears whole. One of another length is what an older host has left. */
  #keep(digest: string, bytes: Uint8Array): void {
    const blob = join(this.#blobs, digest);
    if (statSync(blob, { throwIfNoEntry: false })?.size === bytes.length) return;
    const part = `${blob}.part`;
    try {
      writeFileSync(part, bytes, { flush: true });
      renameSync(part, blob);
    } finally {
      rmSync(part, { force: true });
    }
  }
}

export function requireEditor(role: Access): void {
  if (role !== 'owner' && role !== 'editor') throw new Error('This board is view only.');
}

const described = ({ id, name, type, extension, size }: MediumRow): HostedMedium => ({
  ...{ id, name, type, extension, size },
});

const sizeOf = (media: readonly HostedMedium[]): number => media.reduce((sum, { size }) => sum + size, 0);
