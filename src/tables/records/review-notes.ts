// What reviewers said about the media of a record. It is read from the board each time, never kept in the table.

import { fields, isObject } from '../../model/reading.ts';
import type { Item, ReviewComment, Scene } from '../../model/scene.ts';
import { sceneIndex } from '../../model/scene-index.ts';
import { startOf } from '../../model/start-of.ts';
import { counted } from '../../text/counted.ts';
import type { Row } from '../table.ts';

export type ReviewNote = Partial<ReviewComment> & {
  readonly id: string;
  readonly itemId: string;
  readonly assetName: string;
  /** The number of the version that the item is, if it is one. */
  readonly version?: number;
  readonly author: string;
  readonly text: string;
  readonly resolved: boolean;
};

/** The notes on the record's versions, then on linked items, then on board media that its cells name. */
export function rowReviewNotes(scene: Scene, row: Row): ReviewNote[] {
  const { itemById, itemOrder } = sceneIndex(scene);
  const named = Object.values(row.values)
    .flatMap((value) => (typeof value === 'string' && itemById.get(value)?.assetId ? [value] : []))
    .sort((a, b) => itemOrder.get(a)! - itemOrder.get(b)!);
  const links = row.links?.flatMap(({ id, kind }) => (kind === 'item' ? [id] : [])) ?? [];
  const numbers = new Map<string, number | undefined>();
  for (const { itemId, number } of row.versions ?? []) numbers.set(itemId, number);
  for (const id of [...links, ...named]) if (!numbers.has(id)) numbers.set(id, undefined);
  return [...numbers].flatMap(([id, version]) => {
    const item = itemById.get(id);
    return item ? notesOf(scene, item, version) : [];
  });
}

function notesOf(scene: Scene, item: Item, version?: number): ReviewNote[] {
  const about = { itemId: item.id, assetName: item.name, ...(version !== undefined && { version }) };
  // Each once: comments by their ids, notes of the board by themselves.
  const notes = new Map<string | Item, ReviewNote>();
  for (const comment of item.videoComments ?? item.reviewComments ?? [])
    if (!notes.has(comment.id)) notes.set(comment.id, { ...comment, ...about });
  // Guests' comments on a video stand among its own, those on other media in notes beside them.
  for (const { localId, remoteId, resolved } of item.type === 'video' ? [] : threadsOf(scene, item.id)) {
    const source = `review-${remoteId}`;
    const note = scene.items.find(
      ({ id, type, reviewSource }) => type === 'note' && (id === localId || reviewSource === source),
    );
    if (!note || notes.has(note)) continue;
    const { id, text = '' } = note;
    notes.set(note, { ...about, id, text, author: 'Review', resolved: resolved === true });
  }
  return [...notes.values()];
}

/** What ties notes of the board to threads of review links about this item. */
const threadsOf = ({ reviewThreads }: Scene, itemId: string) =>
  Object.values(fields(reviewThreads))
    .flatMap((review) => Object.values(fields(review)))
    .filter(isObject)
    .filter(({ sourceId, kind }) => sourceId === itemId && kind !== 'drawing');

/** The notes in one line: how many there are, how many are open, and how the first ones begin. */
export function notesPreview(notes: readonly ReviewNote[]): string {
  if (notes.length === 0) return 'No review notes';
  const open = notes.filter(({ resolved }) => !resolved).length;
  const texts = notes.slice(0, 2).map(({ text }) => text.replace(/\s+/g, ' ').trim());
  const preview = `${counted(notes.length, 'note')} · ${open} open — ${texts.join(' · ')}`;
  return preview.length > 150 ? `${startOf(preview, 147)}…` : preview;
}
