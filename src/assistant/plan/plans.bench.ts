// What the assistant's plans cost on a large board. The page waits meanwhile.

import { boardL } from '../../../tests/board-l.ts';
import { median, report } from '../../../tests/measure.ts';
import { captureAssistantState, refreshAssistantState } from './identity.ts';
import { applyObjectEdits } from './object-edits.ts';
import type { Action } from './plan.ts';

const scene = boardL();
const free = scene.items.filter((item) => !item.locked);

/** 40 edits of ten items each, of all sorts. */
const edits = Array.from({ length: 40 }, (_, at): Action => {
  // Each edit takes its items 100 further on, so no two of them touch the same item. This reaches
  // up to free item 3810, and on a smaller board the later edits would hold fewer than ten.
  const items = free.slice(at * 100, at * 100 + 10);
  const ids = items.map((item) => item.id);
  if (at % 4 === 0) return { kind: 'update', collection: 'items', ids, patch: { x: at, name: `Photo of ${at}` } };
  if (at % 4 === 1) return { kind: 'stack', collection: 'items', ids, direction: 'front' };
  if (at % 4 === 2)
    return { kind: 'stack', collection: 'layers', ids: items.map(({ layerId }) => layerId), direction: 'front' };
  return { kind: 'update', collection: 'annotations', ids: [scene.annotations[at]!.id], patch: { color: '#112233' } };
});
report(
  '40 edits of board L, checked and carried out',
  median(() => applyObjectEdits(scene, edits)),
  50,
  ' ms',
);

report(
  'The identity of a plan for board L',
  median(() => captureAssistantState(scene, 1, 'board')),
  10,
  ' ms',
);
/**
 * Taken before the change below, so that it describes a board that is no longer current.
 */
const identity = captureAssistantState(scene, 1, 'board');
// This changes the shared scene itself, so it has to stay below the measurements that use the
// board as it was built.
scene.items.at(-1)!.x += 5;
const plan = { summary: '', actions: edits };
report(
  'Carrying 40 edits over to board L after it has changed elsewhere',
  median(() => refreshAssistantState(plan, identity, scene, 2, 'board')),
  20,
  ' ms',
);
