// Whatever is done with whatever board: it can still be saved, nothing fails or stays behind, it looks as if it had just
// been opened, and undo leads back to the beginning. A failure is reported with the shortest way to it.
// `SEED=7 RUNS=50` tries others.

import fc from 'fast-check';
import { expect, test } from 'vitest';
import { openBoard } from '../../../tests/board.ts';
import { besideFresh, standingModules } from '../../../tests/fresh-board.ts';
import { prepare } from '../../../tests/page.ts';
import { randomScene } from '../../../tests/random-scene.ts';
import type { Scene } from '../../model/scene.ts';

declare const boardEdits: typeof import('./board/edits.ts');
declare const boardHistory: typeof import('./board/history.ts');
declare const boardScene: typeof import('./board/scene.ts');
declare const steps: typeof import('./board/steps.ts');
declare const selection: typeof import('./board/selection.ts');
declare const gesture: typeof import('./gestures/gesture.ts');

const board = await openBoard({
  ...standingModules,
  steps: '../src/canvas/page/board/steps.ts',
  gesture: '../src/canvas/page/gestures/gesture.ts',
});
const expectAsFresh = await besideFresh(board);
const { mouse, keyboard } = board.page;
await prepare(board.page, () => {
  const core = Reflect.get(globalThis, 'board') as object;
  const noWidgets = async () => ({ ok: true, value: [] });
  const get = (_: object, name: string) => (name === 'widgets' ? noWidgets : Reflect.get(core, name));
  Object.assign(globalThis, { board: new Proxy(core, { get }) });
});

/** Things on the board, or entries and controls, counted from a random one. */
const thing = fc.record({
  of: fc.constantFrom(
    '.reference',
    '.reference, [data-annotation], .group > header',
    '[class*=handle]',
    ':is([role=menu], #inspector, dialog, .group, #toolbox) button',
    '#layers-panel button',
  ),
  at: fc.nat(50),
});
const far = fc.integer({ min: -300, max: 300 });
const button = fc.constantFrom('left', 'left', 'left', 'left', 'right');
const key = fc.constantFrom(
  ...'Escape Escape Enter Delete Tab Space [ ] v v v v v v b r t e n l'.split(' '),
  ...'g g Shift+g d d d a a z z Shift+z y 0'.split(' ').map((each) => `Control+${each}`),
);
const act = fc.oneof(
  fc.record({ on: thing, button, clickCount: fc.constantFrom(1, 1, 2) }),
  fc.record({ on: thing, x: far, y: far, button, meanwhile: fc.option(key, { freq: 8 }) }),
  fc.record({ press: key }),
  fc.record({ on: thing, turn: fc.constantFrom(-900, -300, 300, 900) }),
  fc.record({ write: fc.nat(9), text: fc.constantFrom('glaze', 'https://a.b/c ', '- two') }),
);
type Act = typeof act extends fc.Arbitrary<infer T> ? T : never;

async function perform(done: Act): Promise<void> {
  if ('press' in done) return keyboard.press(done.press);
  const aim = 'write' in done ? { of: '.note, [data-text]', at: done.write } : done.on;
  const { x, y } = await board.page.evaluate(middle, aim);
  if ('clickCount' in done) return mouse.click(x, y, done);
  if ('write' in done) {
    await mouse.dblclick(x, y);
    if (await board.page.$('.writing')) await keyboard.type(done.text);
    return;
  }
  await mouse.move(x, y);
  if ('turn' in done) return mouse.wheel(0, done.turn);
  await mouse.down(done);
  await mouse.move(x + done.x, y + done.y, { steps: 3 });
  if (done.meanwhile) await keyboard.press(done.meanwhile);
  await mouse.up(done);
}

function middle({ of, at }: { of: string; at: number }) {
  const boxes = [...document.querySelectorAll(of)].filter((each) => each.checkVisibility());
  const box = boxes[at % boxes.length]?.getBoundingClientRect() ?? { x: 20 * at, y: 15 * at, width: 0, height: 0 };
  return { x: box.x + box.width / 2, y: box.y + box.height / 2 };
}

/** What is selected but not there, and what is still being dragged. */
function leftovers() {
  const ids = new Set(boardScene.scene.items.map(({ id }) => id));
  return { gone: [...selection.selected].filter((id) => !ids.has(id)), isHeld: !!gesture.interaction };
}

/** Without the empty list of comments that a picture has from its first review on, which is no edit. */
const records = (): string =>
  JSON.stringify(boardEdits.now(), (key, value) => (key === 'reviewComments' && !value.length ? undefined : value));

/** Something that the user was told, or what the browser says of every text that is dragged within its editor. */
const isNoFault = (fault: string): boolean => /^Error: [^\n]+\.(\n|$)|^Applying inline style violates/.test(fault);

async function use(scene: Scene, acts: Act[]): Promise<void> {
  await board.show({ ...scene, camera: { x: 600, y: 400, z: 0.6 } });
  const before = await board.page.evaluate(records);
  for (const done of acts) {
    await perform(done);
    expect(await board.page.evaluate(leftovers)).toEqual({ gone: [], isHeld: false });
  }
  for (const _ of 'four') await keyboard.press('Escape');
  await expectAsFresh();
  await board.page.evaluate(() => {
    (document.activeElement as HTMLElement | null)?.blur();
    while (steps.past.length) boardHistory.undo();
  });
  expect(JSON.parse(await board.page.evaluate(records))).toEqual(JSON.parse(before));
  await expectAsFresh();
  expect(board.faults.splice(0).filter((fault) => !isNoFault(fault))).toEqual([]);
}

test('any use of any board can be saved and undone', async () => {
  const acts = fc.array(act, { maxLength: 80, size: 'max' });
  const { SEED = 1, RUNS = 5 } = process.env;
  // Beyond that time it no longer shortens the way to a failure.
  const chosen = { seed: Number(SEED), numRuns: Number(RUNS), interruptAfterTimeLimit: 90_000 };
  await fc.assert(fc.asyncProperty(randomScene, acts, use), chosen);
}, 120_000);
