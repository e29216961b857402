// How much a board holds. Whatever adds to a board asks first: one record too many, and the board could no
// longer be saved.

import { limits } from './scene.ts';
import type { Records } from './scene-index.ts';

type Kind = 'items' | 'annotations' | 'groups' | 'layers';

/** Refuses, with a sentence for the user, what would not fit on the board any more. */
export function requireRoom(scene: Records, more: Partial<Record<Kind, number>>): void {
  const fits = (kind: Kind, count = 0): boolean => !count || (scene[kind]?.length ?? 0) + count <= limits[kind];
  if (!fits('items', more.items)) throw new Error(`A board holds at most ${limits.items} items.`);
  if (!fits('annotations', more.annotations))
    throw new Error(`A board holds at most ${limits.annotations.toLocaleString('en')} drawings.`);
  if (!fits('groups', more.groups)) throw new Error(`A board holds at most ${limits.groups} groups.`);
  // Each item comes with a layer of its own.
  if (!fits('layers', (more.layers ?? 0) + (more.items ?? 0)))
    throw new Error(`A board holds at most ${limits.layers} layers, those of single items included.`);
}
