// One element for each item, alive as long as the item is on the board, and remade only when what it is made of
// changes (another file, another widget), never for a move or an undo.

import type { Item } from '../../../model/scene.ts';
import { announcement, type OpenList, openList } from '../../../page/announcement.ts';
import { relevel, spread, topLevel } from '../../levels.ts';
import { type BoardChange, boardChanged } from '../board/edits.ts';
import { boardLeaves, boardLoaded, scene } from '../board/scene.ts';
import { touched } from '../board/touched.ts';
import { leaveWorld, moveTogether, placeAt } from './places.ts';

/** What an item shows. The first kind that fits makes it; later additions are asked first. */
export type Kind = {
  fits(item: Item): boolean;
  /** While this stays equal, so does the element: players, frames, half-typed text. */
  madeOf?(item: Item): unknown;
  make(item: Item, element: HTMLElement): Face;
};
export type Face = {
  /** The record changed: write what differs. */
  draw?(): void;
  /** The element goes: stop players, observers and timers. */
  end?(): void;
};

export const kinds: OpenList<Kind> = openList<Kind>();

/** An item has a new element. */
export const elementMade = announcement<Item>();

/** Each item's element. */
export const nodes: ReadonlyMap<string, HTMLElement> = new Map();

type View = {
  item: Item;
  element: HTMLElement;
  kind?: Kind;
  madeOf: unknown;
  face: Face;
  /** As it was last written. */
  drawn: { w?: number; h?: number; rotate?: string };
};
const views = new Map<string, View>();
const levels = new Map<string, number>();

export function installItems(): void {
  boardChanged.hear(follow);
  touched.hear(({ items }) => items?.forEach(setGeometry));
  boardLeaves.hear(() => {
    for (const id of [...views.keys()]) drop(id);
  });
  boardLoaded.hear(renderAll);
}

/** Makes the element of an item that has none yet, and places it. */
function makeReference(item: Item): HTMLElement {
  const kind = [...kinds].reverse().find((candidate) => candidate.fits(item));
  const element = document.createElement('div');
  element.className = 'reference';
  element.dataset['id'] = item.id;
  element.dataset['type'] = item.type;
  const view: View = { item, element, kind, madeOf: kind?.madeOf?.(item), face: {}, drawn: {} };
  views.set(item.id, view);
  (nodes as Map<string, HTMLElement>).set(item.id, element);
  if (kind) view.face = kind.make(item, element);
  place(view);
  element.style.zIndex = String(levels.get(item.id) ?? topLevel);
  document.getElementById('items')!.append(element);
  elementMade.tell(item);
  return element;
}

/** Writes where the item stands, if that differs from what was last written. */
function setGeometry(item: Item): void {
  const view = views.get(item.id);
  if (view) place(view);
}

function place(view: View): void {
  const { item, element, drawn } = view;
  // A widget that had no size would believe that its window has gone.
  placeAt(element, item, true, !!item.widget);
  const rotate = item.rotation ? `${item.rotation}deg` : '';
  if (item.w !== drawn.w || item.h !== drawn.h) {
    drawn.w = item.w;
    drawn.h = item.h;
    element.style.width = `${item.w}px`;
    element.style.height = `${item.h}px`;
  }
  if (rotate !== (drawn.rotate ?? '')) element.style.rotate = drawn.rotate = rotate;
}

/** Makes, keeps or drops elements until they match the board. */
function renderAll(): void {
  const there = new Set(scene.items.map((item) => item.id));
  for (const id of [...views.keys()]) if (!there.has(id)) drop(id);
  stack();
  for (const item of scene.items) refresh(item);
}

/** Makes an item's element anew, for instance when its file has arrived. */
export function remake(item: Item): void {
  const drawings = nodes.get(item.id)?.querySelector(':scope > .item-annotations');
  const level = levels.get(item.id);
  drop(item.id);
  if (level) levels.set(item.id, level);
  const element = makeReference(item);
  // What is drawn on an item stays, whatever it shows.
  if (drawings) element.append(drawings);
}

/** Shows how an item looks before the change is committed. */
export const redraw = (item: Item): void => refresh(item);

function refresh(item: Item): void {
  const view = views.get(item.id);
  if (!view) {
    makeReference(item);
    return;
  }
  if (view.item !== item || !equal(view.madeOf, view.kind?.madeOf?.(item)) || !(view.kind?.fits(item) ?? true)) {
    remake(item);
    return;
  }
  place(view);
  view.face.draw?.();
}

function follow({ items }: BoardChange): void {
  const { added, updated, removed, isMoved } = items;
  if (added.length || removed.length || isMoved) stack();
  for (const { id } of removed) drop(id);
  moveTogether(updated.flatMap(({ is }) => nodes.get(is.id) ?? []));
  const changed = new Set([...added, ...updated.map(({ is }) => is)].map(({ id }) => id));
  // What was just raised is at the end.
  for (let at = scene.items.length - 1; at >= 0 && changed.size; at--) {
    const item = scene.items[at]!;
    if (changed.delete(item.id)) refresh(item);
  }
}

/** Gives the items their stacking levels, rewriting as few as the new order allows. */
export function stack(): void {
  const order = scene.items.map((item) => item.id);
  write(relevel(order, levels));
  if ((levels.get(order.at(-1) ?? '') ?? 0) > topLevel * 0.95) requestIdleCallback(renumber);
}

/** In a pause, makes room at the top again before it is needed. */
const renumber = (): void =>
  write(
    spread(
      scene.items.map((item) => item.id),
      levels,
    ),
  );

function write(changed: Map<string, number>): void {
  for (const [id, level] of changed) {
    levels.set(id, level);
    const element = nodes.get(id);
    if (element) element.style.zIndex = String(level);
  }
}

function drop(id: string): void {
  const view = views.get(id);
  if (!view) return;
  view.face.end?.();
  leaveWorld(view.element);
  views.delete(id);
  levels.delete(id);
  (nodes as Map<string, HTMLElement>).delete(id);
}

const equal = (a: unknown, b: unknown): boolean =>
  a === b || (typeof a === 'object' && typeof b === 'object' && JSON.stringify(a) === JSON.stringify(b));
