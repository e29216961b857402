// Keeps drafts through a crash: small texts, of which only those that are new are written.

import pLimit from 'p-limit';
import type { StoredTable } from '../../changes/requests.ts';
import type { Drafts, Versions } from './drafts.ts';
import { earlierKey, type Owner, readEarlier } from './earlier-drafts.ts';
import { WrittenVersions } from './written-versions.ts';

/** Texts by key. They belong to one account and one board. */
export type DraftStorage = {
  read(): Promise<ReadonlyMap<string, string>>;
  /** Writes all of it or nothing; null removes a text. */
  write(changes: ReadonlyMap<string, string | null>): Promise<void>;
};

/** In characters. What goes beyond it costs the oldest steps that could be undone. */
const largest = 16_000_000;

const draftsKey = 'drafts';
const versionKey = (number: number) => `version ${number}`;
const isOwn = (key: string) => key === draftsKey || key === earlierKey || key.startsWith('version ');

export class Journal {
  readonly #storage: DraftStorage;
  readonly #owner: Owner;
  /** By version: the revision under which storage has it, if it does. */
  readonly #revisions: WeakMap<StoredTable, number>;
  readonly #versions = new WrittenVersions();
  #stored: ReadonlySet<string> = new Set();
  readonly #inTurn = pLimit(1);

  constructor(storage: DraftStorage, revisions: WeakMap<StoredTable, number>, owner: Owner) {
    this.#owner = owner;
    this.#storage = storage;
    this.#revisions = revisions;
  }

  /** Nothing if there are no drafts. What can't be read is set aside, so that no later draft takes its place. */
  async read(): Promise<Drafts | 'unreadable' | undefined> {
    const texts = new Map([...(await this.#storage.read())].filter(([key]) => isOwn(key)));
    this.#stored = new Set(texts.keys());
    const [drafts, earlier] = [texts.get(draftsKey), texts.get(earlierKey)];
    if (drafts === undefined && earlier === undefined) return undefined;
    try {
      return drafts === undefined ? readEarlier(earlier!, this.#revisions, this.#owner) : this.#parse(drafts, texts);
    } catch (error) {
      console.error(error);
      const time = new Date().toISOString();
      const moves = [...texts].flatMap(([key, text]) => [
        [key, null] as const,
        [`unreadable ${time} ${key}`, text] as const,
      ]);
      await this.#storage.write(new Map<string, string | null>(moves));
      this.#stored = new Set();
      return 'unreadable';
    }
  }

  /** Writes the drafts as they are now. Ends when they are safe, after all earlier ones. */
  write(drafts: Drafts): Promise<void> {
    const texts = this.#textsOf(drafts);
    return this.#inTurn(() => this.#store(texts, drafts));
  }

  async #store(texts: ReadonlyMap<string, string>, drafts: Drafts): Promise<void> {
    const changes = new Map<string, string | null>();
    for (const key of this.#stored) if (!texts.has(key)) changes.set(key, null);
    for (const [key, text] of texts) if (key === draftsKey || !this.#stored.has(key)) changes.set(key, text);
    try {
      await this.#storage.write(changes);
      this.#stored = new Set(texts.keys());
    } catch (error) {
      if ((error as Error).name !== 'QuotaExceededError' || drafts.history.length === 0) throw error;
      // Better to undo less than to lose what isn't stored yet.
      drafts.history.splice(0, Math.ceil(drafts.history.length / 2));
      await this.#store(this.#textsOf(drafts), drafts);
    }
  }

  #textsOf(drafts: Drafts): ReadonlyMap<string, string> {
    for (;;) {
      const used = new Map<number, StoredTable>();
      const text = JSON.stringify(drafts, (_, value: unknown) =>
        value instanceof Map ? this.#refer(value, used) : value,
      );
      const revisions = [...used].flatMap(([number, version]) => {
        const revision = this.#revisions.get(version);
        return revision === undefined ? [] : [[number, revision]];
      });
      const texts = new Map([[draftsKey, `[${text},${JSON.stringify(revisions)}]`]]);
      for (const [number, text] of this.#versions.keep(used.keys())) texts.set(versionKey(number), text);
      const size = [...texts.values()].reduce((sum, { length }) => sum + length, 0);
      if (size <= largest || drafts.history.length === 0) return texts;
      drafts.history.shift();
    }
  }

  /** Versions stand in maps, and nothing else does. */
  #refer(versions: Versions, used: Map<number, StoredTable>): { versions: [id: string, number | null][] } {
    const refer = ([id, version]: [string, StoredTable | null]): [string, number | null] => {
      if (!version) return [id, null];
      const number = this.#versions.write(version);
      used.set(number, version);
      return [id, number];
    };
    return { versions: [...versions].map(refer) };
  }

  #parse(text: string, texts: ReadonlyMap<string, string>): Drafts {
    const found = new Map<number, StoredTable>();
    const read = (number: number): StoredTable => {
      const version = found.get(number) ?? this.#versions.read(number, texts.get(versionKey(number))!, read);
      found.set(number, version);
      return version;
    };
    const [drafts, revisions] = JSON.parse(text, (_, value) =>
      Array.isArray(value?.versions)
        ? new Map(
            value.versions.map(([id, number]: [string, number | null]) => [id, number === null ? null : read(number)]),
          )
        : value,
    ) as [Drafts, [number, number][]];
    for (const [number, revision] of revisions) this.#revisions.set(read(number), revision);
    return drafts;
  }
}
