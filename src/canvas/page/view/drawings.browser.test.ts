// Drawings as elements: which are there, in which order, and what a change writes.

import { expect, test } from 'vitest';
import { openBoard } from '../../../../tests/board.ts';
import { drawing, group, item } from '../../../../tests/small-scene.ts';
import type { Annotation, Scene } from '../../../model/scene.ts';

/**
 * These names exist only in the page, so they may be used only within functions given to
 * `evaluate`; here they lend their types.
 */
declare const boardCamera: typeof import('../board/camera.ts');
declare const boardScene: typeof import('../board/scene.ts');
declare const boardTouched: typeof import('../board/touched.ts');

/**
 * All tests share this one board, so their order counts, and each later one begins by showing a
 * scene of its own.
 */
const board = await openBoard({ boardTouched: '../src/canvas/page/board/touched.ts' });

/** The drawings that have elements, from the lowest up. */
const shown = async (): Promise<string> => {
  // Elements are made in a frame after the change, so reading at once could find the earlier ones.
  await board.frame();
  return board.page
    .locator('.stroke')
    .evaluateAll((all) => all.map((each) => (each as SVGElement).dataset['annotation']).join(' '));
};

// The first test: nothing has been opened yet, and nothing has moved.
test('a text that is the first thing on a new board shows', async () => {
  // No scene is shown first, on purpose: the area covered by drawings may still be the empty one,
  // and a redraw of just the changed drawing would then find it out of view. The change has to
  // lead to a whole look around.
  await board.page.keyboard.press('t');
  await board.page.mouse.click(500, 400);
  await board.page.keyboard.type('Lamps');
  await board.page.keyboard.press('Control+Enter');
  await board.frame();
  expect(await board.page.locator('.canvas-text-display').allTextContents()).toEqual(['Lamps']);
});

test('each type has its own shape and strength', async () => {
  const filled = { type: 'box', fill: '#ffcc00', opacity: 0.5 } as const;
  // An attribute of null must be missing altogether. A highlighter of width 4 is drawn 20 wide and
  // at 0.35 unless it has its own opacity. In a filled box the opacity goes to the line alone, so
  // the element keeps 1; a fill that isn't six hex digits counts as none.
  const cases: [drawing: Partial<Annotation>, element: string, attributes: Record<string, string | null>][] = [
    [{ type: 'pen', width: 4 }, 'path', { 'stroke-width': '4', 'stroke-opacity': null }],
    [{ type: 'highlighter', width: 4 }, 'path', { 'stroke-width': '20', 'stroke-opacity': '0.35' }],
    [{ type: 'highlighter', opacity: 0.8 }, 'path', { 'stroke-opacity': '0.8' }],
    [{ type: 'arrow', opacity: 0.5 }, 'g', { opacity: '0.5' }],
    [filled, 'rect', { fill: '#ffcc00', 'stroke-opacity': '0.5', opacity: '1' }],
    [{ ...filled, fill: 'url(#a)' }, 'rect', { fill: 'none' }],
    [{ type: 'box', shape: 'ellipse' }, 'ellipse', { cx: '50', ry: '50' }],
    [{ type: 'box', shape: 'triangle' }, 'polygon', { points: '50 0 100 100 0 100' }],
    [{ type: 'box', shape: 'diamond', rotation: 30 }, 'polygon', { transform: 'rotate(30 50 50)' }],
  ];
  await board.show({ annotations: cases.map(([fields], at) => drawing(`d${at}`, fields)) });
  for (const [at, [, element, attributes]] of cases.entries()) {
    const names = Object.keys(attributes);
    // The function runs in the page and can't see the variables around it, so the names are handed
    // over as an argument.
    const seen = await board.page
      .locator(`[data-annotation=d${at}]`)
      .evaluate(
        (drawn, names) => [drawn.localName, Object.fromEntries(names.map((name) => [name, drawn.getAttribute(name)]))],
        names,
      );
    expect(seen).toEqual([element, attributes]);
  }
});

test('only what can be seen has an element', async () => {
  const on = (parent: string, fields: Partial<Annotation> = {}) => ({ parent, baseWidth: 100, ...fields });
  // Far drawings start at x 0, 4000 and 8000, and only the first is near the view. In the folded
  // group one drawing goes because its item is in the group, another because it is in the group
  // itself.
  const cases: [why: string, board: Partial<Scene>, seen: string][] = [
    ['in the order of the board', { annotations: [drawing('b'), drawing('a')] }, 'b a'],
    [
      'far away',
      { annotations: Array.from({ length: 3 }, (_, at) => drawing(`d${at}`, { points: [{ x: at * 4000, y: 0 }] })) },
      'd0',
    ],
    [
      'on the page that a PDF shows',
      {
        items: [item('p', { type: 'pdf', page: 2 })],
        annotations: [1, 2].map((page) => drawing(`d${page}`, on('p', { page }))),
      },
      'd2',
    ],
    [
      'on an item that is folded away',
      {
        items: [item('a', { groupId: 'g' }), item('b')],
        groups: [group('g', { collapsed: true })],
        annotations: [drawing('onA', on('a')), drawing('onB', on('b')), drawing('inG', { groupId: 'g' })],
      },
      'onB',
    ],
  ];
  // The scenes follow each other on one page, so a case also fails if elements of the scene before
  // are left over.
  for (const [why, scene, seen] of cases) {
    await board.show(scene);
    expect(await shown(), why).toBe(seen);
  }
  expect(board.faults).toEqual([]);
});

test('drawings come as the board moves to them', async () => {
  await board.show({ annotations: [drawing('near'), drawing('far', { points: [{ x: 6000, y: 100 }] })] });
  // At zoom 1 the far drawing comes to 6000 - 5500 = 500 on the screen. The near one may keep its
  // element while there are few, which is why the test asks only whether the far one is there.
  await board.page.evaluate(() => boardCamera.moveCamera({ x: -5500, y: 0, z: 1 }));
  expect(await shown()).toContain('far');
});

test('while one drawing is changed, nothing is written to the others', async () => {
  await board.show({ annotations: ['a', 'b', 'c'].map((id) => drawing(id)) });
  const written = await board.page.evaluate(async () => {
    // A write to something without a drawing's id is noted by its node name, so elements put in
    // again or reordered in their layer would show up too.
    const seen = new Set<string>();
    const observer = new MutationObserver((records) => {
      for (const { target } of records) seen.add((target as SVGElement).dataset['annotation'] ?? target.nodeName);
    });
    observer.observe(document.getElementById('annotations')!, { subtree: true, childList: true, attributes: true });
    // This does what a gesture does before it is committed: it changes the record in place and
    // tells `touched`, so only the redraw of waiting drawings should run.
    const drawing = boardScene.scene.annotations[1]!;
    drawing.points = drawing.points.map(({ x, y }) => ({ x: x + 10, y }));
    boardTouched.touched.tell({ drawings: [drawing] });
    // The first frame lets the redraw happen, and the second makes sure that it is over and the
    // observer has been told.
    await new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)));
    return [...seen];
  });
  expect(written).toEqual(['b']);
});
