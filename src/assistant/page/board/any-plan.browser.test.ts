/*
 * Generates random boards and random plans for them, and holds the assistant's native operations
 * to one promise: a plan is either refused with the board as it was, or carried out so that undo
 * restores it. Generators at the top make wishes that name objects by number; `carryOut` turns
 * those numbers into ids of the board then shown and sends the plan through `host` inside the
 * page. The page returns the board's state before, after and after undo, and the expectations
 * compare them out here. One opened page serves all runs, so the native side has to be installed
 * before the first wish.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import { openBoard } from '../../../../tests/board.ts';
import { idsAt } from '../../../../tests/hostile.ts';
import { randomScene } from '../../../../tests/random-scene.ts';
import { type Collection, collections } from '../../../model/scene.ts';
import type { Executed, NativeAnswer, NativeRequest } from '../../native.ts';
import type { Action } from '../../plan/plan.ts';
import { validatePlan } from '../../plan/validation.ts';

/**
 * Types alone: nothing in the test's own process defines these three, so they can be used just
 * inside callbacks of `page.evaluate`.
 */
declare const host: typeof import('./host.ts');
declare const boardEdits: typeof import('../../../canvas/page/board/edits.ts');
declare const boardScene: typeof import('../../../canvas/page/board/scene.ts');

const view = await openBoard({ host: '../src/assistant/page/board/host.ts' });
await view.page.evaluate(() => host.installAssistantNative());

/**
 * Multiples of 50 from -500 to 500: a step of -3 gives -150.
 */
const place = fc.integer({ min: -10, max: 10 }).map((steps) => steps * 50);
const color = fc.constantFrom('#ffee88', '#1D3557');
const text = fc.constantFrom('', 'Brass lamp', 'Two\nlines');
const points = fc.array(fc.record({ x: place, y: place }), { minLength: 2, maxLength: 4 });
const values = { x: place, y: place, w: fc.constantFrom(40, 300), name: text, text, color, noteColor: color };
const more = { visible: fc.boolean(), collapsed: fc.boolean(), bold: fc.boolean(), page: fc.constantFrom(1, 3) };
/**
 * One field at a time, with a value that suits it, such as `{ x: -150 }` or `{ bold: true }`.
 */
const patch = fc
  .constantFrom(...Object.entries<fc.Arbitrary<unknown>>({ ...values, ...more }))
  .chain(([field, value]) => value.map((value) => ({ [field]: value })));
/** Which of the objects that are there are meant. */
const which = fc.array(fc.nat(6), { minLength: 1, maxLength: 3 });
const collection = fc.constantFrom(...collections);
const edit = (...kinds: string[]) =>
  fc.record({ kind: fc.constantFrom(...kinds), collection, which, patch, direction: fc.constantFrom('up', 'back') });
const layout = fc.record({
  kind: fc.constantFrom('arrange-grid', 'arrange-media', 'align', 'distribute'),
  ...{ which, alignment: fc.constant('left'), axis: fc.constant('x') },
});
const creation = fc.oneof(
  fc.record({ kind: fc.constant('note'), text, color }),
  fc.record({ kind: fc.constant('checklist'), items: fc.array(text, { minLength: 1, maxLength: 3 }) }),
  fc.record({ kind: fc.constant('drawing'), shape: fc.constantFrom('ellipse', 'arrow', 'text'), points, text }),
  fc.record({ kind: fc.constantFrom('group'), which, x: place }),
);
/**
 * The four branches weigh the same, so about a quarter of the wishes are updates.
 */
const wish = fc.oneof(edit('update'), edit('delete', 'duplicate', 'ungroup', 'stack'), layout, creation);
type Wish = { kind: string; collection?: Collection; which?: number[]; patch?: object };

test('whatever is asked of the board is done and can be taken back, or is refused and has changed nothing', async () => {
  let done = 0;
  const carryOut = async (wish: Wish): Promise<void> => {
    const { which = [], ...action } = wish;
    // Layouts and creations name no collection and take their ids from the items.
    const ids = idsAt((await view.scene())[wish.collection ?? 'items'], which);
    // The same ids go under three names, as kinds of action differ in the field they read.
    const plan = { summary: '', actions: [{ ...action, ids, itemIds: ids, memberIds: ids } as Action] };
    try {
      validatePlan(plan);
    } catch {
      return;
    }
    const { states, answer, back } = await view.page.evaluate(async (plan) => {
      const boardKey = boardScene.scene.colorLibraryId;
      const ask = (operation: string, args: object) =>
        host.answerAssistant({ runId: String(Math.random()), boardKey, operation, args } as NativeRequest);
      const state = () => JSON.stringify(boardEdits.standing());
      const before = state();
      const answer = (await ask('execute', { callId: 'once', plan })) as NativeAnswer<Executed>;
      const after = state();
      // False for a refusal and empty where nothing was recorded to undo; either way undo is not
      // asked for.
      const guard = answer.ok && answer.value.undoGuard;
      const back = guard ? await ask('undo', { guard }) : undefined;
      return { states: [before, after, state()], answer, back };
    }, plan);
    const [before, after, last] = states;
    const said = `${JSON.stringify(plan.actions)}: ${JSON.stringify(answer).slice(0, 200)}`;
    if (!answer.ok) expect(after, said).toBe(before);
    if (back) expect([back.ok, last], said).toEqual([true, before]);
    // Without a guard, an accepted update has to admit that it did nothing. A patch of `page` is
    // exempt from this.
    if (answer.ok && !back && wish.kind === 'update' && !('page' in wish.patch!))
      expect(answer.value.result, said).toMatch(/^This has changed nothing/);
    expect(view.faults, said).toEqual([]);
    if (answer.ok) done++;
  };
  await fc.assert(
    fc.asyncProperty(randomScene, fc.array(wish, { minLength: 4, maxLength: 8 }), async (scene, wishes) => {
      await view.show(scene);
      for (const wish of wishes) await carryOut(wish);
    }),
    { numRuns: 25 },
  );
  // 25 runs of 4 to 8 wishes make 100 to 200; without this floor the test would also pass if every
  // plan were refused.
  expect(done).toBeGreaterThan(20);
});
