// Groups on the board: an open one is a frame behind all items, a folded one a card above them. Each has one element
// as long as it is to be seen. A drag may show a frame other than it is, to say where things will land.

import { changesAround, idsIn } from '../../../model/changes.ts';
import { isolated } from '../../../model/isolated.ts';
import { ancestors, children, groupBounds, isFolded, members } from '../../../model/layout.ts';
import type { Group, Item, Rect } from '../../../model/scene.ts';
import { withSceneIndex } from '../../../model/scene-index.ts';
import { hearAll, openList } from '../../../page/announcement.ts';
import { make, update } from '../../../page/elements.ts';
import { nextFrame } from '../../../page/frames.ts';
import { icon } from '../../../page/icons.ts';
import { counted } from '../../../text/counted.ts';
import { boardChanged } from '../board/edits.ts';
import { boardLeaves, boardLoaded, scene } from '../board/scene.ts';
import { groupSelection, selectionChanged } from '../board/selection.ts';
import { isGroupHidden, parentOf, shownChanged } from '../board/shown.ts';
import { type Touched, touched } from '../board/touched.ts';
import { drawTiles } from './group-cards.ts';
import { leaveWorld, placeAt } from './places.ts';

/** Whoever reviews the media of a group. Without anyone, no group has a Review button. */
export const groupReviews = openList<(group: Group) => void>();
/** Is the group part of a published review? */
export const sharedGroups = openList<(groupId: string) => boolean>();

/** What a drag shows on a frame. */
export type Mark = {
  /** Where the frame is drawn meanwhile. */
  readonly box?: Readonly<Rect>;
  /** What was in it is leaving: it springs back. */
  readonly isElastic?: boolean;
  readonly state?: 'over' | 'ready' | 'exit';
  readonly hint?: string;
};

type View = {
  readonly group: Group;
  readonly element: HTMLElement;
  readonly fold: HTMLElement;
  readonly label: HTMLElement;
  readonly count: HTMLElement;
  readonly review: HTMLElement;
  readonly tiles: HTMLElement;
  box?: Readonly<Rect>;
  place?: string;
  countRoom?: string;
  look?: string;
};

const views = new Map<string, View>();
let marks: ReadonlyMap<string, Mark> = new Map();
let hints: HTMLElement;

export function installGroups(): void {
  hints = make('div', { id: 'group-hints' });
  document.getElementById('world')!.append(hints);

  const drawAll = (): void => {
    isStale = true;
    nextFrame(renderGroups);
  };
  hearAll([boardLoaded, shownChanged], drawAll);
  boardChanged.hear((change) => {
    if (changesAround(change)) {
      drawAll();
      return;
    }
    const [items, drawings] = [idsIn(change.items), idsIn(change.annotations)];
    noteChanged({
      items: items.size ? scene.items.filter(({ id }) => items.has(id)) : [],
      drawings: drawings.size ? scene.annotations.filter(({ id }) => drawings.has(id)) : [],
    });
    // Those that have left a group, too.
    for (const { updated, removed } of [change.items, change.annotations])
      for (const { groupId } of [...updated.map(({ was }) => was), ...removed]) if (groupId) changed.add(groupId);
    nextFrame(drawChanged);
  });
  selectionChanged.hear(() => nextFrame(markSelected));
  touched.hear((records) => {
    noteChanged(records);
    if (changed.size) nextFrame(drawChanged);
  });
  boardLeaves.hear(() => {
    marks = new Map();
    for (const id of views.keys()) drop(id);
  });
}

/** Any of them may have changed since they were drawn. */
let isStale = false;

/** Makes, keeps or drops frames and cards until they match the board. */
function renderGroups(): void {
  isStale = false;
  withSceneIndex(scene, () => {
    const there = new Set(scene.groups);
    for (const { group } of views.values()) if (!there.has(group)) drop(group.id);
    for (const group of scene.groups) draw(group);
  });
  markSelected();
  drawHints();
}

/** Shows what a drag would do; an empty map shows the groups as they are. */
export function markGroups(next: ReadonlyMap<string, Mark>): void {
  for (const id of [...marks.keys(), ...next.keys()]) changed.add(id);
  marks = next;
  nextFrame(drawChanged);
}

/** The frames and cards that can be seen, as they stand. */
export function shownFrames(): (Rect & { id: string })[] {
  if (isStale) renderGroups();
  else if (changed.size) drawChanged();
  return scene.groups.flatMap(({ id }) => {
    const box = views.get(id)?.box;
    return box ? { ...box, id } : [];
  });
}

/** The label that shows a group's name. */
export const groupLabel = (id: string): HTMLElement | undefined => views.get(id)?.label;

const isSeen = (group: Group, inside: readonly Item[]): boolean =>
  (inside.length > 0 || !!group.keepEmpty) && !isGroupHidden(group);

/** Groups whose frame or mark has changed since it was drawn. */
const changed = new Set<string>();

function noteChanged({ items = [], drawings = [], groups = [] }: Touched): void {
  for (const { groupId } of items) if (groupId) changed.add(groupId);
  for (const drawing of drawings) {
    const id = drawing.groupId ?? parentOf(drawing)?.groupId;
    if (id) changed.add(id);
  }
  for (const { id } of groups) changed.add(id);
}

function drawChanged(): void {
  withSceneIndex(scene, () => {
    const groups = new Set([...changed].flatMap((id) => ancestors(scene, id)));
    for (const group of groups) draw(group);
  });
  changed.clear();
  drawHints();
}

function draw(group: Group): void {
  const { id, name, color } = group;
  const collapsed = isFolded(scene, group);
  const inside = members(scene, id);
  if (!isSeen(group, inside)) {
    drop(id);
    return;
  }
  const view = views.get(id) ?? begin(group);
  const { element, fold, label, count, review } = view;
  const { box = groupBounds(scene, group), isElastic = false, state = '' } = marks.get(id) ?? {};

  const place = `${box.x} ${box.y} ${box.w} ${box.h}`;
  if (place !== view.place) {
    Object.assign(view, { place, box });
    placeAt(element, box);
    element.style.width = `${box.w}px`;
    element.style.height = `${box.h}px`;
    for (const inner of children(scene, id)) measureNameRoom(inner);
  }

  const countRoom = collapsed ? '' : roomForCount(group, box);
  if (countRoom !== view.countRoom) element.style.setProperty('--count-room', countRoom);
  view.countRoom = countRoom;

  const depth = ancestors(scene, group.parentId).length;
  const groups = children(scene, id).length;
  const shared = [...sharedGroups].some((isShared) => isShared(id));
  const total = `${shared ? '↗ Shared · ' : ''}${groups ? `${counted(groups, 'group')} · ` : ''}${counted(inside.length, 'asset')}`;
  const isReviewed = [...groupReviews].length > 0 && inside.some(({ type }) => type === 'image' || type === 'video');
  const look = [name, total, depth, group.parentId, color, collapsed, isElastic, state, isReviewed].join('\n');
  if (collapsed) drawTiles(view.tiles, inside.slice(0, 3));
  if (look === view.look) return;
  view.look = look;
  element.classList.toggle('collapsed', collapsed);
  element.classList.toggle('elastic', isElastic);
  Object.assign(element.dataset, { depth, parent: group.parentId ?? '', drop: state });
  measureNameRoom(group);
  element.style.zIndex = String((collapsed ? 10_000 : -1000) + depth);
  // A card lies on other things, which mustn't show through.
  const tint = collapsed ? `color-mix(in srgb, ${color} 13%, var(--vq-color-panel))` : `${color}22`;
  element.style.backgroundColor = color ? tint : '';
  element.style.borderColor = color ?? '';
  // Half-typed names stay.
  if (!label.querySelector('input')) update(label, { textContent: name });
  update(count, { textContent: total });
  review.hidden = !isReviewed;
  fold.title = collapsed ? 'Expand group' : 'Collapse group';
  fold.ariaLabel = `${collapsed ? 'Expand' : 'Collapse'} ${isolated(name)}`;
  fold.ariaExpanded = String(!collapsed);
}

/** From afar, names grow: one shows while it is clear of the name of the group around it. */
function measureNameRoom({ id, parentId }: Group): void {
  const [inner, outer] = [views.get(id), views.get(parentId ?? '')];
  const room = inner?.box && outer?.box && Math.max(inner.box.y - outer.box.y, (inner.box.x - outer.box.x) / 8);
  inner?.element.style.setProperty('--name-room', room === undefined ? '' : String(Math.round(room)));
}

/** What stands beside the name, from afar, gives way to the names of groups in it that lie there and show. */
function roomForCount({ id }: Group, { x, y }: Readonly<Rect>): string {
  const beside = children(scene, id)
    .filter((inner) => !isFolded(scene, inner) && !isGroupHidden(inner))
    .map((inner) => groupBounds(scene, inner))
    .filter((inner) => (inner.x - x) / 8 > inner.y - y);
  return beside.length ? String(Math.round(Math.min(...beside.map((inner) => inner.y - y)))) : '';
}

function begin(group: Group): View {
  const view: View = {
    group,
    element: make('section', { className: 'group' }),
    fold: make('button', { className: 'group-fold icon-button small', type: 'button' }, icon('chevron')),
    label: make('span', { className: 'group-label one-line', title: 'Click to rename group', dir: 'auto' }),
    count: make('span', { className: 'group-count' }),
    review: make('button', { className: 'group-review', type: 'button' }, 'Review'),
    tiles: make('div', { className: 'group-tiles' }),
  };
  const { element, fold, label, count, review, tiles } = view;
  element.dataset['group'] = group.id;
  const hint = make('span', { className: 'group-hint' }, 'Double-click to unfold');
  element.append(make('header', {}, fold, label, count, review), tiles, hint);
  views.set(group.id, view);
  document.getElementById('groups')!.append(element);
  return view;
}

function drop(id: string): void {
  const view = views.get(id);
  if (view) leaveWorld(view.element);
  views.delete(id);
}

function markSelected(): void {
  for (const [id, { element }] of views) {
    const isSelected = groupSelection.has(id);
    if (element.classList.contains('selected') !== isSelected) element.classList.toggle('selected', isSelected);
  }
}

/** They lie above the board: what is being dragged would cover them in the frame. */
function drawHints(): void {
  const shown = [...marks].filter(([id, { hint }]) => hint && views.has(id));
  if (!shown.length && !hints.firstChild) return;
  while (hints.childElementCount > shown.length) hints.lastChild!.remove();
  withSceneIndex(scene, () => {
    for (const [at, [id, { hint, box }]] of shown.entries()) {
      const { x, y, w } = box ?? groupBounds(scene, views.get(id)!.group);
      // The same element for the whole drag: for a new one the browser would paint the board anew with each move.
      const element =
        (hints.children[at] as HTMLElement | undefined) ?? hints.appendChild(make('span', { className: 'on-picture' }));
      update(element, { textContent: hint! });
      element.style.translate = `${x + w / 2}px ${y}px`;
    }
  });
}
