// What of a board an archive has. Each time that a board is opened gets a name, and the saves of that time are counted; an
// archive tells in the comment at its end how far it knows each. So of any two it can be said whether one has all that is in
// the other, whoever has written, moved or copied them meanwhile.

import { randomUUID } from 'node:crypto';

/** By the times that the board was open, the oldest first, the last save that is in here. Part of one: only the view is new. */
export type Revisions = Readonly<Record<string, number>>;

/** "view": only how the user looks at it has changed. */
export type News = 'view' | 'work';

const mark = 'Quillfen boards';
/** Enough for years, and short beside any board. */
const most = 100;
/** So small that no time has room for a whole one of them. */
const look = 2 ** -30;

/** Never a number, which would stand first in the record. */
export const newOpening = (): string => `o${randomUUID().slice(0, 13).replace('-', '')}`;

/** The last time that the board was open. */
export const openedAs = (has: Revisions): string | undefined =>
  Object.keys(has).findLast((name) => name.startsWith('o'));

/** Is there a time from which both have something? */
export const areRelated = (one: Revisions, other: Revisions): boolean =>
  Object.keys(one).some((name) => name !== 'lacks' && name in other);

export const nextRevision = (last: number, news: News): number =>
  news === 'work' ? Math.floor(last) + 1 : last + look;

/** What `archive` lacks of the other, if anything. */
export function lacks(archive: Revisions = {}, other: Revisions): News | undefined {
  const later = Object.entries(other).filter(([opening, last]) => last > (archive[opening] ?? 0));
  if (!later.length) return undefined;
  return later.some(([opening, last]) => Math.floor(last) > (archive[opening] ?? 0)) ? 'work' : 'view';
}

export const commentOf = (revisions: Revisions): string =>
  [
    mark,
    ...Object.entries(revisions)
      .slice(-most)
      .map(([opening, last]) => `${opening}:${last}`),
  ].join(' ');

/** Reads them at the end of an archive's bytes. One that tells nothing is known by its checksum. */
export function revisionsAt(end: Buffer, checksum: string): Revisions {
  const text = end.toString('latin1', end.lastIndexOf(mark));
  if (!text.startsWith(mark)) return { [`c${checksum}`]: 1 };
  const pairs = text.matchAll(/ (\w+):([\d.e-]+)/g);
  return Object.fromEntries([...pairs].map(([, opening, last]) => [opening, Number(last)]));
}
