/*
 * Checks how the edits of a plan change a board: which are refused and with what sentence, what
 * several in a row leave behind, and what the assistant gets to see of the board. Actions and
 * boards are mostly written as short lines, which edit and read turn into objects and write turns
 * back for comparison. Tests that name layers run normalizeLayers first, as that supplies ids such
 * as layer-photo. The last test draws random boards and plans to reach combinations that the
 * tables leave out.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import { attempt, idsAt, mostly } from '../../../tests/hostile.ts';
import { scene as read, text as write } from '../../../tests/notation.ts';
import { randomScene } from '../../../tests/random-scene.ts';
import { board, drawing, group, item } from '../../../tests/small-scene.ts';
import { normalizeLayers } from '../../model/layers.ts';
import type { Collection } from '../../model/scene.ts';
import { validateScene } from '../../model/scene-validation.ts';
import { boardContext } from './board-context.ts';
import { editCollections } from './edit-check.ts';
import { applyObjectEdits } from './object-edits.ts';
import type { Action } from './plan.ts';
import { validateTargets } from './targets.ts';

const collections: Record<string, Collection> = { '~': 'annotations', '#': 'groups', '=': 'layers' };

/** 'update #g' is an edit of group g, 'stack a b' one of two items; "~" marks drawings, "=" layers. */
function edit(line: string, more: object = {}): Action {
  // The first word is the kind; the mark of the first target alone decides the collection for all
  // of them, and without a mark it is items.
  const [kind = '', ...targets] = line.split(' ');
  const collection = collections[targets[0]?.[0] ?? ''] ?? 'items';
  // Only the first non-word character goes, so '=layer-photo' keeps its hyphen, while an unmarked
  // id with a hyphen would lose it. More comes last and can replace the collection or the ids, as
  // the cases with 'rows' and 5001 ids do.
  return { kind, collection, ids: targets.map((target) => target.replace(/\W/, '')), ...more };
}

const note = (id: string, fields: object) => item(id, { type: 'note', noteColor: '#e8d9aa', ...fields });
const list = { version: 1, items: [{ id: 'r', text: 'milk', checked: true }] } as const;
/**
 * Locks reach down here: deep is locked through inner by outer, and mark through the item it lies
 * on. Group b is inside a, so that putting a into b closes a circle.
 */
const full = board({
  items: [
    item('photo'),
    item('held', { locked: true }),
    item('deep', { groupId: 'inner' }),
    item('clip', { type: 'video' }),
    note('list', { checklist: list }),
    note('clock', { widget: { version: 1, html: '', css: '', js: '' } }),
  ],
  groups: [
    group('outer', { locked: true }),
    group('inner', { parentId: 'outer' }),
    group('a'),
    group('b', { parentId: 'a' }),
  ],
  annotations: [drawing('mark', { parent: 'held' })],
});

test('an edit that may not be made is refused in one sentence', () => {
  const ids = 'Choose current board object IDs and their collection.';
  const locked = (name: string) => `An object or its containing group/layer is locked: ${name}`;
  // The line, further fields of the action, and the whole sentence expected. JSON.parse is needed
  // for __proto__, since in an object literal that key would set the prototype and leave no
  // property to refuse. A lock may be taken off alone, but not together with another change, and
  // taking it off deep does not help while outer is locked.
  const cases: [string, object, string][] = [
    ['select photo photo', {}, ids],
    ['select photo', { ids: Array.from({ length: 5001 }, (_, at) => `i${at}`) }, ids],
    ['select photo', { collection: 'rows' }, ids],
    ['select gone', {}, 'An object is no longer on this board: gone'],
    ['delete held', {}, locked('held')],
    ['duplicate =any', {}, 'This action is not supported for that collection.'],
    ['ungroup photo', {}, 'This action is not supported for that collection.'],
    ['stack photo', { direction: 'top' }, 'Choose a stacking direction.'],
    ['stack #a', { direction: 'up' }, 'Reorder item or layer objects.'],
    ['delete photo', {}, 'Apply selection, deletion and duplication through their native board actions.'],
    ['update photo', {}, 'Supply editable object properties.'],
    ['update photo', { patch: { assetId: 'x' } }, 'Object property cannot be changed: assetId'],
    ['update photo', { patch: JSON.parse('{"__proto__": {}}') }, 'Object property cannot be changed: __proto__'],
    ['update photo', { patch: { fontSize: 7 } }, 'Invalid numeric property: fontSize'],
    ['update photo', { patch: { w: 0 } }, 'Invalid numeric property: w'],
    ['update photo', { patch: { color: '#FFF' } }, 'Invalid color.'],
    ['update photo', { patch: { locked: 'yes' } }, 'Invalid toggle: locked'],
    ['update photo', { patch: { name: 'n'.repeat(201) } }, 'Invalid text property: name'],
    ['update photo', { patch: { groupId: 5 } }, 'Invalid group or layer parent.'],
    ['update photo', { patch: { groupId: 'gone' } }, 'Choose an existing group.'],
    ['update held', { patch: { locked: false, x: 5 } }, locked('held')],
    ['update deep', { patch: { locked: false } }, locked('deep')],
    ['update ~mark', { patch: { width: 5 } }, locked('mark')],
    ['update list', { patch: { widget: {} } }, 'Widget code belongs to a widget note.'],
    ['update clock', { patch: { checklist: list } }, 'Checklist content belongs to a checklist note.'],
    ['update list', { patch: { checklist: { version: 1, items: [] } } }, 'Invalid checklist.'],
    // The player refuses it, and would each time that the board is opened.
    ['update clip', { patch: { playback: { volume: 100 } } }, 'Invalid playback settings.'],
    ['update #a', { patch: { parentId: 'b' } }, 'Group/layer hierarchy is cyclic or exceeds 32 levels.'],
    ['update =layer-photo', { patch: { parentId: 'a' } }, 'Parent does not exist.'],
  ];
  // Further tests use full too, so this one works on a clone. One scene serves all the cases,
  // which holds as long as a refused edit leaves it as it was.
  const scene = normalizeLayers(structuredClone(full));
  for (const [line, more, sentence] of cases)
    expect(() => applyObjectEdits(scene, [edit(line, more)]), `${line} ${JSON.stringify(more)}`).toThrow(
      expect.objectContaining({ message: sentence }),
    );
  // A lock stops changes, not selection: deleting held is refused above, selecting it is not.
  expect(validateTargets(scene, edit('select held'))).toEqual([scene.items.find(({ id }) => id === 'held')]);
});

// These fields can be edited on some object, but not on the one named here, which is another
// refusal than that for a property nobody may change.
test.each([
  ['photo', { opacity: 0.5 }],
  ['photo', { visible: false }],
  ['photo', { noteColor: '#ffffff' }],
  ['clock', { color: '#ffffff' }],
  ['#a', { opacity: 0.5 }],
  ['=layer-photo', { x: 5 }],
])('%s has no such field, so nobody is told that it was set: %j', (target, patch) =>
  expect(() => applyObjectEdits(normalizeLayers(structuredClone(full)), [edit(`update ${target}`, { patch })])).toThrow(
    /^Unsupported property/,
  ),
);

test('edits follow each other on a copy', () => {
  // Board before, edits, board after. In the first case the move passes only because the edit
  // before it has already unlocked b. Ungrouping g frees what was directly in it, while a stays in
  // h. In the nested case h begins at -20 and g at -40, so setting x to 0 shifts the contents by
  // 40: a from 0 to 40, s from 1 to 41; b is outside and stays.
  const cases: [string, Action[], string][] = [
    ['a0 !b5', [edit('update b', { patch: { locked: false } }), edit('update b', { patch: { x: 9 } })], 'a0 b9'],
    [
      '#g a0@g b0',
      [edit('update a', { patch: { groupId: null } }), edit('update b', { patch: { groupId: 'g' } })],
      'a0 b0@g #g',
    ],
    ['#g #h@g a0@h ~s1@g', [edit('ungroup #g')], 'a0@h ~s1 #h'],
    // The frame begins 20 before what is in it.
    ['#g #h@g a0@h ~s1@g b5', [edit('update #g', { patch: { x: 0 } })], 'a40@h b5 ~s41@g #g40 #h40@g'],
    ['~s1 a0', [edit('update ~s', { patch: { x: 7 } })], 'a0 ~s7'],
  ];
  for (const [before, actions, after] of cases) expect(write(applyObjectEdits(read(before), actions))).toBe(after);
});

test('what is moved up or down keeps its order', () => {
  const stacked = (line: string, direction: string): string => {
    const scene = read('a0 b0 c0 d0');
    scene.layers = [{ id: 'L', name: 'L' }];
    // Items are restacked within one common layer. When the line names layers, the items are not
    // put into L, so that their order can only follow that of their own layers.
    if (!line.includes('=')) for (const item of scene.items) item.layerId = 'L';
    return applyObjectEdits(normalizeLayers(scene), [edit(`stack ${line}`, { direction })])
      .items.map(({ id }) => id)
      .join('');
  };
  // The end of the string is the front. The order of naming does not count: 'b a' up takes the
  // pair a, b past c and gives cabd. Objects that lie apart are brought together, as b and d at
  // the back; a pair that is already in front stays where it is.
  const cases = [
    ['a b', 'front', 'cdab'],
    ['b a', 'up', 'cabd'],
    ['b d', 'back', 'bdac'],
    ['=layer-b =layer-a', 'front', 'cdab'],
    ['=layer-c =layer-d', 'up', 'abcd'],
    ['=layer-c =layer-d', 'down', 'acdb'],
  ] as const;
  for (const [line, direction, order] of cases) expect(stacked(line, direction), `${line} ${direction}`).toBe(order);
});

test('names, styles and plain texts follow what is written', () => {
  // Covers 'here' in 'See here'. 'Look here' has one more letter before it, so 4 to 8 must become
  // 5 to 9.
  const link = { start: 4, end: 8, key: 'href', value: 'https://x.y/' } as const;
  // Covers 'big', which keeps its place from 4 to 7 although the words on both sides are
  // corrected.
  const bold = { key: 'bold', value: true } as const;
  const scene = board({
    items: [
      note('n', { text: 'See here', textRuns: [link] }),
      note('l', { checklist: list }),
      // Only the words around it were wrong.
      note('s', { text: 'Teh big lapm', textRuns: [{ ...bold, start: 4, end: 7 }] }),
    ],
  });
  const { items, layers } = applyObjectEdits(normalizeLayers(scene), [
    edit('update n', { patch: { text: 'Look here' } }),
    edit('update s', { patch: { text: 'The big lamp' } }),
    edit('update l', { patch: { checklist: { version: 1, items: [{ id: 'r', text: 'eggs', checked: false }] } } }),
    edit('update =layer-l', { patch: { name: 'To buy' } }),
  ]);
  expect(items).toMatchObject([
    { name: 'Look here', textRuns: [{ ...link, start: 5, end: 9 }] },
    { name: 'eggs', text: '☐ eggs' },
    { name: 'The big lamp', textRuns: [{ ...bold, start: 4, end: 7 }] },
  ]);
  // Layers take the new names of their notes, but the one renamed by the last edit keeps 'To buy'
  // and not 'eggs'.
  expect(layers.map(({ name }) => name)).toEqual(['Look here', 'To buy', 'The big lamp']);
});

test('the assistant sees the board without media, stills and points', () => {
  const scene = read('#g a0@g ~s10');
  // Both fields are set first, or their absence from the context would prove nothing.
  Object.assign(scene.items[0]!, { url: 'pelmedia://asset/x', thumbnail: 'data:image/jpeg;base64,AA==' });
  const context = boardContext(scene, new Set(['a']), new Set(['g']), []);
  expect(context).toMatchObject({
    items: [{ id: 'a', groupId: 'g' }],
    groups: [{ id: 'g', bounds: { x: -20, y: -48, w: 140, h: 168 } }],
    annotations: [{ id: 's', bounds: { x: 10, y: 0, w: 100, h: 100 }, pointCount: 2 }],
    selected: ['a'],
    selectedGroups: ['g'],
    selectedAnnotations: [],
  });
  expect(JSON.stringify(context)).not.toMatch(/url|thumbnail|"points"/);
});

test('what the assistant was given stays as it was when the board changes', () => {
  const scene = normalizeLayers(read('a0'));
  const context = boardContext(scene, [], [], []);
  // Kept as text, because a context that shared records with the scene would change along with
  // them and still equal itself.
  const before = JSON.stringify(context);
  scene.items[0]!.name = 'New';
  scene.items.push({ ...scene.items[0]!, id: 'b' });
  normalizeLayers(scene);
  expect(JSON.stringify(context)).toBe(before);
});

const properties = {
  x: mostly(9),
  w: mostly(90),
  locked: mostly(false),
  name: mostly('New'),
  text: mostly('New text'),
  groupId: mostly('g0', 'g1', null),
  parentId: mostly('g0', 'g1', 'l0', 'l1', null),
  manualFrame: mostly(true, false),
  color: mostly('#112233'),
  shape: mostly('box'),
  checklist: mostly(list),
  widget: mostly({ version: 1, html: '', css: '', js: '' }),
  playback: mostly({ time: 5 }),
  points: mostly([{ x: 1, y: 2 }]),
  textRuns: mostly([{ start: 0, end: 3, key: 'bold', value: true }]),
};
/**
 * Each draw is an object with a single field.
 */
const property = fc.oneof(
  ...Object.entries(properties).map(([key, value]) => value.map((value) => ({ [key]: value }))),
);
/**
 * Two fields are merged; if both draws hit the same one, the later value stays and the patch has
 * one field.
 */
const patch = fc.tuple(property, property).map(([one, other]) => ({ ...one, ...other }));
/**
 * Update is listed three times to be drawn in three of seven cases. Delete and note are there to
 * be refused. Places are mere numbers, as the board whose ids they stand for is not known yet.
 */
const hostile = fc.record({
  kind: fc.constantFrom('update', 'update', 'update', 'stack', 'ungroup', 'delete', 'note'),
  collection: mostly(...editCollections),
  places: fc.array(fc.nat(9), { minLength: 1, maxLength: 2 }),
  patch: fc.oneof({ weight: 9, arbitrary: patch }, { weight: 1, arbitrary: mostly({}) }),
  direction: mostly('up', 'down', 'front', 'back'),
});

test('whatever a plan holds, the board given stays, and the result can be saved or is refused in a sentence', () => {
  let passed = 0;
  fc.assert(
    fc.property(randomScene, fc.array(hostile, { minLength: 2, maxLength: 3 }), (scene, list) => {
      // Done before the plans run, so that the changes it makes to the scene are not taken for
      // theirs.
      normalizeLayers(scene);
      const actions = list.map(
        ({ places, ...action }): Action => ({ ...action, ids: idsAt(scene[action.collection as Collection], places) }),
      );
      // Each action is also tried alone, since one refused action refuses the whole plan: three
      // actions make four plans.
      const plans = [actions, ...actions.map((action) => [action])];
      // Validation runs inside the attempt, so a result that could not be saved shows up there as
      // well.
      passed += attempt(
        scene,
        plans.map((plan) => () => validateScene(applyObjectEdits(scene, plan))),
      );
    }),
    { numRuns: 1500 },
  );
  // Without this the test would also hold if every plan were refused.
  expect(passed).toBeGreaterThan(100);
});
