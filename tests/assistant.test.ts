/*
 * Runs the real application against a test service and a scripted model, and drives the assistant
 * through its own server while looking at the page for the effect. A test queues the model's
 * answers first and sends the request afterwards; the answers are then taken in order, typically a
 * tool call and the closing words after it. The variables for service, model, application and
 * member are shared: `start` fills them anew, and the hook after each test stops what they hold.
 * Sending returns before the answer is there, so tests poll for it.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { ask as askService } from '../src/cloud/core/ask.ts';
import { boardRoutes } from '../src/cloud/routes.ts';
import { type App, type AppOptions, startApp, until } from './app.ts';
import { askAssistant } from './assistant-server.ts';
import { playCodex } from './codex.ts';
import { call, type ScriptedModel, startModel } from './model.ts';
import { startTestService, type TestMember, type TestService, visit } from './service.ts';

let service: TestService;
let model: ScriptedModel;
let app: App | undefined;
let mara: TestMember;
// `app` can still be empty if starting it failed. After a restart it holds the second application,
// so the first has to be over by then.
afterEach(() => Promise.all([app?.stop(), service.stop(), model.stop()]));

const edit = { plan: { summary: 'Add a note', actions: [{ kind: 'note', text: 'Brass' }] } };

/** Starts the application as Mara, whose service has a model, and answers the way to the assistant's own server. */
async function start(options: AppOptions = {}) {
  [model, service] = await Promise.all([startModel({ play: () => ['Yes.'] }), startTestService()]);
  mara = service.member('Mara');
  await visit(mara, '/assistant', { address: model.address, model: 'large', key: 'sk-secret-key-of-mara' });
  return open({ member: mara, ...options });
}

async function open(options: AppOptions) {
  app = await startApp(options);
  return askAssistant(app);
}
type Ask = Awaited<ReturnType<typeof start>>;
/**
 * Looks at the first conversation in the list, which will do while a test has just one.
 */
const lastMessage = async (ask: Ask) => (await ask('state', {})).sessions[0].messages.at(-1).text;

test('a request changes the board by the model of the service, and the answer comes back', async () => {
  const ask = await start();
  const { id } = await ask('new', {});
  model.next(call('edit_board', edit));
  model.next('There it is.');
  await ask('send', { id, text: 'Add a note about brass' });
  await app!.page.waitForSelector('text=Brass');
  await expect.poll(() => lastMessage(ask)).toBe('There it is.');
});

test('killed in the middle, it goes on with the task on the recovered board, and repeats no change that it has not looked for', async () => {
  const profile = mkdtempSync(join(tmpdir(), 'quillfen-'));
  const ask = await start({ profile });
  const { id } = await ask('new', {});
  model.next(call('edit_board', edit));
  let release: ((answer: string[]) => void) | undefined;
  // Holds the model's second answer back. `release` is set when that request arrives, which is
  // after the edit was carried out, so the process is killed with the note on the board and the
  // task unfinished.
  model.next(() => new Promise<string[]>((resolve) => (release = resolve)));
  await ask('send', { id, text: 'Add a note about brass' });
  await expect.poll(() => release).toBeDefined();
  app!.core.kill('SIGKILL');
  await app!.ended;
  // Lets the pending answer end, though the process that asked for it is gone.
  release!(['Too late.']);

  const again = await open({ profile, env: { QUILLFEN_SERVICE: service.origin } });
  const [session] = (await again('state', {})).sessions;
  expect(session.pending).toBeDefined();
  expect(session.messages.map(({ status }: { status?: string }) => status)).not.toContain('running');
  // The board that was never named is another one until it is recovered.
  const { page } = app!;
  await page.click('#welcome >> text=Recover an unsaved board…');
  await page.locator('.recoveries button').first().click();
  await page.waitForSelector('text=Brass');
  // The same edit once more, as from a model that doesn't know it went through. This first call
  // must not be carried out again: Brass stays at a count of 1, while the call after it adds Oak.
  model.next(call('edit_board', edit));
  model.next(call('edit_board', { plan: { summary: 'Add another', actions: [{ kind: 'note', text: 'Oak' }] } }));
  model.next('I had to look first.');
  expect(await again('resume', { id })).toEqual({});
  await page.waitForSelector('text=Oak');
  await expect.poll(() => lastMessage(again)).toBe('I had to look first.');
  expect(JSON.stringify(model.requests.at(-1)!.input)).toContain('may have been carried out');
  expect(await page.locator('text=Brass').count()).toBe(1);
  // The hook stops this application a second time. It is stopped here already because the profile
  // can't go while something still writes to it.
  await app!.stop();
  rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
});

test('a film that the user attaches is looked at where the model wants to', async () => {
  const ask = await start();
  const film = await ask('video-upload?name=Lamp.mp4', readFileSync('tests/media/red-then-blue.mp4'));
  expect(film).toMatchObject({
    kind: 'video',
    name: 'Lamp.mp4',
    url: expect.stringMatching(/^data:image\/jpeg;base64,/),
  });
  const { id } = await ask('new', {});
  model.next(call('read_video_frames', { referenceId: film.id, times: [0, film.duration] }));
  model.next('It turns blue.');
  await ask('send', { id, text: 'How does it end?', attachments: [film] });
  await expect.poll(() => lastMessage(ask)).toBe('It turns blue.');
  const { output } = model.requests.at(-1)!.input.at(-1) as { output: { type: string; text?: string }[] };
  expect(output.map(({ type }) => type)).toEqual(['input_text', 'input_image', 'input_image']);
  const { times } = JSON.parse(output[0]!.text!);
  // The time asked for at the very end comes back 0.02 s earlier: for a film of 4 s, that is 3.98.
  expect(times).toEqual([0, film.duration - 0.02]);
});

test('closed by its own button, the conversation’s window gives back what waits in it', async () => {
  const ask = await start();
  const conversation = app!.page.frameLocator('#assistant-conversation > iframe');
  // The page that begins next takes up what is handed over, so this one has to have begun.
  await app!.page.click('#assistant-bar-open');
  await expect.poll(() => conversation.locator('#prompt').isEnabled()).toBe(true);
  const attachments = [{ kind: 'text', name: 'rail.md', text: '22 mm' }];
  await ask('surface', { action: 'popout', view: { draft: 'Thinner', attachments } });
  const own = await until(() => app!.pages().find((page) => page.url().startsWith('http://127.0.0.1')));
  await expect.poll(() => own.inputValue('#prompt')).toBe('Thinner');
  // It hears which board is open, too.
  const body = { name: 'Lamps', visibility: 'private' } as const;
  const { board: lamps } = await askService(mara, boardRoutes.createBoard, { body });
  await app!.page.evaluate((id) => board.openLinkedBoard(id), lamps.id);
  await expect.poll(() => own.textContent('#scene')).toBe('Lamps');
  await own.fill('#prompt', 'Thinner still');
  // Playwright would let the page go at once where nobody listens. The application is to answer.
  own.on('dialog', () => {});
  // With `runBeforeUnload`, closing runs the page's own handlers and returns without waiting for
  // the window to go, hence the polls.
  await own.close({ runBeforeUnload: true });
  await expect.poll(() => conversation.locator('#prompt').inputValue()).toBe('Thinner still');
  await expect.poll(() => conversation.locator('.attachment').allInnerTexts()).toEqual(['rail.md']);
});

test('while the service says nothing of the account, the conversation stays, and nothing is answered', async () => {
  const ask = await start();
  const { page } = app!;
  const status = { method: 'GET', path: '/api/assistant/managed/status' };
  // The count is far above the requests expected here, so the refusals last until it is set to 0
  // below.
  await service.diagnose('rules', { ...status, count: 1000, effect: { status: 503 } });
  await ask('surface', { action: 'state' });
  // A mark on the element itself. Had the panel been taken away and built again, the new element
  // would lack it, and the last check would fail.
  await page.evaluate(() => Object.assign(document.querySelector('#ai-panel')!, { isFirst: true }));
  const body = { name: 'Lamps', visibility: 'private' } as const;
  const { board: lamps } = await askService(mara, boardRoutes.createBoard, { body });
  await page.evaluate((id) => board.openLinkedBoard(id), lamps.id);
  // Waits until at least three questions about the account are on the service's list, so that the
  // refusals have had a chance to do harm.
  await expect
    .poll(async () => (await service.requests()).filter(({ path }) => path === status.path).length)
    .toBeGreaterThan(2);
  const refused = await page.evaluate(() => board.ai('workbench-open'));
  expect(refused).toMatchObject({ ok: false, error: 'Kestle is not enabled for this account.' });
  await service.diagnose('rules', { ...status, count: 0 });
  await page.waitForTimeout(6000);
  await expect.poll(() => page.evaluate(() => board.ai('workbench-open'))).toMatchObject({ ok: true });
  expect(await page.evaluate(() => Reflect.get(document.querySelector('#ai-panel') ?? {}, 'isFirst'))).toBe(true);
});

test('the Codex tool changes the board as well', async () => {
  const codex = await playCodex({ call: ['edit_board', edit], say: 'Done.' });
  const ask = await start({ env: { QUILLFEN_CODEX_PATH: codex.path } });
  const { id } = await ask('new', {});
  // `mode` sends the request to the program at `QUILLFEN_CODEX_PATH`, so nothing is queued for the
  // scripted model in this test.
  await ask('send', { id, text: 'Add a note about brass', mode: 'codex' });
  await app!.page.waitForSelector('text=Brass');
  await expect.poll(() => lastMessage(ask)).toMatch(/^Done\. \(\d+ tools\)$/);
});
