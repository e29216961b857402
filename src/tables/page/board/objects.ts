// What the tables show of the board: names of its objects, its media, and the notes of reviews.

import { boardChanged } from '../../../canvas/page/board/edits.ts';
import { assets, scene } from '../../../canvas/page/board/scene.ts';
import { holds } from '../../field-types.ts';

/** Another object whenever a record of the board is another one. */
export { standing as boardNow } from '../../../canvas/page/board/edits.ts';
export { stillOf } from '../../../canvas/page/view/group-cards.ts';

import type { Item } from '../../../model/scene.ts';
import { sceneIndex, withSceneIndex } from '../../../model/scene-index.ts';
import { startOf } from '../../../model/start-of.ts';
import { announcement } from '../../../page/announcement.ts';
import { withCalculationCache } from '../../formulas/calculation-scope.ts';
import type { Names } from '../../formulas/relations.ts';
import { notesPreview, type ReviewNote, rowReviewNotes } from '../../records/review-notes.ts';
import { type BoardLink, type Row, stored, type Table } from '../../table.ts';

/** Names, media or notes of the board may have changed. Told now and then while somebody works on it. */
export const objectsChanged = announcement();
const pace = 500;
let isDue = false;
boardChanged.hear(() => {
  if (isDue) return;
  isDue = true;
  setTimeout(() => {
    isDue = false;
    objectsChanged.tell();
  }, pace);
});

/** Nothing once it is no longer on the board. */
export function objectName({ id, kind = 'item' }: BoardLink): string | undefined {
  if (kind === 'group') {
    const group = sceneIndex(scene).groupById.get(id);
    return group && (group.name || 'Group');
  }
  if (kind === 'annotation') {
    const drawing = scene.annotations.find((record) => record.id === id);
    return drawing && (startOf(drawing.text ?? '', 60) || drawing.type);
  }
  const item = boardItem(id);
  return item && itemName(item);
}

export const boardItem = (id: string): Item | undefined => sceneIndex(scene).itemById.get(id);

export const itemName = ({ name, text, type }: Item): string => name || startOf(text ?? '', 60) || type;

/** All that records can be linked to by choosing it. */
export const boardObjects = (): { readonly link: BoardLink; readonly name: string; readonly type: string }[] => [
  ...scene.items.map((item) => ({
    link: { id: item.id, kind: 'item' as const },
    name: itemName(item),
    type: item.type,
  })),
  ...scene.groups.map(({ id, name }) => ({
    ...{ link: { id, kind: 'group' as const }, name: name || 'Group', type: 'group' },
  })),
];

/** Everything on the board that shows a file. */
export const boardMedia = (): Item[] => scene.items.filter(({ assetId }) => assetId && assets.has(assetId));

/** What reviewers said about the media of a record. */
export const notesOf = (row: Row): ReviewNote[] => withSceneIndex(scene, () => rowReviewNotes(scene, row));

/** What cells and formulas say of the board. */
export const boardNames: Names = {
  object: objectName,
  file({ links }) {
    const first = boardItem(links?.find(({ kind }) => kind === 'item')?.id ?? '');
    return first?.assetId ? itemName(first) : undefined;
  },
  notes(row) {
    const notes = notesOf(row);
    return notes.length ? notesPreview(notes) : '';
  },
};

/** Every object of the board that belongs to a record: linked, its latest version, or named in a field. */
export function linkedObjects({ columns }: Pick<Table, 'columns'>, row: Row): BoardLink[] {
  const latest = row.versions?.at(-1)?.itemId;
  const named = columns.flatMap(({ id, type }) => (holds(type) === 'asset' ? [stored(row, id)] : []));
  const items = [latest, ...named].filter((id): id is string => typeof id === 'string' && id !== '');
  const links = [...(row.links ?? []), ...items.map((id): BoardLink => ({ id, kind: 'item' }))];
  return [...new Map(links.toReversed().map((link) => [`${link.kind} ${link.id}`, link])).values()].toReversed();
}

/** Runs `work` with one index of the board and one cache for all calculated values. */
export const withCaches = <Result>(work: () => Result): Result =>
  withSceneIndex(scene, () => withCalculationCache(work));

/** The groups that sections can point to. */
export const boardGroups = (): { readonly id: string; readonly name: string }[] =>
  scene.groups.map(({ id, name }) => ({ id, name: name || 'Group' }));
