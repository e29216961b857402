// Live boards as the service keeps them. Each list of changes is a row of its own, so an edit costs what it changes;
// the whole board is written again only once the lists since the last time outweigh it. In memory stands every board
// that somebody works on.

import { getHeapStatistics } from 'node:v8';
import { growth, isTooLarge } from '../../boards/full-boards.ts';
import { type Accepted, accepted, carriedOutAgain } from '../../model/accepted.ts';
import { type Change, mediaIn, mostChanges, type Shared, shared } from '../../model/changes.ts';
import { normalizeLayers } from '../../model/layers.ts';
import { Recent } from '../../model/recent.ts';
import type { Scene } from '../../model/scene.ts';
import { Refusal } from '../../service/refusal.ts';
import { type Migrations, risen, type Store } from '../../service/store.ts';
import { boardPlace } from '../../service/streams.ts';
import type { Service } from '../../service/subject.ts';
import { boardIsFull } from '../routes.ts';

export const liveTables: Migrations = [
  `CREATE TABLE live_boards (
     board TEXT PRIMARY KEY REFERENCES boards, revision INTEGER NOT NULL,
     scene TEXT NOT NULL, scene_revision INTEGER NOT NULL, posters TEXT NOT NULL
   ) WITHOUT ROWID;
   -- One for each revision. The ids stay for good: a list may come again after days.
   CREATE TABLE live_lists (
     board TEXT NOT NULL REFERENCES boards, revision INTEGER NOT NULL, id TEXT, changes TEXT, medium TEXT,
     PRIMARY KEY (board, revision)
   ) WITHOUT ROWID;
   CREATE UNIQUE INDEX live_list_ids ON live_lists (board, id);`,
  // Apart from all that changes with an edit: a row is always written whole.
  `CREATE TABLE live_scenes (
     board TEXT PRIMARY KEY REFERENCES boards, revision INTEGER NOT NULL, scene TEXT NOT NULL, posters TEXT NOT NULL
   ) WITHOUT ROWID;
   INSERT INTO live_scenes SELECT board, scene_revision, scene, posters FROM live_boards;
   DROP TABLE live_boards;`,
];

/** Whoever is behind by more lists, or by more changes, reads the whole board. */
const keptLists = 2000;
/** In milliseconds. Revisions rise with the clock. */
const longestKnown = 180 * 24 * 60 * 60 * 1000;
/** Signs of JSON. */
const leastRewritten = 256 * 1024;
/** In bytes: the service also needs room for what it does with them. */
const mostInMemory = 0.4 * getHeapStatistics().heap_size_limit;
/** Bytes of the lists that are kept for those who are behind: a full board comes to no more than a few times that. */
const mostKept = 4 * 1024 * 1024;
/** A board takes about so many for each sign of its JSON. */
const bytesPerSign = 3;

type Row = { revision: number; scene: string; posters: string };
type List = { revision: number; changes: string | null; medium: string | null };
/** `written` and `since` are the sizes of the board's JSON when it was written and of the lists since then, `size` is today's. */
type Held = {
  revision: number;
  board: Shared;
  written: number;
  since: number;
  size: number;
  posters: ReadonlyMap<string, string>;
};

type Waiting = {
  id: string;
  list: string;
  changes: readonly Change[];
  note: () => void;
  resolve(taken: TakenList | undefined): void;
  reject(error: unknown): void;
};

const stores = new WeakMap<Store, LiveStore>();

/** The same for every subject of one service. */
export function liveStore({ store, now }: Pick<Service, 'store' | 'now'>): LiveStore {
  const known = stores.get(store) ?? new LiveStore(store, now);
  stores.set(store, known);
  return known;
}

/** A list that has been carried out: the changes lead from the revision `since` to this one. */
export type TakenList = { revision: number; since: number; changes: readonly Change[]; size: number };

/** In signs of JSON. More than that, and whatever comes with media, the members ask for. */
const mostTold = 16 * 1024;

/** Everybody on the board hears of its new revision, and of a small change with it. */
export function tellOfLive(service: Service, board: string, list?: TakenList): void {
  const revision = list?.revision ?? liveStore(service).revision(board);
  const isTold = list && list.size < mostTold && !mediaIn(list.changes).length;
  const news = isTold && { since: list.since, changes: list.changes };
  service.streams.tell(boardPlace(board), { type: 'canvas', revision, ...news });
}

class LiveStore {
  readonly #store: Store;
  readonly #now: () => number;
  #waiting: Waiting[] = [];
  readonly #held = new Recent({ size: mostInMemory }, sizeInMemory);
  /** Items with their stills. As long as they are the same ones, their text is, too. */
  readonly #shown = new WeakMap<Shared['items'][number], Shared['items'][number]>();

  constructor(store: Store, now: () => number) {
    this.#store = store;
    this.#now = now;
  }

  /** The board itself needn't be in memory for it. Nothing for a board that isn't live. */
  revision(id: string): number | undefined {
    const last = 'SELECT max(revision) AS revision FROM live_lists WHERE board = ?';
    return (
      this.#held.get(id)?.revision ?? this.#store.get<{ revision: number | null }>(last, id)?.revision ?? undefined
    );
  }

  /** Nothing for a board that isn't live. */
  find(id: string): { revision: number; board: Shared } | undefined {
    return this.#held.get(id) ?? this.#read(id);
  }

  /** For whoever opens the board: with the stills of videos that it began with, which no list of changes ever has. */
  opened(id: string): Shared | undefined {
    const held = this.find(id) as Held | undefined;
    if (!held?.posters.size) return held?.board;
    const items = held.board.items.map((item) => {
      const thumbnail = held.posters.get(item.id);
      if (!thumbnail) return item;
      const shown = this.#shown.get(item) ?? { thumbnail, ...item };
      this.#shown.set(item, shown);
      return shown;
    });
    return { ...held.board, items: Object.freeze(items) };
  }

  begin(id: string, scene: Scene): void {
    const posters = scene.items.flatMap(({ id: item, thumbnail }) =>
      thumbnail?.startsWith('data:') ? [[item, thumbnail] as const] : [],
    );
    const board = shared(normalizeLayers(scene));
    const text = JSON.stringify(board);
    const revision = risen(0, this.#now());
    this.#store.write(() => {
      this.#store.run(
        'INSERT INTO live_scenes VALUES (?, ?, ?, ?)',
        ...[id, revision, text, JSON.stringify(Object.fromEntries(posters))],
      );
      this.#store.run('INSERT INTO live_lists (board, revision) VALUES (?, ?)', id, revision);
    });
    this.#held.set(id, {
      revision,
      board,
      written: text.length,
      since: 0,
      size: text.length,
      posters: new Map(posters),
    });
  }

  /**
   * Carries a list out unless it has been already. `note` writes in the same transaction. Lists that come at the same
   * moment share one: it is the disk that everybody waits for.
   */
  take(id: string, list: string, changes: readonly Change[], note: () => void): Promise<TakenList | undefined> {
    if (!this.#waiting.length) setImmediate(() => this.#takeAll());
    return new Promise((resolve, reject) => {
      this.#waiting.push({ id, list, changes, note, resolve, reject });
    });
  }

  async #takeAll(): Promise<void> {
    const waiting = this.#waiting;
    this.#waiting = [];
    try {
      const answers = await this.#store.writeAside(() => waiting.map((each) => this.#takeOne(each)));
      for (const answer of answers) answer();
    } catch (error) {
      // What stands in memory may never have reached the disk.
      this.#held.clear();
      for (const { reject } of waiting) reject(error);
    }
  }

  /** Answers how to tell its sender. */
  #takeOne({ id, list, changes, note, resolve, reject }: Waiting): () => void {
    if (this.#store.get('SELECT 1 FROM live_lists WHERE board = ? AND id = ?', id, list))
      return () => resolve(undefined);
    const held = this.find(id) as Held;
    let next: Accepted;
    try {
      next = accepted(held.board, changes);
    } catch (error) {
      return () => reject(error);
    }
    const size = held.size + growth(held.board, next.board);
    if (isTooLarge(size, held.size)) return () => reject(new Refusal(413, boardIsFull));
    const text = JSON.stringify(next.changes);
    this.#add(id, { ...held, board: next.board, since: held.since + text.length, size }, [list, text, null], note);
    const { revision } = this.find(id)!;
    return () => resolve({ revision, since: held.revision, changes: next.changes, size: text.length });
  }

  /** Tells everybody of a medium whose bytes come later than its item. Answers whether there is such an item. */
  arrived(id: string, medium: string): boolean {
    const held = this.find(id) as Held | undefined;
    if (!held?.board.items.some(({ assetId }) => assetId === medium)) return false;
    this.#add(id, held, [null, '[]', medium]);
    return true;
  }

  /** Each revision that there ever was is known for good, unless an older copy of the folder has been restored. */
  knows(id: string, revision: number): boolean {
    const oldest = 'SELECT min(revision) AS revision FROM live_lists WHERE board = ?';
    return this.#has(id, revision) || revision < this.#store.get<{ revision: number }>(oldest, id)!.revision;
  }

  #has = (id: string, revision: number): boolean =>
    !!this.#store.get('SELECT 1 FROM live_lists WHERE board = ? AND revision = ?', id, revision);

  /** Nobody sends a list again after so long. */
  forgetOld(): void {
    this.#store.run(
      `DELETE FROM live_lists WHERE revision < ? AND changes IS NULL
         AND revision < (SELECT revision FROM live_scenes WHERE live_scenes.board = live_lists.board)`,
      this.#now() - longestKnown,
    );
  }

  /** How many bytes there are to read since a revision; nothing when only the whole board can say what is new. */
  behind(id: string, revision: number): number | undefined {
    const { lists, known, bytes } = this.#store.get<{ lists: number; known: number; bytes: number }>(
      `SELECT count(*) AS lists, count(changes) AS known, total(octet_length(changes)) AS bytes
         FROM live_lists WHERE board = ? AND revision > ?`,
      ...[id, revision],
    )!;
    const isKept = this.#has(id, revision) && known === lists && lists <= keptLists && bytes <= mostKept;
    return isKept ? bytes : undefined;
  }

  /** What is new since a revision; nothing when that can't be said. */
  since(id: string, revision: number): { changes: readonly Change[]; media: ReadonlySet<string> } | undefined {
    if (this.behind(id, revision) === undefined) return undefined;
    const lists = this.#lists(id, revision);
    const changes = lists.flatMap((list) => JSON.parse(list.changes!) as Change[]);
    if (changes.length > mostChanges) return undefined;
    const media = lists.flatMap(({ medium }) => medium ?? []);
    return { changes, media: new Set([...mediaIn(changes), ...media]) };
  }

  /** Somebody knows more than the service does, whose folder was restored from an older copy: its number must not fall. */
  raise(id: string): void {
    this.#add(id, this.find(id) as Held, [null, null, null]);
  }

  #add(id: string, held: Held, [list, changes, medium]: (string | null)[], note?: () => void): void {
    const revision = risen(held.revision, this.#now());
    const isHeavy = held.since > Math.max(held.written, leastRewritten);
    const text = isHeavy ? JSON.stringify(held.board) : '';
    this.#store.write(() => {
      this.#store.run('INSERT INTO live_lists VALUES (?, ?, ?, ?, ?)', id, revision, list!, changes!, medium!);
      if (isHeavy) this.#rewrite(id, revision, text);
      note?.();
    });
    this.#held.set(id, { ...held, revision, ...(isHeavy && { written: text.length, since: 0, size: text.length }) });
  }

  #rewrite(id: string, revision: number, text: string): void {
    this.#store.run('UPDATE live_scenes SET scene = ?, revision = ? WHERE board = ?', text, revision, id);
    this.#store.run(
      `UPDATE live_lists SET changes = NULL WHERE board = @id AND changes IS NOT NULL AND revision <=
         (SELECT max(revision) FROM
           (SELECT revision, row_number() OVER newest AS lists, sum(octet_length(changes)) OVER newest AS signs
              FROM live_lists WHERE board = @id WINDOW newest AS (ORDER BY revision DESC))
          WHERE lists > @keptLists OR signs > @mostKept)`,
      { id, keptLists, mostKept },
    );
  }

  #lists = (id: string, after: number): List[] =>
    this.#store.all<List>(
      'SELECT revision, changes, medium FROM live_lists WHERE board = ? AND revision > ? ORDER BY revision',
      ...[id, after],
    );

  #read(id: string): Held | undefined {
    const row = this.#store.get<Row>('SELECT * FROM live_scenes WHERE board = ?', id);
    if (!row) return undefined;
    const written = shared(JSON.parse(row.scene) as Scene);
    const lists = this.#lists(id, row.revision);
    const texts = lists.flatMap(({ changes }) => changes ?? []);
    const board = carriedOutAgain(written, texts);
    const since = texts.reduce((sum, { length }) => sum + length, 0);
    const posters = new Map(Object.entries(JSON.parse(row.posters) as Record<string, string>));
    const revision = lists.at(-1)?.revision ?? row.revision;
    const size = row.scene.length + growth(written, board);
    const held = { revision, board, written: row.scene.length, since, size, posters };
    this.#held.set(id, held);
    return held;
  }
}

function sizeInMemory({ written, since, posters }: Held): number {
  let size = bytesPerSign * (written + since);
  for (const poster of posters.values()) size += poster.length;
  return size;
}
