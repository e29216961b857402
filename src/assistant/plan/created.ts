// What a plan adds to the board, as records. It is worked out on a copy of the board.

import { noteName } from '../../canvas/note-name.ts';
import { itemLocked } from '../../canvas/visibility.ts';
import { type DrawingAction, drawingRecord } from '../../model/drawings.ts';
import { centerOf } from '../../model/rotation.ts';
import { checklistText } from '../../model/rows.ts';
import type { Annotation, Asset, Item, Rect, Scene, Size } from '../../model/scene.ts';
import { copyScene } from '../../model/scene-copy.ts';
import type { KindOf } from './actions.ts';
import { freePlaces } from './free-place.ts';
import type { Action } from './plan.ts';

/** What only the board's page knows. */
export type Surroundings = {
  /**
   * requireThere looks here first, so the reference maker can count on finding its asset.
   */
  assets: ReadonlyMap<string, Asset>;
  /** Of pictures and films, by asset id. */
  sizes: ReadonlyMap<string, Size>;
  /**
   * Called once for each item, drawing and group and once more for each checklist entry; each call
   * has to give a new id.
   */
  uid(): string;
  /** What the user sees of the board. */
  view: Rect;
  /**
   * For items whose action names no color. References drop it.
   */
  noteColor: string;
  drawingColor: string;
};

/** The board with the plan's records. What has no place in its action gets a free one. */
export function applyCreations(scene: Scene, actions: readonly Action[], around: Surroundings): Scene {
  // Looks at the board as given, not at the copy. A plan can therefore not move or group what it
  // adds itself, as those ids come from uid() later on.
  requireThere(scene, actions, around);
  const copy = copyScene(scene);
  const homeless: Item[] = [];
  const center = centerOf(around.view);
  for (const action of actions) {
    const { kind, x, y, w, h } = action as Created & Partial<Rect>;
    // Moves, drawings and groups write to the copy themselves and take no part in the search for
    // free places.
    if (!isItem(kind)) {
      changes[kind](copy, action, around);
      continue;
    }
    const made = newItem[kind](cardOf(action, around), action, around);
    // A width or height of 0 counts as left out and gives way to the maker's own. Without a known
    // media size the box is used as it is.
    const size = fitted({ w: w || made.w, h: h || made.h }, around.sizes.get(made.assetId ?? ''));
    // x and y use ??, so 0 is a real place. The size comes last to win over the w and h in made.
    const placed = { ...made, x: x ?? center.x, y: y ?? center.y, ...size };
    copy.items.push(placed);
    // One coordinate is enough to count as placed; the other then comes from the center of the
    // view.
    if (x === undefined && y === undefined) homeless.push(placed);
  }
  if (!homeless.length) return copy;
  // The homeless all stand at the center for now, so they are taken out lest they block places for
  // each other. This waits until all actions are done, so that items moved later in the plan are
  // where they will stay.
  const others = { ...copy, items: copy.items.filter((item) => !homeless.includes(item)) };
  const places = freePlaces(others, homeless, around.view);
  // These are the very objects in copy.items, so writing to them finishes the board. Places are
  // matched by index.
  for (const [at, item] of homeless.entries()) Object.assign(item, places[at]);
  return copy;
}

/** Pictures keep their shape within the box. */
function fitted(box: Size, size = box): Size {
  // The smaller ratio fits both sides: a picture of 1600 by 800 in a box of 320 by 320 gets 0.2
  // and becomes 320 by 160. Small ones grow the same way, 100 by 50 to 320 by 160.
  const scale = Math.min(box.w / size.w, box.h / size.h);
  return { w: size.w * scale, h: size.h * scale };
}

/** Before anything changes. */
function requireThere(scene: Scene, actions: readonly Action[], { assets }: Surroundings): void {
  const items = new Map(scene.items.map((item) => [item.id, item]));
  // An id that is missing or no string finds nothing and so counts as not free.
  const isFree = (id: unknown) => {
    const found = items.get(id as string);
    return !!found && !itemLocked(scene, found);
  };
  for (const { kind, id, assetId, memberIds = [] } of actions) {
    if (kind === 'move' && !isFree(id)) throw new Error('A reference is missing or locked.');
    if (kind === 'reference' && !assets.has(assetId as string)) throw new Error('The requested media is unavailable.');
    if (kind === 'group' && !(memberIds as string[]).every(isFree))
      throw new Error('A group member is missing or locked.');
  }
}

function move(scene: Scene, { id, x, y, w, h }: Action): void {
  // requireThere has made sure that the item is there.
  const found = scene.items.find((item) => item.id === id)!;
  // A coordinate of 0 is written, while a width or height of 0 is passed over like one left out.
  for (const [field, value] of Object.entries({ x, y }))
    if (Number.isFinite(value)) Object.assign(found, { [field]: value });
  for (const [field, value] of Object.entries({ w, h })) if (value) Object.assign(found, { [field]: value });
}

function addDrawing(scene: Scene, action: Action, { uid, drawingColor: color }: Surroundings): void {
  scene.annotations.push(drawingRecord(action as unknown as DrawingAction, { id: uid(), color }) as Annotation);
}

function addGroup(scene: Scene, { name = 'Group', memberIds = [], color, x, y }: Action, around: Surroundings): void {
  const center = centerOf(around.view);
  const id = around.uid();
  scene.groups.push({
    id,
    name: name as string,
    x: (x as number) ?? center.x,
    y: (y as number) ?? center.y,
    collapsed: false,
    keepEmpty: true,
    ...(color ? { color: color as string } : {}),
  });
  // An item has one groupId, so joining this group takes it out of its former one. The members
  // keep their places.
  const wanted = new Set(memberIds as string[]);
  for (const item of scene.items) if (wanted.has(item.id)) item.groupId = id;
}

type Created = Action & { readonly kind: KindOf<'creation'> };

/** What makes no item. */
const changes = { move, drawing: addDrawing, group: addGroup } as const;

/**
 * A new kind of creation that is not in changes lands here, and the compiler then asks for its
 * maker in newItem.
 */
type ItemKind = Exclude<KindOf<'creation'>, keyof typeof changes>;
const isItem = (kind: KindOf<'creation'>): kind is ItemKind => !Object.hasOwn(changes, kind);

type Made = Omit<Item, 'x' | 'y'>;
type Card = Made & { readonly name: string; readonly noteColor: string };

/** What all items begin as. */
function cardOf({ kind, name, groupId, color }: Action, { uid, noteColor }: Surroundings): Card {
  // Widgets, checklists and palettes are notes too, told apart by the field that their maker adds.
  // Without a name the kind serves as one, such as 'checklist'.
  const card = { id: uid(), type: 'note' as const, name: (name as string) ?? kind, w: 320, h: 320, locked: false };
  return { ...card, noteColor: (color as string) ?? noteColor, ...(groupId ? { groupId: groupId as string } : {}) };
}

/**
 * Makers set no place: applyCreations adds that and settles the size. What they set after ...card
 * wins over it.
 */
const newItem: Readonly<Record<ItemKind, (card: Card, action: Action, around: Surroundings) => Made>> = {
  note(card, action) {
    const text = action['text'] as string;
    return { ...card, name: noteName(text), text, h: 220 };
  },
  widget(card, action) {
    const { html = '', css = '', js = '' } = action as { html?: string; css?: string; js?: string };
    return { ...card, text: `Widget: ${card.name}`, widget: { version: 1, html, css, js } };
  },
  palette(card, action) {
    // A copy, so that the record and the action do not share one array.
    const colors = [...(action['colors'] as string[])];
    return { ...card, text: 'Color palette', h: 160, palette: { version: 1, colors } };
  },
  checklist(card, action, { uid }) {
    const items = (action['items'] as string[]).map((text) => ({ id: uid(), text, checked: false }));
    const checklist = { version: 1 as const, items };
    return { ...card, fontSize: 18, checklist, text: checklistText({ checklist }) };
  },
  reference({ noteColor: _, ...card }, { assetId, name }, { assets }) {
    // The name is read from the action again, because card.name would be 'reference' when none was
    // given and would hide the asset's own.
    const asset = assets.get(assetId as string)!;
    return {
      ...{ ...card, type: asset.type, name: (name as string) ?? asset.name, assetId: asset.id },
      ...(asset.type === 'pdf' && { page: 1 }),
      ...(asset.type === 'video' && { playback: { paused: true, muted: true, loop: false, time: 0, volume: 1 } }),
    };
  },
};
