// Whatever the functions on groups, drawings and selections make of a board, it can still be saved.

import assert from 'node:assert/strict';
import fc from 'fast-check';
import { test } from 'vitest';
import { randomScene } from '../../tests/random-scene.ts';
import { arrangeGrid, arrangeMedia } from './arrange.ts';
import { attach, detach } from './drawings.ts';
import { dropIntoGroup, releaseGroupExit } from './group-drop.ts';
import { groupFrameSnapshot, resizeGroupFrame } from './group-frame.ts';
import { organizeGroup } from './group-organize.ts';
import { createGroup, ungroup } from './grouping.ts';
import type { Scene } from './scene.ts';
import { validateScene } from './scene-validation.ts';
import { handles, handleTransform, selectionSnapshot, transformSelection } from './selection-transform.ts';

type Chosen = {
  items: string[];
  drawings: string[];
  groups: string[];
  group: string;
  far: number;
  near: number;
  flag: boolean;
};

/**
 * Never reset between runs or while a failure is being shrunk, so no two groups made here are
 * given the same id.
 */
let made = 0;
const edits: Record<string, (scene: Scene, chosen: Chosen) => void> = {
  group: (scene, { items, groups, drawings }) =>
    createGroup(scene, items, groups, `new ${made++}`, 'n'.repeat(300), drawings),
  ungroup: (scene, { groups }) => ungroup(scene, groups),
  grid: (scene, { items, groups, near }) => arrangeGrid(scene, items, near, near, groups),
  media: (scene, { items, groups, near }) => arrangeMedia(scene, items, near, near, groups),
  organize: (scene, { group, flag }) => organizeGroup(scene, group, 24, flag),
  leave: (scene, { groups, items, drawings }) => releaseGroupExit(scene, groups, items, drawings),
  enter: (scene, { group, items, drawings }) => dropIntoGroup(scene, group, items, drawings),
  border: (scene, { group, far, near }) => {
    const start = groupFrameSnapshot(scene, group);
    if (start) resizeGroupFrame(scene, start, far, near, 'nw');
  },
  transform: (scene, { items, drawings, groups, near, far, flag }) => {
    const selection = selectionSnapshot(scene, items, drawings, groups);
    // `near` may be negative, and `%` keeps the sign: -3 would stay below zero and find no handle.
    // So its size alone picks one.
    const handle = handles[Math.abs(near) % handles.length]!;
    transformSelection(
      scene,
      selection,
      handleTransform(handle, selection.box, { x: 0, y: 0 }, { x: far, y: near }, flag),
    );
  },
  attach: (scene, { drawings, items }) => {
    // The first match in the scene's order, not in the order of the chosen ids. Drawings that have
    // a parent already are passed over below, so none is attached twice.
    const parent = scene.items.find((item) => items.includes(item.id));
    for (const drawing of scene.annotations)
      if (parent && !drawing.parent && drawings.includes(drawing.id)) attach(drawing, parent);
  },
  detach: (scene, { drawings }) => {
    // A drawing without a parent, or whose parent isn't among the items, is left as it is.
    for (const drawing of scene.annotations) {
      const parent = scene.items.find((item) => item.id === drawing.parent);
      if (parent && drawings.includes(drawing.id)) detach(drawing, parent);
    }
  },
};

/**
 * Ids from 0 to 6 without repeats, such as i0 to i6, and possibly none at all. They are drawn
 * apart from the scene.
 */
const some = (prefix: string) =>
  fc.uniqueArray(
    fc.nat(6).map((at) => `${prefix}${at}`),
    { maxLength: 7 },
  );
const chosen = fc.record({
  items: some('i'),
  drawings: some('a'),
  groups: some('g'),
  group: fc.nat(6).map((at) => `g${at}`),
  far: fc.constantFrom(-1e9, -5000, 3, 1e7),
  near: fc.integer({ min: -300, max: 300 }),
  flag: fc.boolean(),
});
/**
 * Name and choice are drawn independently. Each edit takes the fields it needs and ignores the
 * others.
 */
const edit = fc.tuple(fc.constantFrom(...Object.keys(edits)), chosen);

test('every edit leaves a board that can be saved', () => {
  fc.assert(
    fc.property(randomScene, fc.array(edit, { maxLength: 8 }), (scene, list) => {
      // All edits of a list work on the same scene, so a later one meets what the earlier ones
      // left. Checking after each tells by its name which one broke the board.
      for (const [name, choice] of list) {
        edits[name]!(scene, choice);
        // Going through JSON drops undefined properties and turns NaN or Infinity into null, so
        // the check sees what a saved board would hold.
        assert.doesNotThrow(() => validateScene(JSON.parse(JSON.stringify(scene))), name);
      }
    }),
    { numRuns: 500 },
  );
});
