// The application as a whole: how it starts, what asks before it closes, and what happens when things go wrong.

import { execFileSync, spawn } from 'node:child_process';
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, afterEach, expect, test } from 'vitest';
import { type App, type AppOptions, startApp, until } from './app.ts';
import { builtApp } from './build.ts';

const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
const newProfile = (): string => mkdtempSync(join(folder, 'profile-'));
afterAll(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));

const running: App[] = [];
const start = async (options?: AppOptions): Promise<App> => {
  const app = await startApp(options);
  running.push(app);
  return app;
};
afterEach(async () => {
  // The list is emptied at once by splice, so an application is stopped after its own test and not
  // again after the next.
  await Promise.all(running.splice(0).map((app) => app.stop()));
});

/** A core that is not expected to open a window: what it says, and its exit code. */
async function startedInVain(env: Record<string, string>): Promise<{ said: string; code: number | null }> {
  const core = spawn(process.execPath, [join(await builtApp(), 'core/main.cjs')], {
    env: { ...process.env, QUILLFEN_HEADLESS: '1', ...env },
  });
  let said = '';
  for (const stream of [core.stdout, core.stderr]) stream.on('data', (text) => (said += text));
  // The close event comes after both streams have ended, while exit could come before the last
  // words. A core ended by a signal gives null.
  return new Promise((resolve) => core.once('close', (code) => resolve({ said, code })));
}

/** Tells its version when it is asked, and answers nothing else. */
const oldBrowser = join(folder, 'old-browser');
// Its first line and its mode make it executable, so it can be started in place of a browser. It
// reads on descriptor 3 and answers on 4, as a browser does that is driven through a pipe, and
// ends each message with a zero character.
writeFileSync(
  oldBrowser,
  `#!${process.execPath}
  const { createReadStream, writeSync } = require('node:fs');
  createReadStream('', { fd: 3 }).on('data', (text) => {
    for (const [, id] of String(text).matchAll(/"id":(\\d+),"method":"Browser.getVersion"/g))
      writeSync(4, JSON.stringify({ id: Number(id), result: { product: 'Chrome/109.0.5414.119' } }) + '\\0');
  });`,
  { mode: 0o755 },
);

/** All that the core has complained of so far. What it says last may come after its end. */
function saidBy(core: App['core']): () => string {
  // Needs a core whose stderr is piped, and must be called before what is to be heard.
  let said = '';
  core.stderr!.on('data', (text) => (said += text));
  return () => said;
}

test('the board opens themed, with its bridge, and is gone when its window is closed', async () => {
  const { page, ended } = await start();
  expect(page.url()).toBe('http://board.localhost/board/');
  expect(await page.evaluate(() => document.documentElement.dataset['colorMode'])).toBe('light');
  expect(await page.evaluate(() => board.memory())).toEqual({ bytes: expect.any(Number), total: expect.any(Number) });
  // What comes later counts over the page's own style.
  const styles = () => page.evaluate(() => [...document.styleSheets].map(({ href }) => href?.split('/').at(-1)));
  await expect.poll(styles).toContain('chat.css');
  expect((await styles())[0]).toBe('style.css');
  await page.evaluate(() => board.window('close'));
  expect(await ended).toBe(0);
});

test('a second start of the same profile only brings the window forward, even while the first is starting', async () => {
  // With this setting a second start is turned away; without it, as in a test further down, two
  // starts of one profile run side by side.
  const env = { QUILLFEN_TEST_USER_VIEW: '1' };
  const profile = newProfile();
  const first = start({ env, profile });
  // The folder shows that the first start is under way. That start is awaited after the second one
  // has ended, so that the two overlap.
  await until(() => existsSync(join(profile, 'browser')));
  const second = await startedInVain({ ...env, PELLITON_TEST_PROFILE: profile });
  expect(second).toEqual({ said: expect.stringContaining('already running'), code: 0 });
  await first;
});

test('a start right after closing waits until the last run has written everything', async () => {
  const profile = newProfile();
  const faults = join(folder, 'slow');
  writeFileSync(faults, `HANG ${join(profile, 'recovery')}`);
  const env = {
    QUILLFEN_TEST_USER_VIEW: '1',
    QUILLFEN_FAULTS: faults,
    NODE_OPTIONS: `--import ${join(process.cwd(), 'tests/faults.mjs')}`,
  };
  const first = await start({ env, profile });
  // Waited for before the page is told to close, or the event could be gone by the time somebody
  // listens.
  const closed = first.page.waitForEvent('close');
  await first.page.evaluate(() => {
    const scene = { version: 1, items: [], annotations: [] };
    void board.autosave(new Blob([JSON.stringify(scene)]) as never);
    // Once the core has it.
    new PerformanceObserver(() => board.window('close')).observe({ type: 'resource' });
  });
  await closed;
  const second = start({ env, profile });
  // A second window that opens, or a first run that ends, within 3 seconds would win this race,
  // and the result would not be the word waiting.
  const came = await Promise.race([second, first.ended, wait(3000, 'waiting')]);
  // Emptied before anything is expected, so that the first run can end even if an expectation
  // fails.
  writeFileSync(faults, '');
  expect(came).toBe('waiting');
  expect(await first.ended).toBe(0);
  expect((await second).page.url()).toBe('http://board.localhost/board/');
});

test('two starts of one test profile run side by side', async () => {
  const { profile, page } = await start();
  const second = await start({ profile });
  expect(await second.page.evaluate(() => document.title)).toBe(await page.evaluate(() => document.title));
});

test('closing an unsaved board asks once, and "Keep editing" keeps it', async () => {
  const app = await start();
  await app.page.evaluate(() => {
    board.onSaveAll(() => false);
    board.dirty(true);
    for (let i = 0; i < 3; i++) board.window('close');
  });
  await app.answerBox('Keep editing', 'Escape');
  expect(app.pages()).toEqual([app.page]);
  await app.heard();

  await app.page.evaluate(() => board.window('close'));
  // It comes when the board could not be saved, and what is pressed at that moment is meant for the board.
  const box = await app.window('dialog');
  // The buttons are hidden and shown again to start their animations anew. Asking for the element
  // in between makes the browser work out the layout, or it would not notice that they were gone.
  // Right after, a press 9 pixels inside the corner must miss the button; when the animations are
  // over, it must hit.
  const presses = box.getByRole('button', { name: 'Discard changes' }).evaluate(async (button) => {
    const { x, y } = button.getBoundingClientRect();
    const isHit = () => document.elementFromPoint(x + 9, y + 9) === button;
    const buttons = button.parentElement!;
    buttons.hidden = true;
    isHit();
    buttons.hidden = false;
    const atFirst = isHit();
    await Promise.all(buttons.getAnimations().map(({ finished }) => finished));
    return [atFirst, isHit()];
  });
  expect(await presses).toEqual([false, true]);
  await app.answerBox('Discard changes');
  expect(await app.ended).toBe(0);
});

test('a question about the board can be answered while the board is in an endless loop', async () => {
  const app = await start();
  await app.page.evaluate(() => {
    const spin = (): void => {
      for (;;);
    };
    // The last that the page is asked before the question comes.
    board.onSaveAll(() => {
      // The timer lets the answer go out first; a loop begun right here would hold it back.
      setTimeout(spin);
      return false;
    });
    board.dirty(true);
    board.window('close');
  });
  await app.answerBox('Discard changes');
  expect(await app.ended).toBe(0);
});

test('a board that crashes is opened again', async () => {
  const app = await start();
  const devtools = await app.page.context().newCDPSession(app.page);
  devtools.send('Page.crash').catch(() => {});
  await app.answerBox('Okay');
  expect(app.pages().map((page) => page.url())).toEqual(['http://board.localhost/board/']);
});

test('work that fails while nobody waits for it leaves the board as it is', async () => {
  // Node ends a process on a rejection that nobody handles, unless something listens for those.
  // This makes one inside the core when a signal comes, and the bridge must still answer
  // afterwards. The code is passed as a module in a data URL, so it has to be encoded.
  const fail = `process.once('SIGUSR2', () => Promise.reject(new Error('Unheard')))`;
  const NODE_OPTIONS = `--import data:text/javascript,${encodeURIComponent(fail)}`;
  const { core, page } = await start({ env: { NODE_OPTIONS }, stdio: 'pipe' });
  const said = saidBy(core);
  core.kill('SIGUSR2');
  await expect.poll(said).toContain('Unheard');
  expect(await page.evaluate(() => board.memory())).toBeTruthy();
});

test('a board that can still be saved closes without a question', async () => {
  const { page, ended } = await start();
  await page.evaluate(() => {
    board.onSaveAll(() => true);
    board.dirty(true);
    board.window('close');
  });
  // A question would keep the application open, and this would wait in vain.
  expect(await ended).toBe(0);
});

test('damaged settings count as none, and so do empty ones', async () => {
  const profile = newProfile();
  writeFileSync(join(profile, 'appearance.json'), '{"surface":');
  writeFileSync(join(profile, 'instance.json'), '');
  // LC_ALL would count over LC_TIME, so it is emptied. The comma in 1,5 shows that the language
  // still comes from the environment.
  const { page } = await start({ profile, env: { LC_ALL: '', LC_TIME: 'de_DE.UTF-8' } });
  expect(await page.evaluate(() => document.documentElement.dataset['colorMode'])).toBe('light');
  expect(await page.evaluate(() => (1.5).toLocaleString())).toBe('1,5');
});

const aFile = join(folder, 'file');
// A file where a folder is needed: no profile can be made below it, whatever rights the user has.
writeFileSync(aFile, '');
test.each([
  ['a profile that can not be written', { PELLITON_TEST_PROFILE: join(aFile, 'profile') }, "Quillfen can't write to"],
  ['no browser', { PATH: '/nowhere' }, 'Install one of them'],
  ['a browser that ends at once', { QUILLFEN_BROWSER: '/bin/false' }, '/bin/false'],
  ['a browser that is too old', { QUILLFEN_BROWSER: oldBrowser }, 'version 109. Update it'],
])('%s ends in one sentence', async (_, env, sentence) => {
  const profile = newProfile();
  // The settings of the row come last, so that the first row can put its own profile in place of
  // the new one.
  const { said, code } = await startedInVain({ PELLITON_TEST_PROFILE: profile, ...env });
  // What goes to stdout and stderr together must come to one line: a stack trace beside the
  // sentence would fail.
  expect(said.trim().split('\n')).toEqual([expect.stringContaining(sentence)]);
  expect(code).toBe(1);
});

test('a browser that dies takes the application with it, and says so', async () => {
  const { core, ended } = await start({ stdio: 'pipe' });
  const said = saidBy(core);
  // Lists the children of the core, of which the first is taken as the browser. SIGKILL leaves it
  // no chance to end in order.
  const browsers = execFileSync('pgrep', ['-P', String(core.pid)], { encoding: 'utf8' })
    .trim()
    .split('\n');
  process.kill(Number(browsers[0]), 'SIGKILL');
  expect(await ended).toBe(1);
  await expect.poll(said).toContain('Start Quillfen again');
});
