// The files by folder: a strip below the picture, and on a phone a page of their own.

import { timeLabel } from '../../../media/time.ts';
import { isolated } from '../../../model/isolated.ts';
import { startOf } from '../../../model/start-of.ts';
import { byId, make } from '../../../page/elements.ts';
import { icon } from '../../../page/icons.ts';
import { counted } from '../../../text/counted.ts';
import type { GuestFile } from '../../links/guests.ts';
import { commentsOn, fileShown, mediumOf, review, shown, stillOf, threadsChanged } from './review.ts';

/**
 * Both lists are indexed by a file's place in review.files, not by its row in the strip, which
 * goes by folder. So drawCounts, the fileShown listener and noteLength find the right elements
 * whatever the order of the folders.
 */
const counts: HTMLElement[] = [];
const links: HTMLAnchorElement[] = [];

const said = (count: number): string => (count === 0 ? 'No comments yet' : counted(count, 'comment'));

/** Each folder with the names of those around it, and its files; those that lie in none together. */
function folders(): { name: string; files: number[] }[] {
  const paths = new Map(review.folders.map(({ id, name, parentId }) => [id, { name, parentId }]));
  const nameOf = (id: string | null, depth = 0): string => {
    const folder = id === null ? undefined : paths.get(id);
    if (!folder) return '';
    // The limit ends the walk should folders name each other as parents; a path nested deeper than
    // that loses its outermost names.
    const around = depth < 32 ? nameOf(folder.parentId, depth + 1) : '';
    return around ? `${around} / ${isolated(folder.name)}` : isolated(folder.name);
  };
  // A file whose folder isn't among review.folders counts as lying in none, so it is still listed.
  const at = (id: string | null): number[] =>
    review.files.flatMap(({ folder }, place) => ((folder && paths.has(folder) ? folder : null) === id ? place : []));
  // Empty folders must go before the sort, which reads the first file of each. Folders then stand
  // in the order of their earliest file: one holding places 2 and 3 comes after one holding 0 and
  // 4.
  return [null, ...paths.keys()]
    .map((id) => ({ name: nameOf(id), files: at(id) }))
    .filter(({ files }) => files.length)
    .sort((a, b) => a.files[0]! - b.files[0]!);
}

function thumbnail(file: GuestFile, at: number): HTMLElement {
  if (file.type === 'note')
    return make('span', { className: 'thumb note', dir: 'auto' }, startOf(file.note ?? '', 200));
  const thumb = make('span', { className: 'thumb' });
  // Pictures that have none are small enough by themselves.
  const address = file.hasStill ? stillOf(at) : file.type === 'image' ? mediumOf(at) : undefined;
  if (address) thumb.append(make('img', { src: address, alt: '', loading: 'lazy', decoding: 'async' }));
  else thumb.append(icon(file.type === 'pdf' ? 'pdf' : 'video'));
  return thumb;
}

function entry(at: number): HTMLElement {
  const file = review.files[at]!;
  const count = make('small');
  const link = make(
    'a',
    { href: `#${at + 1}`, title: file.name },
    thumbnail(file, at),
    make('span', { className: 'line' }, make('strong', { className: 'one-line', dir: 'auto' }, file.name), count),
    icon('chevron'),
  );
  counts[at] = count;
  links[at] = link;
  return make('li', {}, link);
}

function drawCounts(): void {
  for (const [at, count] of counts.entries()) {
    const all = commentsOn(at).length;
    // Empty at zero, so that a style can tell files with comments from those without.
    count.dataset['count'] = all ? String(all) : '';
    count.textContent = said(all);
  }
}

export function installFiles(): void {
  byId('files').append(
    ...folders().map(({ name, files }) => {
      const heading = make(
        'h2',
        {},
        icon('folder'),
        make('span', { dir: 'auto' }, name),
        make('span', { className: 'figure' }, `${files.length}`),
      );
      heading.classList.toggle('unnamed', !name);
      return make('section', {}, heading, make('ol', {}, ...files.map(entry)));
    }),
  );
  byId('files').classList.toggle('single', review.files.length === 1);
  // Must come after the entries are made, since it fills the elements that they left in counts.
  drawCounts();
  threadsChanged.hear(drawCounts);
  fileShown.hear(() => {
    // Null takes the attribute away, so at most one link is marked as current.
    for (const [at, link] of links.entries()) link.ariaCurrent = at === shown ? 'true' : null;
    links[shown]?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  });
}

/** How long a video is, once it is known. */
export function noteLength(at: number, seconds: number): void {
  // A place without a link is passed over, and a length that is already there stays, so calling
  // this again adds no second label.
  const thumb = links[at]?.querySelector('.thumb');
  if (!thumb || thumb.querySelector('.length')) return;
  thumb.append(make('span', { className: 'length' }, timeLabel(seconds)));
}
