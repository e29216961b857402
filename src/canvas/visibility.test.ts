/*
 * Checks how locks, visibility, collapsed groups and showing one group or layer alone act on
 * items, groups and drawings. The tests share one nested scene and change single records of it, so
 * a row shows what reaches down from where. The scene is built anew for each row, and the rows
 * have no names: a failure prints the change itself.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { board, drawing, group, item } from '../../tests/small-scene.ts';
import type { Layer, Scene } from '../model/scene.ts';
import { drawingHidden, groupHidden, isHidden, itemLocked, layerSuppressed } from './visibility.ts';

const layer = (id: string, fields: Partial<Layer> = {}): Layer => ({ id, name: id, ...fields });

/** Item a lies on layer l within layer k, and in group h within group g; s is drawn on it. */
const scene = (change: Partial<Record<'a' | 'g' | 'h' | 'k' | 'l' | 's', object>> = {}): Scene =>
  board({
    items: [item('a', { layerId: 'l', groupId: 'h', ...change.a })],
    annotations: [drawing('s', { parent: 'a', ...change.s })],
    groups: [group('g', change.g), group('h', { parentId: 'g', ...change.h })],
    layers: [layer('k', change.k), layer('l', { parentId: 'k', ...change.l })],
  });

test('locks reach down from layers, groups and items', () => {
  // A lock on the drawing stays with it and doesn't reach up to its item, while one on the item or
  // around it takes in both.
  const cases = [
    [{}, ''],
    [{ s: { locked: true } }, 's'],
    ...(['a', 'g', 'h', 'k', 'l'] as const).map((id) => [{ [id]: { locked: true } }, 'as'] as const),
  ] as const;
  for (const [change, locked] of cases) {
    const { items, annotations, ...others } = scene(change);
    const all = { items, annotations, ...others };
    const found = [...items, ...annotations].filter((record) => itemLocked(all, record)).map(({ id }) => id);
    assert.equal(found.join(''), locked, JSON.stringify(change));
  }
  assert.equal(itemLocked(scene(), undefined), false);
});

test('an item is hidden by what lies around it and by what is shown alone', () => {
  const off = { visible: false };
  // Showing the outer layer alone brings back an item whose inner layer is off, but not one whose
  // group is off: the last row stays suppressed.
  const cases = [
    [{}, {}, 'shown'],
    [{ k: off }, {}, 'suppressed'],
    [{ g: off }, {}, 'suppressed'],
    [{ g: { collapsed: true } }, {}, 'hidden'],
    [{}, { soloGroup: 'g' }, 'shown'],
    [{}, { soloGroup: 'x' }, 'suppressed'],
    [{ l: off }, { soloLayer: 'k' }, 'shown'],
    [{}, { soloLayer: 'x' }, 'suppressed'],
    [{ g: off }, { soloLayer: 'k' }, 'suppressed'],
  ] as const;
  for (const [change, solo, expected] of cases) {
    const all = scene(change);
    const [a] = all.items;
    // Suppression is asked first, so 'hidden' stands for an item that is hidden without being
    // suppressed, as in a collapsed group.
    const found = layerSuppressed(all, a!, solo) ? 'suppressed' : isHidden(all, a!, solo) ? 'hidden' : 'shown';
    assert.equal(found, expected, JSON.stringify([change, solo]));
  }
});

test('a group is hidden with those around it, with all its members, and by what is shown alone', () => {
  const off = { visible: false };
  // With h off, g goes too, having no other member to show. Collapsing g hides h but leaves g
  // itself. When h is shown alone, g stays because it holds h, and the empty e goes.
  const cases = [
    [{}, {}, ''],
    [{ g: off }, {}, 'gh'],
    [{ h: off }, {}, 'gh'],
    [{ g: { collapsed: true } }, {}, 'h'],
    [{ k: off }, {}, 'gh'],
    [{}, { soloGroup: 'h' }, 'e'],
    [{}, { soloGroup: 'e' }, 'gh'],
    [{}, { soloLayer: 'k' }, 'e'],
    [{}, { soloLayer: 'x' }, 'egh'],
  ] as const;
  for (const [change, solo, expected] of cases) {
    const all = scene(change);
    // The empty group goes in front, so its letter comes first in the expected strings. Being kept
    // while empty, it isn't hidden in the plain case.
    all.groups.unshift(group('e', { keepEmpty: true }));
    const hidden = all.groups.filter((each) => groupHidden(all, each, solo)).map(({ id }) => id);
    assert.equal(hidden.join(''), expected, JSON.stringify([change, solo]));
  }
});

test('a drawing is hidden by its group, by another page, and by what is shown alone', () => {
  // A drawing on no item is hidden when a layer is shown alone, and one without a group when a
  // group is. The last two rows attach it to the item: page 2 is hidden until the item shows that
  // page, and then the item's layer counts for the drawing.
  const cases = [
    [{}, {}, false],
    [{ g: { collapsed: true } }, {}, true],
    [{ g: { visible: false } }, {}, true],
    [{}, { soloGroup: 'g' }, false],
    [{}, { soloGroup: 'x' }, true],
    [{ s: { groupId: null } }, { soloGroup: 'g' }, true],
    [{}, { soloLayer: 'l' }, true],
    [{ s: { parent: 'a', page: 2 } }, {}, true],
    [{ s: { parent: 'a', page: 2 }, a: { page: 2 } }, { soloLayer: 'l' }, false],
  ] as const;
  for (const [change, solo, expected] of cases) {
    // The drawing is taken off its item and put into group h, unless the row says otherwise. Rows
    // without fields for it spread false, which adds nothing.
    const all = scene({ ...change, s: { parent: null, groupId: 'h', ...('s' in change && change.s) } });
    const [s] = all.annotations;
    const parent = all.items.find(({ id }) => id === s!.parent);
    assert.equal(drawingHidden(all, s!, parent, solo), expected, JSON.stringify([change, solo]));
  }
});
