/*
 * Drives the assistant's side of the board in a real page and checks what it changes, refuses,
 * reports and takes back. A look opens a run, a plan is carried out in that run, and the answer
 * brings a sentence, the changes and, where they can be undone, a guard that is handed in again to
 * take them back. The tests share one page, so each starts from a freshly shown scene, and
 * whatever else a test alters there it has to put back itself. The counter behind run and call ids
 * runs on through the whole file, because the host remembers both.
 */
import { beforeEach, expect, test } from 'vitest';
import { openBoard } from '../../../../tests/board.ts';
import type { Executed, Known, NativeAnswer } from '../../native.ts';
import type { Action } from '../../plan/plan.ts';

/**
 * These names exist only inside the page. Functions given to page.evaluate are sent there as text,
 * so they may use these globals, but nothing from this file's scope: run ids, actions and the like
 * have to travel as the argument.
 */
declare const knowledge: typeof import('./knowledge.ts');
declare const host: typeof import('./host.ts');
declare const access: typeof import('../../../canvas/page/board/access.ts');
declare const selection: typeof import('../../../canvas/page/board/selection.ts');
/**
 * The call of openBoard below doesn't name this module or the next two, so the page has to have
 * them under these names without being asked.
 */
declare const boardEdits: typeof import('../../../canvas/page/board/edits.ts');
declare const boardScene: typeof import('../../../canvas/page/board/scene.ts');
declare const boardHistory: typeof import('../../../canvas/page/board/history.ts');

/**
 * The keys become the names under which the page's functions reach the modules, so they have to
 * match the declarations above.
 */
const view = await openBoard({
  host: '../src/assistant/page/board/host.ts',
  knowledge: '../src/assistant/page/board/knowledge.ts',
  access: '../src/canvas/page/board/access.ts',
  selection: '../src/canvas/page/board/selection.ts',
});
const { page } = view;

/**
 * One counter serves runs and calls, so no generated id comes twice. A repeated call id within a
 * run would get the stored answer instead of carrying out the new plan.
 */
let last = 0;
/** The model of a conversation is told of the board. Answers the number of the look. */
const tell = async (toldTo = 'talk', runId = 'telling') => {
  // With toldTo the host remembers what was seen for that conversation and answers a look number.
  // The separate run id keeps this from renewing the board identity of the run under test.
  const answer = await page.evaluate(
    ({ runId, toldTo }) => host.answerAssistant({ runId, boardKey: null, operation: 'inspect', args: { toldTo } }),
    { runId, toldTo },
  );
  return (answer as { value: { look: number } }).value.look;
};
/** A run that has just looked at the board. */
const look = async () => {
  const runId = `run${++last}`;
  // Without toldTo, the run gets the present board as its identity, while no conversation counts
  // as told of it. Tests of stale knowledge depend on that difference.
  await page.evaluate(
    (runId) => host.answerAssistant({ runId, boardKey: null, operation: 'inspect', args: {} }),
    runId,
  );
  return runId;
};
/**
 * The board's own key has to go along: null is refused for edits, and another key is taken for a
 * switched board. Passing undefined as the call id still brings a fresh one, which lets a caller
 * give only what is known.
 */
const carryOut = (runId: string, actions: object[], callId = `call${++last}`, known?: Known) =>
  page.evaluate(
    ({ runId, callId, actions, known }) =>
      host.answerAssistant({
        ...{ runId, boardKey: boardScene.scene.colorLibraryId, operation: 'execute' },
        args: { callId, plan: { summary: '', actions: actions as Action[] }, known },
      }),
    { runId, callId, actions, known },
  ) as Promise<NativeAnswer<Executed>>;
/**
 * The guard alone decides what is taken back, so the run id here needn't be the one that made the
 * change.
 */
const takeBack = (guard: string) =>
  page.evaluate(
    (guard) =>
      host.answerAssistant({
        ...{ runId: 'undo', boardKey: boardScene.scene.colorLibraryId, operation: 'undo' },
        args: { guard },
      }),
    guard,
  );
/**
 * Gives the sentence of either outcome, so a test can compare a success and a refusal in the same
 * way. It doesn't tell which of the two it was.
 */
const result = (answer: NativeAnswer<Executed>) => (answer.ok ? answer.value.result : answer.error);

// Once for the page, before the first change: this registers the listeners that end a guard as
// soon as the board changes or is left.
await page.evaluate(() => host.installAssistantNative());
// Three objects, 200 apart, of which the exclamation mark locks c. Tests that count items start
// from these three, so one new note makes four.
beforeEach(() => view.show('a300,300 b500,300 !c700,300'));

const note = { kind: 'note', text: 'Brass' };

test('a note that is to be yellow is yellow', async () => {
  await carryOut(await look(), [{ ...note, color: '#ffee88' }]);
  // What is new goes to the end of the items, which is why the last one is the note.
  expect((await view.scene()).items.at(-1)).toMatchObject({ text: 'Brass', noteColor: '#ffee88' });
});

test.each([
  [[{ kind: 'note', text: 'Brass', x: 100, y: 500 }], 'Created or moved 1 objects.'],
  [[{ kind: 'align', itemIds: ['a', 'b'], alignment: 'left' }], 'Arranged 2 objects using align.'],
  [[{ kind: 'update', collection: 'items', ids: ['a', 'b'], patch: { y: 20 } }], 'Updated 2 objects.'],
  [[{ kind: 'duplicate', collection: 'items', ids: ['a'] }], 'Duplicated selected objects.'],
  [[{ kind: 'delete', collection: 'items', ids: ['a'] }], 'Deleted 1 board item. You can undo this.'],
  [[{ kind: 'group', name: 'Two', memberIds: ['a', 'b'] }], 'Created or moved 1 objects.'],
])('%j is one step, which can be taken back by itself', async (actions, said) => {
  const before = await view.text();
  const answer = await carryOut(await look(), actions);
  expect(result(answer)).toBe(said);
  expect(await view.text()).not.toBe(before);
  // Only the guard of this very answer is handed in. A plan that took two steps would leave the
  // board short of its first state in the comparison below.
  expect(await takeBack((answer as { value: Executed }).value.undoGuard!)).toMatchObject({ ok: true });
  expect(await view.text()).toBe(before);
});

test.each([
  ['a mixed plan', [note, { kind: 'select', collection: 'items', ids: ['a'] }], 'Apply object editing separately'],
  ['a locked target', [{ kind: 'delete', collection: 'items', ids: ['c'] }], 'locked'],
  ['a missing one', [{ kind: 'move', id: 'x', x: 1 }], 'A reference is missing or locked.'],
  [
    'a text that nobody can see',
    [{ kind: 'drawing', shape: 'text', text: ' ', points: [0, 9].map((x) => ({ x, y: x })) }],
    'without words',
  ],
  ['media that nobody has', [{ kind: 'reference', assetId: 'x' }], 'The requested media is unavailable.'],
])('refuses %s, and changes nothing', async (_, actions, sentence) => {
  // The text of the scene is compared as a whole, so a plan that was carried out in part before
  // its refusal would show as well.
  const before = await view.text();
  expect(result(await carryOut(await look(), actions))).toContain(sentence);
  expect(await view.text()).toBe(before);
});

test('the same call makes one note, also when it comes again at once', async () => {
  const run = await look();
  const answers = await page.evaluate((runId) => {
    const boardKey = boardScene.scene.colorLibraryId;
    const args = { callId: 'once', plan: { summary: '', actions: [{ kind: 'note', text: 'Brass' }] } };
    // Both requests have to start within one evaluate. The run is already known, so the first gets
    // as far as storing its provisional answer before it waits, and the second finds that.
    const ask = () => host.answerAssistant({ runId, boardKey, operation: 'execute', args });
    return Promise.all([ask(), ask()]);
  }, run);
  // The second is told that the action is running or uncertain, not that it succeeded. It mustn't
  // wait for the first, nor carry the plan out again.
  expect(answers.map(({ ok }) => ok)).toEqual([true, false]);
  // Once the first has finished, its real answer has replaced the provisional one, and the same
  // call id gets it word for word.
  expect(await carryOut(run, [note], 'once')).toEqual(answers[0]);
  expect((await view.scene()).items).toHaveLength(4);
});

test('a plan that was made before somebody worked on creates nothing, but moves what still lies as it was', async () => {
  const run = await look();
  await view.drag('b', 50, 0);
  // A new note has no target of its own whose state could be compared, so the older look is enough
  // to refuse it. The refusal comes before the run's identity is renewed, so the next line still
  // works with the old look.
  expect(await carryOut(run, [note])).toMatchObject({ ok: false, status: 409, code: 'STALE_TARGET' });
  expect(result(await carryOut(run, [{ kind: 'move', id: 'a', x: 20, y: 30 }]))).toBe('Created or moved 1 objects.');
  // This succeeds although b was dragged: carrying out the move of a renewed the run's identity,
  // with b where the user had put it. The order of these two moves therefore matters.
  expect(result(await carryOut(run, [{ kind: 'move', id: 'b', x: 20, y: 30 }]))).toBe('Created or moved 1 objects.');
});

test('the changes of one request are taken back together, as far as nobody has worked in between', async () => {
  const guardOf = async (run: string, actions: object[]) =>
    ((await carryOut(run, actions)) as { value: Executed }).value.undoGuard!;
  const run = await look();
  await carryOut(run, [{ kind: 'move', id: 'a', x: 20, y: 30 }]);
  // The drag ends the guard of the first move. The next change of the same run starts a new one
  // instead of joining it.
  await view.drag('b', 50, 0);
  const before = await view.text();
  await carryOut(run, [{ kind: 'move', id: 'a', x: 40, y: 30 }]);
  // The align joins the guard of the move right before it, as the last step was still that move.
  // Handing in this one guard undoes both, newest first, and stops at the user's drag; the first
  // move to 20,30 stays.
  await takeBack(await guardOf(run, [{ kind: 'align', itemIds: ['a', 'b'], alignment: 'left' }]));
  expect(await view.text()).toBe(before);
});

test('once anybody has worked on, the last change is left to the normal undo', async () => {
  const answer = await carryOut(await look(), [note]);
  await view.drag('a', 50, 0);
  // The guard's id is still the right one, but the drag has ended it on the host's side. Undoing
  // now would hit the user's drag instead of the note.
  const refusal = await takeBack((answer as { value: Executed }).value.undoGuard!);
  expect(refusal).toMatchObject({ ok: false, error: expect.stringContaining('normal Undo') });
  expect((await view.scene()).items).toHaveLength(4);
});

test('what is made without a place lies free where the user sees it, and the receipt says where', async () => {
  await view.show('a640,360');
  const answer = await carryOut(await look(), [note, { kind: 'checklist', items: ['One', 'Two'] }]);
  const { items } = await view.scene();
  const { created } = (answer as { value: Executed }).value.changes.items;
  // The receipt has to agree with the scene field by field and in the same order. The first item
  // is left out, as it was there before.
  expect(created).toEqual(items.slice(1).map(({ id, name, x, y, w, h }) => ({ id, name, x, y, w, h })));
  for (const { x, y, w, h, id } of items.slice(1)) {
    // Two boxes are apart if one lies wholly beyond the other on at least one side. Touching edges
    // pass, as the comparisons include equality.
    for (const other of items)
      if (other.id !== id)
        expect(other.x >= x + w || other.x + other.w <= x || other.y >= y + h || other.y + other.h <= y).toBe(true);
    const [from, to] = [await view.at(x, y), await view.at(x + w, y + h)];
    const { width, height } = page.viewportSize()!;
    // The smallest of the four distances to the window's edges: if even that isn't negative, the
    // whole box is visible.
    expect(Math.min(from.x, from.y, width - to.x, height - to.y)).toBeGreaterThanOrEqual(0);
  }
});

test('the view goes to what is made elsewhere, and a notice leads there if the user is at work', async () => {
  // One run serves both notes on purpose. Its start is kept from the first look, so the key
  // pressed later falls within the request; a new look under another id would start after it.
  const run = await look();
  const isSeen = async (x: number) => {
    // Only the horizontal place is checked, since both notes are made at the same height.
    const place = await view.at(x, 300);
    return place.x > 0 && place.x < page.viewportSize()!.width;
  };
  await carryOut(run, [{ ...note, x: 5000, y: 300 }]);
  expect(await isSeen(5000)).toBe(true);
  // Any sign of work by the user is enough here. From now on the view must stay at 5000, and only
  // the notice may lead to -5000.
  await page.keyboard.press('v');
  await carryOut(run, [{ ...note, x: -5000, y: 300 }]);
  expect(await isSeen(5000)).toBe(true);
  await page.click('#toast >> text=Show');
  expect(await isSeen(-5000)).toBe(true);
});

test('what was made behind the board or the table is one press away', async () => {
  const tables = [{ key: 'shots', name: 'Shots', columns: [], rows: [{ key: 'stair', values: { Name: 'Stair' } }] }];
  await carryOut(await look(), [{ kind: 'table-batch', batch: { tables } }]);
  await page.click('#toast >> text=Show');
  await page.waitForSelector('.project-table-panel td:visible >> text=Stair');
  // And so is the board that lies behind the table now.
  await carryOut(await look(), [note]);
  await page.click('#toast >> text=Show');
  // The panel may take a moment to go, so this asks repeatedly instead of once.
  await expect.poll(() => page.locator('.project-table-panel').isHidden()).toBe(true);
});

test('a text has a box as high as itself, also after a change, and a picture keeps its shape', async () => {
  const run = await look();
  // The two points span a box of only 10 by 10, so a height above 300 can come only from measuring
  // the 320 characters of text.
  const points = [0, 10].map((at) => ({ x: at, y: at }));
  await carryOut(run, [{ kind: 'drawing', shape: 'text', text: 'The brass lamp. '.repeat(20), points }]);
  const textNow = async () => (await view.scene()).annotations[0]!;
  const { id, textHeight } = await textNow();
  expect(textHeight).toBeGreaterThan(300);
  // The patch names nothing but the text. The height has to be measured again with it, or the old
  // box would stay around a single word.
  await carryOut(run, [{ kind: 'update', collection: 'annotations', ids: [id], patch: { text: 'Lamp' } }]);
  expect((await textNow()).textHeight).toBeLessThan(50);

  await page.evaluate(() => {
    const asset = { id: 'wide', name: 'Wide.png', type: 'image', url: '', size: { w: 800, h: 200 } } as const;
    boardScene.assets.set('wide', asset);
  });
  await carryOut(run, [{ kind: 'reference', assetId: 'wide' }]);
  // A picture of 800 by 200 is four times as wide as high, and 320 by 80 keeps that.
  expect((await view.scene()).items.at(-1)).toMatchObject({ assetId: 'wide', w: 320, h: 80 });
});

test('what the user has selected stays so while it deletes something else', async () => {
  await page.evaluate(() => {
    selection.setSelection(['a', 'b']);
  });
  await carryOut(await look(), [{ kind: 'delete', collection: 'items', ids: ['b'] }]);
  // The deleted b has to leave the selection, and a has to stay in it: neither clearing it nor
  // keeping it whole would do.
  expect(await page.evaluate(() => [...selection.selected])).toEqual(['a']);
});

test('waits until the user has let go of what he drags', async () => {
  const run = await look();
  // The point lies 10 inside a, whose corner is at 300,300, so the mouse takes hold of the object
  // and not of the empty board.
  const from = await view.at(310, 310);
  await page.mouse.move(from.x, from.y);
  await page.mouse.down();
  await page.mouse.move(from.x + 60, from.y + 60, { steps: 3 });
  // Not awaited here: the move can't end before the button is released below, and waiting for it
  // now would hold up the test itself.
  const answer = carryOut(run, [{ kind: 'move', id: 'b', x: 20, y: 30 }]);
  await page.waitForTimeout(300);
  // The hands are looked at every 100 milliseconds, so by now several looks have passed and b
  // still hasn't moved.
  expect((await view.scene()).items.find(({ id }) => id === 'b')!.x).toBe(500);
  await page.mouse.up();
  expect(result(await answer)).toBe('Created or moved 1 objects.');
  // The drag has kept its own result, 300 + 60 = 360, beside the assistant's move of b.
  expect((await view.scene()).items.find(({ id }) => id === 'a')!.x).toBe(360);
});

test('whoever writes to the assistant writes on while it looks at the board, however often at once', async () => {
  const panel = page.locator('#ai-panel');
  await page.evaluate(() => {
    const panel = Object.assign(document.createElement('aside'), { id: 'ai-panel' });
    panel.append(document.createElement('textarea'));
    document.body.append(panel);
    // The real bridge is kept, because the replacement hands on everything but the one method to
    // it.
    const core = board;
    const seen: string[] = [];
    // Notes how visible the panel is at the moment of the capture. Since push answers the new
    // length, the two captures get the values 1 and 2, which tells them apart below.
    const ai = async () => ({ ok: true, value: seen.push(getComputedStyle(panel).opacity) });
    // The proxy stands over an empty object, as one over an object with frozen properties may not
    // answer anything else for them.
    const answers = { get: (_: object, name: string) => (name === 'ai' ? ai : core[name as keyof typeof core]) };
    Object.assign(globalThis, { board: new Proxy({}, answers), seen });
  });
  await panel.locator('textarea').focus();
  const looks = page.evaluate(() => {
    const look = { boardKey: null, operation: 'capture', args: {} } as const;
    // Both captures overlap, so the panel may come back only after the last has ended. That is
    // what the host's count of lookers is for.
    return Promise.all(['a', 'b'].map((runId) => host.answerAssistant({ runId, ...look } as never)));
  });
  // Typed while the captures are under way. An element that is merely transparent keeps the focus,
  // whereas one taken out of the layout would lose it and the letters with it.
  await page.keyboard.type('brass');
  expect(await looks).toEqual([1, 2].map((value) => ({ ok: true, value })));
  expect(await page.evaluate(() => (globalThis as unknown as { seen: string[] }).seen)).toEqual(['0', '0']);
  expect(await panel.locator('textarea').inputValue()).toBe('brass');
  // Afterwards the host removes its inline value instead of writing 1, so the style that held
  // before applies again.
  expect(await panel.evaluate((it) => getComputedStyle(it).opacity)).toBe('1');
  await panel.evaluate((it) => it.remove());
});

test('who may only look can have things selected, and nothing else', async () => {
  await page.evaluate(() => access.setAccess('viewer'));
  const run = await look();
  expect(result(await carryOut(run, [{ kind: 'select', collection: 'items', ids: ['a', 'b'] }]))).toBe(
    'Selected 2 objects.',
  );
  expect(await page.evaluate(() => [...selection.selected])).toEqual(['a', 'b']);
  // Making and deleting are both tried, in the same run in which selecting has just worked, so the
  // refusal is due to the kind of action and not to the run.
  for (const action of [note, { kind: 'delete', collection: 'items', ids: ['a'] }])
    expect(result(await carryOut(run, [action]))).toBe('This board is view only.');
  // Access belongs to the shared page and isn't reset by showing a scene. Without this line the
  // later tests could change nothing.
  await page.evaluate(() => access.setAccess(undefined));
});

test('turns to a page and plays a film as asked, and says so where nothing has changed', async () => {
  const box = { y: 300, w: 100, h: 100, locked: false };
  await view.show({
    items: [
      { id: 'plan', type: 'pdf', name: 'Plan.pdf', x: 300, ...box },
      { id: 'film', type: 'video', name: 'Film.mp4', x: 500, ...box },
    ],
  });
  const run = await look();
  const update = async (id: string, patch: object) =>
    result(await carryOut(run, [{ kind: 'update', collection: 'items', ids: [id], patch }]));
  // There is no half page: 2.5 is accepted and becomes 3, as the scene shows below.
  expect(await update('plan', { page: 2.5 })).toBe('Updated 1 objects.');
  expect(await update('film', { playback: { muted: false, time: 4 } })).toBe('Updated 1 objects.');
  expect((await view.scene()).items).toMatchObject([{ page: 3 }, { playback: { muted: false, time: 4 } }]);
  // The scene alone wouldn't prove it: the element that plays has to have followed as well.
  expect(await page.locator('video').evaluate((film: HTMLVideoElement) => [film.muted, film.currentTime])).toEqual([
    false,
    4,
  ]);
  // The name is the one it already has. The answer says that nothing came of it, so the model
  // doesn't report a change.
  expect(await update('plan', { name: 'Plan.pdf' })).toMatch(/^This has changed nothing/);
  const stack = { kind: 'stack', collection: 'items', ids: ['plan'], direction: 'front' };
  expect(result(await carryOut(run, [stack]))).toMatch(/^This has changed nothing/);
});

test('tells what has changed, groups around it included', async () => {
  await carryOut(await look(), [{ kind: 'group', name: 'Two', memberIds: ['a', 'b'] }]);
  const [group] = (await view.scene()).groups;
  // Only a is moved, but the frame of the group reaches from a to b and so grows. The host
  // compares the frames from before and after, and counts the group as updated even if its own
  // record is the same.
  const answer = await carryOut(await look(), [{ kind: 'move', id: 'a', x: 0, y: 0 }]);
  expect((answer as { value: Executed }).value.changes).toMatchObject({
    items: { created: [], removed: [], updated: ['a'] },
    groups: { updated: [group!.id] },
  });
});

test('a record that stays where it was leaves nothing to take back, which would be the user’s last change', async () => {
  const rows = [{ id: 'r1', values: { name: 'Stair' }, sectionId: 's1' }];
  const columns = [{ id: 'name', name: 'Name', type: 'text' }];
  const table = { id: 'shots', name: 'Shots', columns, sections: [{ id: 's1', name: 'One' }], savedViews: [], rows };
  const localTables = {
    version: 1,
    id: 'local-1',
    revision: 0,
    tables: [{ table, revision: 0 }],
    receipts: [],
    trash: {},
  };
  await view.show({ colorLibraryId: crypto.randomUUID(), localTables });
  const move = { kind: 'table-move-rows', tableId: 'shots', ids: ['r1'], sectionId: 's1' };
  // The conversation has to be told of the table first, as its rows are judged by what that look
  // has seen.
  const known = { conversation: 'moves', looks: {}, first: await tell('moves') };
  const answer = await carryOut(await look(), [move], undefined, known);
  expect(answer).toMatchObject({ ok: true });
  // For a table plan the host compares the tables before and after, not the steps of the board.
  // The row is already in s1, so both are the same and no guard is given out.
  expect((answer as { value: Executed }).value.undoGuard).toBeUndefined();
});

test('takes back its own last step, and the user’s only if he means that', async () => {
  const undo = { kind: 'command', command: 'undo' };
  const run = await look();
  await carryOut(run, [{ kind: 'move', id: 'a', x: 20, y: 30 }]);
  // The same run made the last step, so it may undo it without being asked to confirm.
  expect(await carryOut(run, [undo])).toMatchObject({ value: { undoGuard: '' } });
  const before = await view.text();
  expect(before).toBe('a300,300 b500,300 !c700,300');
  await view.drag('b', 50, 0);
  const moved = await view.text();
  // The last step is now the user's drag. The first request to undo it is refused and leaves it
  // alone.
  expect(result(await carryOut(await look(), [undo]))).toMatch(/not yours/);
  expect(await view.text()).toBe(moved);
  // The same request again, though from another run, counts as meant. The refusal before it is
  // what makes this one go through.
  await carryOut(await look(), [undo]);
  expect(await view.text()).toBe(before);
});

test('knows after a hundred changes of its own tables what it has read before', async () => {
  const seen = await page.evaluate(() => {
    const tableOf = (Name: string) => ({
      ...{ id: 'shots', name: 'Shots', columns: [{ id: 'name', name: 'Name', type: 'text' }] },
      rows: [{ id: 'r1', values: { name: Name } }],
    });
    const board = boardEdits.standing();
    // The knowledge is used directly here, without the host, as a hundred plans through it would
    // only take longer to show the same.
    const first = knowledge.remember('long', { board, table: tableOf('0') as never });
    // The row is tied to the very first look, where its name is 0. Only what is learned afterwards
    // can bring it up to date.
    const known = knowledge.tablesKnownTo({ conversation: 'long', looks: { r1: first }, first });
    for (let at = 0; at < 100; at++) {
      const [before, after] = [tableOf(`${at}`), tableOf(`${at + 1}`)];
      known.learn(before as never, after as never);
      // A copy, so equal content has to be enough: the remembered table is never the same object
      // as the learned one.
      knowledge.remember('long', { board, table: structuredClone(after) as never });
    }
    return known.seen('r1')?.rows[0]?.values['name'];
  });
  // Each round goes from one number to the next, the last from 99 to 100. An answer of 0 would
  // mean that its own changes had been forgotten on the way.
  expect(seen).toBe('100');
});

test('spoils nothing that others have changed since its model saw it, and warns of nothing else', async () => {
  const first = await tell();
  /** As the tools do: they look again right before, and tell the model nothing of it. */
  const change = async (action: object, looks: Record<string, number> = {}, asked = first) => {
    const known = { conversation: 'talk', looks, first: asked };
    // Each change gets a run with a fresh look, so the run's identity is never behind. A refusal
    // here can come only from what the conversation knows.
    return result(await carryOut(await look(), [action], undefined, known));
  };
  const stale = /objects or their group contents changed/;
  const update = (id: string, patch: object) => ({ kind: 'update', collection: 'items', ids: [id], patch });
  const done = 'Updated 1 objects.';

  await view.drag('a', 50, 0);
  // The user has changed the place of a, not its name, so nothing of his is overwritten. The next
  // three would undo or remove his drag, and are refused.
  expect(await change(update('a', { name: 'Stair' }))).toBe(done);
  expect(await change(update('a', { x: 0 }))).toMatch(stale);
  expect(await change({ kind: 'move', id: 'a', x: 0 })).toMatch(stale);
  expect(await change({ kind: 'delete', collection: 'items', ids: ['a'] })).toMatch(stale);
  // Its own change is no news to it.
  for (const x of [20, 30]) expect(await change(update('b', { x }))).toBe(done);

  // The user wants things in line: what he has moved since, he wants where it is.
  const align = { kind: 'align', itemIds: ['a', 'b'], alignment: 'top' };
  // Without an entry for a or b, both are judged by the look that the request began with. The drag
  // of a came after it, so a is named and b isn't.
  expect(await change(align)).toBe(
    'Somebody has just moved these: a. Leave them where they are, and arrange the others.',
  );
  const second = await tell();
  // The same plan with a later first look: now the model was told where a lies, and may arrange
  // it.
  expect(await change(align, {}, second)).toMatch(/^Arranged 2/);

  // Told of one, it still doesn't know the other.
  await view.drag('b', 0, 70);
  const third = await tell();
  // The look is chosen for each record. Having seen a lately says nothing of b, whose last look is
  // from before the drag by 70; with the third look for b the same change passes.
  expect(await change(update('b', { y: 5 }), { a: third, b: second })).toMatch(stale);
  expect(await change(update('b', { y: 5 }), { b: third })).toBe(done);

  // It had made the name anew, and the user has taken that back before he asked for the next.
  await change(update('b', { name: 'Lamp' }), { b: third });
  await page.evaluate(() => boardHistory.undo());
  const fourth = await tell();
  // The entry for b is still the third look, and the model's own Lamp came after it. The undo lies
  // before the fourth look, with which this request begins, so the missing Lamp is no conflict.
  expect(await change(update('b', { name: 'Brass' }), { b: third }, fourth)).toBe(done);
});
