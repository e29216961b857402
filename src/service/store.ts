// The service's database: one file, one process. What a transaction has written is on the disk before anybody is told.

import { type FileHandle, open, rename, rm } from 'node:fs/promises';
import { createRequire as requireFrom } from 'node:module';
import { setTimeout as wait } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';
import Database, { type RunResult, type Statement } from 'better-sqlite3';
import { oneForAll } from '../model/one-for-all.ts';

type Value = string | number | bigint | Uint8Array | null;
/** One after another for each "?", or a record for names such as "@board". */
type Values = Value[] | [Readonly<Record<string, Value>>];

/** A subject's tables, oldest first. Each step runs once; add new ones at the end and never change old ones. */
export type Migrations = readonly string[];
type Tables = { readonly name: string; readonly tables: Migrations };

export class Store {
  readonly file: string;
  readonly #database: Database.Database;
  /** What SQLite writes first, and moves into the database later. */
  #log: FileHandle | undefined;
  readonly #statements = new Map<string, Statement<unknown[]>>();

  /** Fails when another service works on the same file. */
  constructor(file: string) {
    this.file = file;
    this.#database = new Database(file, { timeout: 2000 });
    try {
      // Held until the process ends, however that comes about.
      this.#database.pragma('locking_mode = EXCLUSIVE');
      this.#database.pragma('journal_mode = WAL');
      this.#database.pragma('synchronous = FULL');
      this.#database.pragma('foreign_keys = ON');
      this.#database.exec('BEGIN IMMEDIATE; COMMIT');
    } catch (cause) {
      this.#database.close();
      if (!String((cause as NodeJS.ErrnoException).code).startsWith('SQLITE_BUSY')) throw this.#explained(cause);
      throw Object.assign(new Error('Another online service already works on this folder.', { cause }), {
        code: 'IN_USE',
      });
    }
  }

  /** Damage may come to light with any page that is read, also after weeks. */
  #explained(cause: unknown): unknown {
    const { file } = this;
    if (!isDamage(cause)) return cause;
    const copy = file.replace(/\.sqlite$/, '-copy.sqlite');
    return new Error(
      `The database ${file} is damaged. Delete it together with ${file}-wal, and give its name to its whole copy, ${copy}.`,
      { cause },
    );
  }

  #explain<T>(work: () => T): T {
    try {
      return work();
    } catch (error) {
      throw this.#explained(error);
    }
  }

  get<Row>(sql: string, ...values: Values): Row | undefined {
    return this.#explain(() => this.#statement(sql).get(...values) as Row | undefined);
  }

  all<Row>(sql: string, ...values: Values): Row[] {
    return this.#explain(() => this.#statement(sql).all(...values) as Row[]);
  }

  run(sql: string, ...values: Values): RunResult {
    return this.#explain(() => this.#statement(sql).run(...values));
  }

  /** All of it or nothing. What is read within can't change before it ends, so nothing in it may wait. */
  write<T>(work: () => T): T {
    if (this.#database.inTransaction) return work();
    return this.#database.transaction(work).immediate();
  }

  /**
   * The same for what comes often: it resolves when all is on the disk, and others are served meanwhile. They may read
   * it already, so it is for what is sent again when nobody has been told.
   */
  async writeAside<T>(work: () => T): Promise<T> {
    this.#database.pragma('synchronous = NORMAL');
    let result: T;
    try {
      result = this.write(work);
    } finally {
      this.#database.pragma('synchronous = FULL');
    }
    await this.#sync();
    return result;
  }

  readonly #sync = oneForAll(async () => {
    this.#log ??= await open(`${this.file}-wal`, 'r+');
    await this.#log.datasync();
  });

  /** Makes a whole copy while others go on: to copy the file itself could catch it half written. */
  async copy(to: string): Promise<void> {
    const aside = `${to}.new`;
    const file = await open(aside, 'w');
    let isOver = false;
    // At its end the copy goes to the disk while everybody waits, so most of it should be there by then.
    const sync = async () => {
      for (; !isOver; await wait(50)) await file.datasync();
    };
    try {
      await Promise.all([this.#database.backup(aside).finally(() => (isOver = true)), sync()]);
      // The last whole copy is all that is left of a database that has been damaged since.
      await assertWhole(aside).catch((cause) => {
        throw this.#explained(cause);
      });
      await rename(aside, to);
    } finally {
      await file.close();
      await rm(aside, { force: true });
    }
  }

  /** Was it written by an older version, whose tables `migrate` will change? */
  isOlder(subjects: readonly Tables[]): boolean {
    if (!this.get("SELECT 1 FROM sqlite_schema WHERE name = 'versions'")) return false;
    return subjects.some(({ name, tables }) => this.#version(name) < tables.length);
  }

  /** Brings each subject's tables up to date; a step that fails leaves the file as it was. */
  migrate(subjects: readonly Tables[]): void {
    this.write(() => {
      this.#database.exec('CREATE TABLE IF NOT EXISTS versions (subject TEXT PRIMARY KEY, version INTEGER NOT NULL)');
      for (const { name, tables } of subjects) {
        const version = this.#version(name);
        if (version > tables.length)
          throw new Error('This folder was written by a newer version of Quillfen. Install that version here as well.');
        // Writing nothing, the service also starts on a full disk.
        if (version === tables.length) continue;
        for (const step of tables.slice(version)) this.#database.exec(step);
        this.run('INSERT OR REPLACE INTO versions VALUES (?, ?)', name, tables.length);
      }
    });
  }

  #version = (subject: string): number =>
    this.get<{ version: number }>('SELECT version FROM versions WHERE subject = ?', subject)?.version ?? 0;

  close(): void {
    void this.#log?.close().catch(() => {});
    this.#database.close();
  }

  #statement(sql: string): Statement<unknown[]> {
    let statement = this.#statements.get(sql);
    if (!statement) this.#statements.set(sql, (statement = this.#database.prepare<unknown[]>(sql)));
    return statement;
  }
}

/** The next number of something that counts its changes. It doesn't fall when an older copy of the folder is restored. */
export const risen = (revision: number, now: number): number => Math.max(revision + 1, now);

/** In a thread of its own: it reads all of the file. */
const look = `
  const { workerData } = require('node:worker_threads');
  const database = new (require(workerData.sqlite))(workerData.file);
  database.pragma('locking_mode = EXCLUSIVE');
  const found = database.pragma('quick_check(1)', { simple: true });
  database.close();
  if (found !== 'ok') throw Object.assign(new Error(found), { code: 'SQLITE_CORRUPT' });`;

/** Only what is found to be damaged is refused: a copy that can't be looked at is better than none. */
function assertWhole(file: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const sqlite = requireFrom(import.meta.url).resolve('better-sqlite3');
    const thread = new Worker(look, { eval: true, workerData: { sqlite, file } });
    thread.once('error', (error) => (isDamage(error) ? reject(error) : console.error(error)));
    thread.once('exit', () => resolve());
  });
}

const isDamage = (error: unknown): boolean =>
  /^SQLITE_(NOTADB|CORRUPT)/.test(String((error as NodeJS.ErrnoException).code));
