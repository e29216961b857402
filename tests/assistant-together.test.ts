// The assistant changes boards on which others work as well.

import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ask } from '../src/cloud/core/ask.ts';
import { boardRoutes } from '../src/cloud/routes.ts';
import { setRole } from '../src/cloud/service/members.ts';
import { type App, type AppOptions, startApp } from './app.ts';
import { askAssistant } from './assistant-server.ts';
import { call, type ModelRequest, type ScriptedModel, startModel } from './model.ts';
import { freePort } from './programs.ts';
import { startTestService, type TestMember, type TestService, visit } from './service.ts';

vi.setConfig({ testTimeout: 180_000 });

let service: TestService;
let model: ScriptedModel;
let mara: TestMember;
/**
 * Applications opened by the running test. `open` adds to the list, and `splice(0)` empties it
 * after the test, so the next one starts with none to stop.
 */
const apps: App[] = [];
beforeEach(async () => {
  [model, service] = await Promise.all([startModel(), startTestService()]);
  mara = service.member('Mara');
  await visit(mara, '/assistant', { address: model.address, model: 'large', key: 'sk-secret-key-of-mara' });
});
afterEach(async () => {
  for (const app of apps.splice(0)) {
    // The host goes on without the application, should a check have failed.
    await app.page.evaluate(() => board.collaborate('stop')).catch(() => {});
    await app.stop();
  }
  await Promise.all([service.stop(), model.stop()]);
});

async function open(options: AppOptions): Promise<App> {
  const app = await startApp(options);
  apps.push(app);
  return app;
}

const notes = async ({ page }: App) => (await page.locator('.reference').allTextContents()).sort();
const idOf = ({ page }: App, text: string) => page.locator('.reference', { hasText: text }).getAttribute('data-id');
const placeOf = ({ page }: App, text: string) => page.locator('.reference', { hasText: text }).boundingBox();

const create = async (name: string) =>
  (await ask(mara, boardRoutes.createBoard, { body: { name, visibility: 'private' } })).board.id;
const show = ({ page }: App, id: string) => page.evaluate((id) => board.openLinkedBoard(id), id);

/** A board of Mara's that Ilse may edit, in front of both. */
async function openForBoth() {
  const id = await create('Chairs');
  const colleague = service.member('Ilse');
  // The role is set directly in the service, without an invitation. Only the board's id and owner
  // are handed over, and `as never` silences the type check, so this breaks at run time if
  // `setRole` comes to read more of the board.
  setRole(service.service, { id, owner: mara.id } as never, colleague.id, 'editor');
  const [hers, theirs] = [await open({ member: mara }), await open({ member: colleague })];
  for (const app of [hers, theirs]) await show(app, id);
  return { id, hers, theirs };
}

/** A conversation about the open board, in which the model carries out what it is told. */
async function converse(app: App) {
  const server = await askAssistant(app);
  const { id } = await server('new', {});
  const session = async () => (await server('state', {})).sessions.find((session: { id: string }) => session.id === id);
  return {
    /** Answers what the model hears of it. `meanwhile` happens while the model thinks. */
    async edit(actions: object[], meanwhile?: () => Promise<unknown>): Promise<string> {
      // Counted before sending, because one edit takes two requests: the first is answered with
      // the tool call, the second brings the tool's output and is answered with the closing words.
      // With 4 requests so far, the poll below waits for 6.
      const asked = model.requests.length;
      // The function runs once the model has been asked, and the edit goes out when it returns.
      // Whatever `meanwhile` does falls into that gap, after the model was told about the board
      // and before its edit gets there.
      model.next(async () => {
        await meanwhile?.();
        return [call('edit_board', { plan: { summary: 'Work', actions } })];
      });
      model.next('That is all.');
      const text = `Please do this: ${JSON.stringify(actions).replaceAll('"', '')}`;
      expect(await server('send', { id, text })).toEqual({});
      await expect.poll(() => model.requests.length, { timeout: 20_000 }).toBe(asked + 2);
      await expect.poll(async () => (await server('state', {})).busy).toEqual([]);
      expect((await session()).messages.at(-1).text).toBe('That is all.');
      // The last input with an `output` is the tool's answer to this edit. It is returned as JSON
      // text, so that tests can look for words such as `executed` wherever they stand in it.
      return JSON.stringify(model.requests.at(-1)!.input.findLast(({ output }) => output)!['output']);
    },
    // The id is read at the moment of undoing, so it is the one that the conversation offers then,
    // not one from an earlier edit.
    undo: async () => server('undo', { id, requestId: (await session()).undo?.requestId }),
  };
}

test('on a team’s board its changes reach a colleague, who may take away what it was about to move', async () => {
  const { hers, theirs } = await openForBoth();
  const assistant = await converse(hers);

  await assistant.edit([{ kind: 'note', text: 'Brass', x: 0, y: 0 }]);
  await expect.poll(() => notes(theirs)).toEqual(['Brass']);
  const before = await placeOf(theirs, 'Brass');
  const brass = await idOf(hers, 'Brass');
  expect(await assistant.edit([{ kind: 'move', id: brass, x: 700, y: 50 }])).toContain('executed');
  await expect.poll(() => placeOf(theirs, 'Brass')).not.toEqual(before);

  await theirs.setClipboard({ formats: { 'text/plain': 'Oak' } });
  await theirs.page.keyboard.press('Control+v');
  await expect.poll(() => notes(hers)).toEqual(['Brass', 'Oak']);
  const oak = await idOf(hers, 'Oak');
  const refused = await assistant.edit(
    [
      { kind: 'note', text: 'Half of it' },
      { kind: 'move', id: oak, x: 0, y: 400 },
    ],
    async () => {
      // Nothing is selected here first: the key removes Oak because the pasted note is still
      // selected in the colleague's window. The poll then holds the model back until the removal
      // has reached Mara's board, or the move might still find its note.
      await theirs.page.keyboard.press('Delete');
      await expect.poll(() => notes(hers)).toEqual(['Brass']);
    },
  );
  expect(refused).toContain('A reference is missing or locked.');
  // The plan counts as a whole. Its first action could have been carried out, but the second has
  // lost its note, so `Half of it` must not appear either.
  expect(await notes(hers)).toEqual(['Brass']);

  const moved = await placeOf(theirs, 'Brass');
  await assistant.edit([{ kind: 'note', text: 'Copper' }]);
  await expect.poll(() => notes(theirs)).toEqual(['Brass', 'Copper']);
  expect(await assistant.undo()).toEqual({});
  for (const app of [hers, theirs]) await expect.poll(() => notes(app)).toEqual(['Brass']);
  expect(await placeOf(theirs, 'Brass')).toEqual(moved);
});

test('what the user and a colleague write while it thinks stays, until it has read that', async () => {
  const { hers, theirs } = await openForBoth();
  const assistant = await converse(hers);
  await assistant.edit([{ kind: 'note', text: 'Bras lamp', x: 0, y: 0 }]);
  await expect.poll(() => notes(theirs)).toEqual(['Bras lamp']);
  const ids = [await idOf(hers, 'Bras lamp')];

  // `.reference` has to match a single note, or the double click fails. Ctrl+End puts the caret
  // behind the present text, so words are added and none replaced, and Escape ends the writing.
  const writeOn = async ({ page }: App, words: string) => {
    await page.locator('.reference').dblclick();
    await page.keyboard.press('Control+End');
    await page.keyboard.type(words);
    await page.keyboard.press('Escape');
  };
  const correct = { kind: 'update', collection: 'items', ids, patch: { text: 'Brass lamp' } };
  for (const [app, words] of [
    [hers, ' by the door'],
    [theirs, ', and another'],
  ] as const) {
    // The patch replaces the whole text, so carried out now it would wipe out the words just
    // written. Waiting until they are on Mara's board makes sure that the edit meets them there.
    const told = await assistant.edit([correct], async () => {
      await writeOn(app, words);
      await expect.poll(async () => (await notes(hers)).join()).toContain(words);
    });
    expect(told).toContain('STALE_TARGET');
    // A deletion is held back in the same way. Since the refused edits change nothing, the text
    // grows from `Bras lamp` to `Bras lamp by the door!` in the first round and gets `, and
    // another!` in the second.
    expect(await assistant.edit([{ kind: 'delete', collection: 'items', ids }], () => writeOn(app, '!'))).toContain(
      'STALE',
    );
  }
  await expect.poll(() => notes(theirs)).toEqual(['Bras lamp by the door!, and another!']);
  expect(await assistant.edit([correct])).toContain('executed');
  await expect.poll(() => notes(theirs)).toEqual(['Brass lamp']);
});

test('while a slow model works, everybody writes, drags and changes boards, and no word is lost', async () => {
  const { id: chairs, hers, theirs } = await openForBoth();
  const lamps = await create('Lamps');
  await (await converse(hers)).edit([{ kind: 'note', text: 'Brass', x: 0, y: 0 }]);
  await expect.poll(() => notes(theirs)).toEqual(['Brass']);

  // `write` adds its word here before typing it, and the test ends by looking for all of them in
  // the note. The length gives the number, so the first one is `word1`.
  const words = ['Brass'];
  const write = async ({ page }: App) => {
    words.push(`word${words.length}`);
    await page.locator('.reference').dblclick();
    await page.keyboard.press('Control+End');
    // With its space, ` word1` has 6 characters, which at 40 ms apiece take about 240 ms. That
    // outlasts the 200 ms that `change` waits at times, so an edit can arrive in the middle of a
    // word.
    await page.keyboard.type(` ${words.at(-1)}`, { delay: 40 });
    await page.keyboard.press('Escape');
  };
  const drag = async (app: App) => {
    const { x, y } = (await placeOf(app, 'Brass'))!;
    await app.page.mouse.move(x + 20, y + 120);
    await app.page.mouse.down();
    await app.page.mouse.move(x + 50, y + 140, { steps: 4 });
    await app.page.mouse.up();
  };
  const leave = async (app: App) => {
    await show(app, lamps);
    await expect.poll(() => notes(app)).toEqual([]);
    await show(app, chairs);
    await expect.poll(() => notes(app)).toHaveLength(1);
  };
  // `change` takes them in turn by the number of outcomes. Five is odd, so an act meets the other
  // kind of waiting the next time round: `write(hers)` is given 200 ms at outcome 0 and awaited at
  // outcome 5.
  const acts = [() => write(hers), () => write(theirs), () => drag(hers), () => leave(hers), () => write(theirs)];
  let act = Promise.resolve();
  const outcomes: string[] = [];
  const outputOf = ({ input }: ModelRequest) =>
    (input.findLast(({ output }) => output)!['output'] as { text: string }[]).map(({ text }) => text).join('');
  /** It writes on with what it has read, as a model does that takes its time. */
  const change = async (request: ModelRequest) => {
    const [note] = JSON.parse(outputOf(request)).objects ?? [];
    // Without a note, the answer is plain text and `hear` isn't queued, as no tool output will
    // follow that it could take. No outcome is added either, so the next round tries the same act.
    if (!note) return ['Another board is open.'];
    const busy = acts[outcomes.length % acts.length]!();
    // Joined with what came before, so that awaiting `act` at the end of a round also covers an
    // act that outlived the model's answer, and its failure fails the test.
    act = Promise.all([act, busy]).then(() => {});
    // Now and then it is done while somebody still writes.
    if (outcomes.length % 2) await busy;
    else await new Promise((done) => setTimeout(done, 200));
    model.next(hear);
    // Built on the text that was read before the act. If somebody has written since, carrying it
    // out would drop their words, which is what the test watches for.
    const patch = { text: `${note.text}·` };
    return [
      call('edit_board', {
        plan: { summary: '', actions: [{ kind: 'update', collection: 'items', ids: [note.id], patch }] },
      }),
    ];
  };
  const hear = (request: ModelRequest) => {
    outcomes.push(/STALE_TARGET|executed|switched/.exec(outputOf(request))?.[0] ?? outputOf(request));
    return ['Done.'];
  };
  const server = await askAssistant(hers);
  for (let round = 0; round < 10; round++) {
    const { id } = await server('new', {});
    model.next(call('query_board', { collection: 'items' }));
    model.next(change);
    await server('send', { id, text: 'Add a point to the note' });
    await expect.poll(async () => (await server('state', {})).busy, { timeout: 30_000 }).toEqual([]);
    await act;
  }
  for (const app of [hers, theirs]) await expect.poll(async () => (await notes(app)).join()).toContain(words.at(-1));
  const [text] = await notes(theirs);
  expect(words.filter((word) => !text!.includes(word))).toEqual([]);
  expect(outcomes.filter((each) => !['STALE_TARGET', 'executed', 'switched'].includes(each))).toEqual([]);
  // Without a single refusal, the writing and the edits would have missed one another, and the
  // test would have shown little.
  expect(outcomes).toContain('STALE_TARGET');
  await show(hers, lamps);
  await expect.poll(() => notes(hers)).toEqual([]);
});

test('on a hosted board its note reaches the guest, whose own assistant may only select', async () => {
  const port = await freePort();
  const env = { QUILLFEN_HOST_PORT: String(port) };
  const [host, guest] = [await open({ member: mara, env }), await open({ member: mara, env })];
  const share = async ({ page }: App, name: string) => {
    await page.click('#file-menu-toggle');
    await page.click('#collaborate');
    await page.fill('#collab-name', name);
  };
  await share(host, 'Mara');
  await host.page.click('#collab-host');
  await expect.poll(() => host.page.textContent('#collab-status')).toContain('owner');
  await host.page.fill('#collab-server', `http://127.0.0.1:${port}`);
  await host.page.selectOption('#collab-role', 'viewer');
  await host.page.click('#collab-invite');
  await expect.poll(() => host.page.inputValue('#collab-invitation')).toMatch(/^PN1\./);
  const code = await host.page.inputValue('#collab-invitation');
  await host.page.click('#collab-close');
  await share(guest, 'Ilse');
  await guest.page.fill('#collab-code', code);
  await guest.page.click('#collab-join');
  await expect.poll(() => guest.page.textContent('#collab-status')).toContain('viewer');
  await guest.page.click('#collab-close');

  await (await converse(host)).edit([{ kind: 'note', text: 'Brass' }]);
  await expect.poll(() => notes(guest)).toEqual(['Brass']);

  const assistant = await converse(guest);
  const ids = [await idOf(guest, 'Brass')];
  for (const action of [
    { kind: 'note', text: 'Mine' },
    { kind: 'delete', collection: 'items', ids },
  ])
    expect(await assistant.edit([action])).toContain('view only');
  // Selecting changes nothing on the board, so a viewer's assistant may do it, even with the note
  // that it couldn't delete.
  expect(await assistant.edit([{ kind: 'select', collection: 'items', ids }])).toContain('executed');
  for (const app of [host, guest]) expect(await notes(app)).toEqual(['Brass']);
});

test('a board that is saved to the cloud meanwhile is still the one that the request is about', async () => {
  const app = await open({ member: mara });
  const assistant = await converse(app);
  await assistant.edit([{ kind: 'note', text: 'Brass' }]);
  const told = await assistant.edit([{ kind: 'note', text: 'Oak' }], async () => {
    await app.page.keyboard.press('Control+s');
    await app.page.fill('#save-board-name', 'Chairs');
    await app.page.click('#save-board-dialog [value=save]');
    // The toast marks the end of saving. Without this wait, the edit could be carried out before
    // the board has moved to the cloud, and the test would miss its case.
    await expect.poll(() => app.page.textContent('#toast')).toBe('Saved to My boards on Home.');
  });
  expect(told).toContain('executed');
  expect(await assistant.undo()).toEqual({});
  await expect.poll(() => notes(app)).toEqual(['Brass']);
  expect(await assistant.edit([{ kind: 'note', text: 'Copper' }])).toContain('executed');
});

test('a table that it has created is taken back right after it was saved', async () => {
  const app = await open({ member: mara });
  const assistant = await converse(app);
  const column = { key: 'city', name: 'City', type: 'text' };
  const table = {
    key: 'clients',
    name: 'Clients',
    columns: [column],
    rows: [{ key: 'c1', values: { City: 'Halifax' } }],
  };
  const receipt = await assistant.edit([{ kind: 'table-batch', batch: { tables: [table] } }]);
  expect(receipt).toContain('Clients');
  // The undo follows the receipt at once, with no wait for the table to settle.
  expect(await assistant.undo()).toEqual({});
  expect(await assistant.edit([{ kind: 'note', text: 'Brass' }])).not.toContain('Clients');
});
