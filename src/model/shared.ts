// The part of a scene that is compared, sent to others and undone. What only this computer keeps (players,
// PDF pages, camera) is left out.

import { PackedPoints } from './points.ts';
import type { Annotation, Collection, Group, Item, Layer, Scene } from './scene.ts';
import { collections } from './scene.ts';

/** The board at one moment. It never changes; a record that stayed the same is the same object in the next one. */
export type Shared = {
  readonly version: 1;
  readonly items: readonly Readonly<Item>[];
  readonly groups: readonly Readonly<Group>[];
  readonly annotations: readonly Readonly<Annotation>[];
  readonly layers: readonly Readonly<Layer>[];
};

type Fields = Readonly<Record<string, unknown>>;

const ownFields = new Set(['playback', 'page', 'url', 'path']);

const staysHere = (collection: Collection, field: string, value: unknown): boolean =>
  collection === 'items' &&
  (ownFields.has(field) || (field === 'thumbnail' && typeof value === 'string' && value.startsWith('data:')));

/** The board as it stands now. Give it the last answer: then it copies only the records that changed since. */
export const shared = (scene: Shared | Scene, last?: Shared): Shared =>
  isShared(scene) ? scene : withRecordsOf(last, scene);

/** What was made here needs no second look. */
const made = new WeakSet<object>();

export const isShared = (scene: Shared | Scene): scene is Shared => made.has(scene);

/** Changes made to such a part give another one, as long as they bring nothing that stays on a computer. */
export function sharedAfter(applied: Omit<Shared, 'version'>): Shared {
  made.add(applied);
  return applied as Shared;
}

/** The same board as `scene`, made of the records of `last` wherever they are alike. */
export function withRecordsOf(last: Shared | undefined, scene: Shared | Scene): Shared {
  const isMade = isShared(scene);
  const copy = (collection: Collection, record: Fields): Fields => (isMade ? record : seenByOthers(collection, record));
  const lists = collections.map((collection) => {
    const before: readonly Fields[] | undefined = last?.[collection];
    const now: readonly Fields[] = scene[collection] ?? [];
    return [collection, before === now ? now : projectList(collection, now, before, copy)] as const;
  });
  if (last && lists.every(([collection, list]) => list === last[collection])) return last;
  const projected = { version: 1, ...Object.fromEntries(lists) } as unknown as Shared;
  made.add(projected);
  return projected;
}

function projectList(
  collection: Collection,
  records: readonly Fields[],
  last: readonly Fields[] = [],
  copy: (collection: Collection, record: Fields) => Fields,
): readonly Fields[] {
  const find = finder(last);
  const take = (record: Fields, place: number): Fields => {
    const before = find(record['id'], place);
    return before && isUnchanged(collection, record, before) ? before : copy(collection, record);
  };
  /** As far as both lists hold the same, none is made anew. */
  let start = 0;
  let first: Fields | undefined;
  while (start < records.length) {
    if (records[start] !== last[start] && (first = take(records[start]!, start)) !== last[start]) break;
    start++;
  }
  if (start === records.length && start === last.length) return last;
  const end = start;
  return Object.freeze(
    records.map((record, place) => (place < end ? last[place]! : place === end ? first! : take(record, place))),
  );
}

const lookahead = 8;

/** Finds records by their ids, asked for in an order much like their own: most stand right behind the last one found. */
function finder(records: readonly Fields[]): (id: unknown, place: number) => Fields | undefined {
  let shift = 0;
  let hasPassed = false;
  let places: Map<unknown, number> | undefined;
  return (id, place) => {
    const next = place + shift;
    if (records[next]?.['id'] === id) return records[next];
    for (let at = next + 1; at <= next + lookahead && at < records.length; at++) {
      if (records[at]!['id'] !== id) continue;
      shift = at - place;
      hasPassed = true;
      return records[at];
    }
    // Whoever isn't near was put in here: what follows stands one farther back.
    shift--;
    if (next >= records.length && !hasPassed) return undefined;
    places ??= new Map(records.map((record, at) => [record['id'], at]));
    return records[places.get(id)!];
  };
}

/** The order of fields doesn't count: no list of changes ever tells others of it. */
function isUnchanged(collection: Collection, record: Fields, before: Fields): boolean {
  if (record === before) return true;
  let more = 0;
  for (const field in record) {
    const value = record[field];
    if (value === undefined) continue;
    if (value !== before[field]) {
      if (staysHere(collection, field, value)) continue;
      if (!same(value, before[field])) return false;
    }
    more++;
  }
  for (const _ in before) more--;
  return more === 0;
}

/** The record as others may see it. */
export function seenByOthers(collection: Collection, record: Fields): Fields {
  for (const field in record)
    if (record[field] === undefined || staysHere(collection, field, record[field]))
      return Object.fromEntries(
        Object.entries(record).filter(([name, value]) => value !== undefined && !staysHere(collection, name, value)),
      );
  return { ...record };
}

/** Are both records the same but for the order of their fields? */
export function sameFields(a: Fields, b: Fields): boolean {
  const fields = Object.keys(a);
  return fields.length === Object.keys(b).length && fields.every((field) => same(a[field], own(b, field)));
}

/** A record can have fields named like what every object inherits, "toString" for one. */
export const own = (record: object | undefined, field: string): unknown =>
  record && Object.hasOwn(record, field) ? (record as Fields)[field] : undefined;

/** Do both lists hold the very same things in the same order? */
export const sameMembers = (a: readonly unknown[], b: readonly unknown[]): boolean =>
  a.length === b.length && a.every((one, place) => one === b[place]);

/** Would both be written as the same JSON? The order of fields counts. */
export function same(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b) return written(a) === written(b);
  if (a instanceof PackedPoints) return same(a.toJSON(), b);
  if (b instanceof PackedPoints) return same(a, b.toJSON());
  if (Array.isArray(a) || Array.isArray(b)) {
    if (!Array.isArray(a) || !Array.isArray(b) || a.length !== b.length) return false;
    for (let place = 0; place < a.length; place++) if (!same(a[place] ?? null, b[place] ?? null)) return false;
    return true;
  }
  const [fieldsOfA, fieldsOfB] = [writtenFields(a), writtenFields(b)];
  return (
    fieldsOfA.length === fieldsOfB.length &&
    fieldsOfA.every((field, place) => field === fieldsOfB[place] && same((a as Fields)[field], (b as Fields)[field]))
  );
}

/** JSON knows no infinite numbers. */
const written = (value: unknown): unknown => (typeof value === 'number' && !Number.isFinite(value) ? null : value);

function writtenFields(record: object): string[] {
  const fields = Object.keys(record);
  return fields.some((field) => (record as Fields)[field] === undefined)
    ? fields.filter((field) => (record as Fields)[field] !== undefined)
    : fields;
}
