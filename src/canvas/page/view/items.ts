// One element for each item, alive as long as the item is on the board, and remade only when what it is made of
// changes (another file, another widget), never for a move or an undo.

import { idsOf } from '../../../model/ids.ts';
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

const faceless: Face = {};

/** An item has a new element. */
export const elementMade = announcement<Item>();

/** There is one for each of thousands of items, so it has few parts. */
type View = {
  readonly item: Item;
  readonly element: HTMLElement;
  readonly kind: Kind | undefined;
  readonly madeOf: unknown;
  face: Face;
  /** Where it lies in the stack; 0 until that is known. */
  level: number;
  /** As they were last written. */
  w: number;
  h: number;
  rotate: string;
};
const views = new Map<string, View>();
const levels = { get: (id: string) => views.get(id)?.level || undefined };

/** Each item's element. */
export const nodes: Pick<ReadonlyMap<string, HTMLElement>, 'get' | 'has' | 'keys'> = {
  get: (id) => views.get(id)?.element,
  has: (id) => views.has(id),
  keys: () => views.keys(),
};

export function installItems(): void {
  boardChanged.hear(follow);
  touched.hear(({ items }) => items?.forEach(setGeometry));
  boardLeaves.hear(() => {
    for (const id of [...views.keys()]) drop(id);
  });
  boardLoaded.hear(renderAll);
}

/** Makes the element of an item that has none yet, and places it. */
function makeReference(item: Item, level = 0): HTMLElement {
  const kind = [...kinds].reverse().find((candidate) => candidate.fits(item));
  const element = document.createElement('div');
  element.className = 'reference';
  // A dataset would stay in memory as long as the element.
  element.setAttribute('data-id', item.id);
  element.setAttribute('data-type', item.type);
  const madeOf = kind?.madeOf?.(item);
  const view: View = { item, element, kind, madeOf, face: faceless, level, w: 0, h: 0, rotate: '' };
  views.set(item.id, view);
  if (kind) view.face = kind.make(item, element);
  place(view);
  element.style.zIndex = String(level || topLevel);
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
  const { item, element } = view;
  // A widget that had no size would believe that its window has gone.
  placeAt(element, item, true, !!item.widget);
  const rotate = item.rotation ? `${item.rotation}deg` : '';
  if (item.w !== view.w || item.h !== view.h) {
    view.w = item.w;
    view.h = item.h;
    element.style.width = `${item.w}px`;
    element.style.height = `${item.h}px`;
  }
  if (rotate !== view.rotate) element.style.rotate = view.rotate = rotate;
}

/** Makes, keeps or drops elements until they match the board. */
function renderAll(): void {
  const there = new Set(idsOf(scene.items));
  for (const id of [...views.keys()]) if (!there.has(id)) drop(id);
  for (const item of scene.items) redraw(item);
  stack();
}

/** Makes an item's element anew, for instance when its file has arrived. */
export function remake(item: Item): void {
  const drawings = nodes.get(item.id)?.querySelector(':scope > .item-annotations');
  const level = levels.get(item.id);
  drop(item.id);
  const element = makeReference(item, level);
  // What is drawn on an item stays, whatever it shows.
  if (drawings) element.append(drawings);
}

/** Shows how an item looks, also before the change is committed. */
export function redraw(item: Item): void {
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
  for (const { id } of removed) drop(id);
  moveTogether(updated.flatMap(({ is }) => nodes.get(is.id) ?? []));
  const changed = new Set([...added, ...updated.map(({ is }) => is)].map(({ id }) => id));
  // What was just raised is at the end.
  for (let at = scene.items.length - 1; at >= 0 && changed.size; at--) {
    const item = scene.items[at]!;
    if (changed.delete(item.id)) redraw(item);
  }
  if (added.length || removed.length || isMoved) stack();
}

/** Gives the items their stacking levels, rewriting as few as the new order allows. */
export function stack(): void {
  const order = idsOf(scene.items);
  write(relevel(order, levels));
  if ((levels.get(order.at(-1) ?? '') ?? 0) > topLevel * 0.95) requestIdleCallback(renumber);
}

/** In a pause, makes room at the top again before it is needed. */
const renumber = (): void => write(spread(idsOf(scene.items), levels));

function write(changed: Map<string, number>): void {
  for (const [id, level] of changed) {
    const view = views.get(id);
    if (!view) continue;
    view.level = level;
    view.element.style.zIndex = String(level);
  }
}

function drop(id: string): void {
  const view = views.get(id);
  if (!view) return;
  view.face.end?.();
  leaveWorld(view.element);
  views.delete(id);
}

const equal = (a: unknown, b: unknown): boolean =>
  a === b || (typeof a === 'object' && typeof b === 'object' && JSON.stringify(a) === JSON.stringify(b));
