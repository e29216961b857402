import fc from 'fast-check';
import { expect, test } from 'vitest';
import { attempt, idsAt, mostly } from '../../../tests/hostile.ts';
import { scene as read, text as write } from '../../../tests/notation.ts';
import { randomScene } from '../../../tests/random-scene.ts';
import { normalizeLayers } from '../../model/layers.ts';
import { validateScene } from '../../model/scene-validation.ts';
import { applyLayout } from './arrangement.ts';
import type { Action } from './plan.ts';

/** 'align a b #g' lines up the items a and b and the group g. */
function layout(line: string, more: object = {}): Action {
  const [kind = '', ...targets] = line.split(' ');
  const isGroup = (target: string) => target.startsWith('#');
  // What is in more is spread last and wins over the parsed ids: { groupIds: null } replaces the
  // list, which no line of text could express.
  return {
    kind,
    itemIds: targets.filter((target) => !isGroup(target)),
    groupIds: targets.filter(isGroup).map((target) => target.slice(1)),
    ...more,
  };
}

test('a layout that may not be made is refused in one sentence', () => {
  const ids = 'Use exact current itemIds and groupIds.';
  const range = 'Choose 1–100 columns and a gap from 8–240.';
  // The sentence tells which check spoke, so the order of checks counts. '#g b c' comes to two
  // units, not three, because c is in g and moves with it.
  const cases: [string, object, string][] = [
    ['align a a', {}, ids],
    ['align a', { groupIds: null }, ids],
    ['align', {}, 'Choose current items or groups from query_board.'],
    ['fit-groups a #g', {}, 'Fitting boundaries requires groupIds only.'],
    ['arrange-grid a b', { columns: 2.5 }, range],
    ['arrange-media a b', { gap: 241 }, range],
    ['align a b', { alignment: 'middle' }, 'Choose an alignment.'],
    ['distribute a b', {}, 'Choose the x or y distribution axis.'],
    ['distribute a b', { axis: 'x' }, 'Distribution needs at least three independent objects.'],
    ['distribute #g b c', { axis: 'x' }, 'Distribution needs at least three independent objects.'],
    ['align a gone', { alignment: 'left' }, 'An arrangement target no longer exists: gone'],
    ['align a held', { alignment: 'left' }, 'An arrangement target is locked: held'],
    ['align a #outer', { alignment: 'left' }, 'A nested group is locked.'],
    ['align a #h', { alignment: 'left' }, 'A group contains a locked item.'],
    ['align a #i', { alignment: 'left' }, 'A group contains a locked drawing.'],
    // Both are all the items of their group, so the group would move with the locked drawing.
    ['arrange-grid a inked', {}, 'A group contains a locked drawing.'],
  ];
  // One scene serves all cases, since applyLayout works on a copy and a refused action leaves
  // nothing behind.
  const scene = read(
    'a0 b200 !held400 #g c0@g d0@g #h !e0@h #i inked0@i !~ink0@i #outer f0@outer !#inner@outer k0@inner',
  );
  for (const [line, more, sentence] of cases)
    expect(() => applyLayout(scene, [layout(line, more)]), `${line} ${JSON.stringify(more)}`).toThrow(
      expect.objectContaining({ message: sentence }),
    );
});

test('things are put in line, spread out and laid in grids', () => {
  // Distributing c, b and a gives the same as a, b and c, as places go by position: the gap is
  // (500 - 300) / 2 = 100, so b lands at 200. In the last case a group named for a grid is one
  // unit, and its two members stay on top of each other.
  const cases: [string, Action, string][] = [
    ['a0 b200,50 c500', layout('align a b c', { alignment: 'right' }), 'a500 b500,50 c500'],
    ['a0 b200,50 c500', layout('align a b c', { alignment: 'center-y' }), 'a0,25 b200,25 c500,25'],
    ['a0 b110 c400', layout('distribute c b a', { axis: 'x' }), 'a0 b200 c400'],
    // The frame of g begins 20 before a, at 80. What is drawn in the group and the groups in it come along.
    [
      'b0 #g100 a100@g ~s100@g #h100@g c150@h',
      layout('align b #g', { alignment: 'left' }),
      'b0 a20@g c70@h ~s20@g #g20 #h20@g',
    ],
    ['a0 b0 c0', layout('arrange-grid a b c', { columns: 2, gap: 10 }), 'a0 b110 c0,110'],
    ['#g a0@g b0@g', layout('arrange-grid #g'), 'a0@g b0@g #g'],
  ];
  for (const [before, action, after] of cases) expect(write(applyLayout(read(before), [action]).scene)).toBe(after);
});

test('frames fit their groups again, and folded groups stay folded where they are', () => {
  const scene = read('#g5 a100,100@g #h7 b100,100@h');
  // Frames of 900 by 900 set by hand make sure that fitting has something to change.
  Object.assign(scene.groups[0]!, { manualFrame: true, w: 900, h: 900 });
  Object.assign(scene.groups[1]!, { manualFrame: true, w: 900, h: 900, collapsed: true });
  const { scene: after, results } = applyLayout(scene, [layout('fit-groups #g #h')]);
  // The item covers 100 to 200 both ways. The frame leaves 20 at the left, right and bottom and 48
  // at the top: 100 - 48 = 52, and 220 - 52 = 168.
  const frame = { x: 80, y: 52, w: 140, h: 168 };
  expect(results).toEqual([
    {
      kind: 'fit-groups',
      fitted: 1,
      collapsedPreserved: 1,
      bounds: [
        { id: 'g', ...frame },
        { id: 'h', x: 7, y: 0, w: 280, h: 174 },
      ],
    },
  ]);
  expect(after.groups).toMatchObject([
    { ...frame, manualFrame: false },
    { x: 7, collapsed: true, manualFrame: false },
  ]);
  expect(after.items).toEqual(scene.items);
});

const places = fc.array(fc.nat(5), { maxLength: 5 });
const hostile = fc.record({
  kind: mostly('fit-groups', 'arrange-grid', 'arrange-media', 'align', 'distribute'),
  items: places,
  groups: places,
  columns: mostly(2, undefined),
  gap: mostly(20, undefined),
  alignment: mostly('left', 'right', 'top', 'bottom', 'center-x', 'center-y'),
  axis: mostly('x', 'y'),
});

test('whatever a plan holds, the board given stays, and the result can be saved or is refused in a sentence', () => {
  let passed = 0;
  fc.assert(
    fc.property(randomScene, fc.array(hostile, { minLength: 2, maxLength: 3 }), (scene, list) => {
      normalizeLayers(scene);
      const actions = list.map(({ kind, items, groups, ...more }): Action => {
        // Fitting refuses any itemIds, so it is given none; otherwise hardly one random fit would
        // get past the first checks.
        const itemIds = kind === 'fit-groups' ? [] : idsAt(scene.items, items);
        return { ...more, kind: String(kind), itemIds, groupIds: idsAt(scene.groups, groups) };
      });
      // One refused action refuses its whole plan. Each action is therefore tried alone too, which
      // lets more of them reach the layout code.
      const plans = [actions, ...actions.map((action) => [action])];
      passed += attempt(
        scene,
        plans.map((plan) => () => validateScene(applyLayout(scene, plan).scene)),
      );
    }),
    { numRuns: 1000 },
  );
  // Without this count the property would also hold if every plan were refused.
  expect(passed).toBeGreaterThan(30);
});
