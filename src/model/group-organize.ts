// A group lays out what is directly in it: a group inside it moves as one piece. Here the locks of layers and of the
// groups around count too, unlike in arrange.ts.

import { moveUnit, type Unit } from './arrange.ts';
import { shifted } from './drawings.ts';
import {
  ancestors,
  annotationBounds,
  children,
  groupAnnotations,
  groupBounds,
  itemBounds,
  members,
  padding,
} from './layout.ts';
import type { Annotation, Item, Rect, Scene } from './scene.ts';
import { chain, sceneIndex, withSceneIndex } from './scene-index.ts';

type Piece = Unit & { readonly type: string; readonly drawing?: Annotation };

/** Answers whether there was anything to lay out. */
export function organizeGroup(scene: Scene, id: string, gap = 24, byType = false): boolean {
  const found = withSceneIndex(scene, () => {
    const group = sceneIndex(scene).groupById.get(id);
    if (!group || ancestors(scene, id).some((above) => above.locked)) return undefined;
    return { group, frame: groupBounds(scene, group), pieces: piecesOf(scene, id) };
  });
  if (!found || found.pieces.length < 2) return false;
  const { group, frame } = found;
  const pieces = byType ? found.pieces.toSorted((a, b) => (a.type < b.type ? -1 : +(a.type > b.type))) : found.pieces;

  const places = slots(pieces, { x: frame.x + padding.side, y: frame.y + padding.top }, gap);
  // One pass for all moves: they change where things are, but not what the moves look up.
  withSceneIndex(scene, () => {
    for (const [piece, { x, y }] of places) {
      const [dx, dy] = [x - piece.rect.x, y - piece.rect.y];
      if (piece.drawing) piece.drawing.points = shifted(piece.drawing.points, dx, dy);
      else moveUnit(scene, piece, dx, dy);
    }
  });
  delete group.manualFrame;
  delete group.w;
  delete group.h;
  return true;
}

function piecesOf(scene: Scene, id: string): Piece[] {
  const index = sceneIndex(scene);
  const locked = (record: Item | Annotation): boolean =>
    !!record.locked || ('layerId' in record && chain(index.layerById, record.layerId).some((layer) => layer.locked));
  return [
    ...(index.directItems.get(id) ?? []).map((item) => ({
      ids: [item.id],
      type: item.widget ? 'widget' : item.palette ? 'palette' : item.type,
      rect: itemBounds(item),
      locked: locked(item),
    })),
    ...children(scene, id).map((group) => {
      const inside = members(scene, group.id);
      return {
        ids: inside.map((item) => item.id),
        groupId: group.id,
        type: 'group',
        rect: groupBounds(scene, group),
        locked: !!group.locked || inside.some(locked) || groupAnnotations(scene, group.id).some(locked),
      };
    }),
    ...groupAnnotations(scene, id)
      .filter((drawing) => drawing.groupId === id)
      .map((drawing) => ({
        ids: [],
        drawing,
        type: drawing.type,
        rect: annotationBounds(drawing),
        locked: locked(drawing),
      })),
  ];
}

/** A place for each piece that isn't locked: the next free one of the grid, with `gap` around whatever is there. */
function slots(pieces: readonly Piece[], from: { x: number; y: number }, gap: number): Map<Piece, Rect> {
  const columns = Math.ceil(Math.sqrt(pieces.length));
  const widths = Array.from({ length: columns }, (_, column) =>
    Math.max(...pieces.filter((_, i) => i % columns === column).map((piece) => piece.rect.w)),
  );
  const lefts = widths.map((_, column) => widths.slice(0, column).reduce((x, w) => x + w + gap, from.x));
  const pitch = Math.max(...pieces.map((piece) => piece.rect.h)) + gap;

  const taken: Readonly<Rect>[] = pieces.filter((piece) => piece.locked).map((piece) => piece.rect);
  const places = new Map<Piece, Rect>();
  let slot = 0;
  for (const piece of pieces) {
    if (piece.locked) continue;
    const { w, h } = piece.rect;
    let place: Rect;
    do {
      place = { x: lefts[slot % columns]!, y: from.y + Math.floor(slot / columns) * pitch, w, h };
      slot++;
    } while (taken.some((other) => isNear(place, other, gap)));
    taken.push(place);
    places.set(piece, place);
  }
  return places;
}

/** Neighbours in the grid are exactly a gap apart, which sums of fractions may miss by a hair. */
const isNear = (a: Readonly<Rect>, b: Readonly<Rect>, gap: number): boolean => {
  const room = gap - 0.001;
  return a.x < b.x + b.w + room && b.x < a.x + a.w + room && a.y < b.y + b.h + room && b.y < a.y + a.h + room;
};
