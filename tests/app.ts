// Starts the real application on a profile of its own, without a display unless one is named, and attaches to its
// windows. Any number can run side by side.
//
//   const app = await startApp();
//   await app.page.click('#add-note');
//   app.answerDialog(['/pictures/coast.png']);   // the next file dialog
//   await app.stop();
//
// With a member of a test service (tests/service.ts), that one is signed in: `startApp({ member })`.

import { type ChildProcess, spawn } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright-core';
import type { Rehearsal, Rehearsed } from '../src/platform/rehearsal.ts';
import { builtApp } from './build.ts';
import type { TestMember } from './service.ts';
import { signIn } from './signed-in.ts';

// Attached to a page that is about to start, playwright may take the first request of a frame in it for the page's own, and
// would let each click wait for the page to arrive there.
process.env['PLAYWRIGHT_SKIP_NAVIGATION_CHECK'] = '1';

export type AppOptions = {
  /** An existing profile, which is then kept. */
  profile?: string;
  /** An X display such as ":107"; without one, nothing is seen. */
  display?: string;
  env?: Record<string, string>;
  /** Is signed in, and their service is the one that the application uses. */
  member?: TestMember;
  /** Whether the test reads what the core prints. */
  stdio?: 'inherit' | 'pipe';
};

export class App {
  readonly profile: string;
  readonly core: ChildProcess;
  readonly page: Page;
  /** Resolves when the core has ended, with its exit code. */
  readonly ended: Promise<number | null>;
  /** The file dialogs that were asked for, oldest first. */
  readonly asked: NonNullable<Rehearsed['asked']>[] = [];
  /** The addresses that would have been opened in other programs. */
  readonly links: string[] = [];
  /** The system's notices that show, by what they say. */
  readonly notices = new Map<string, string>();
  readonly #browser: Browser;
  readonly #keep: boolean;
  #clipboard = new Map<string, Buffer>();
  #copiedFiles: string[] = [];

  constructor(
    profile: string,
    keep: boolean,
    core: ChildProcess,
    ended: Promise<number | null>,
    browser: Browser,
    page: Page,
  ) {
    this.profile = profile;
    this.#keep = keep;
    this.core = core;
    this.ended = ended;
    this.#browser = browser;
    this.page = page;
    core.on('message', ({ rehearsed }: { rehearsed?: Rehearsed }) => {
      if (rehearsed?.asked) this.asked.push(rehearsed.asked);
      if (rehearsed?.link) this.links.push(rehearsed.link);
      const { title = '', body = '', isGone } = rehearsed?.notice ?? {};
      if (isGone) this.notices.delete(body);
      else if (body) this.notices.set(body, title);
      if (!rehearsed?.clipboard) return;
      this.#copiedFiles = rehearsed.clipboard.files;
      this.#clipboard = new Map(rehearsed.clipboard.formats.map(([type, data]) => [type, Buffer.from(data, 'base64')]));
    });
  }

  /** Every window's page, small ones such as message boxes included. */
  pages(): Page[] {
    return this.#browser.contexts().flatMap((context) => context.pages());
  }

  /** The page of a window that is open or about to open, by its name in scripts/build.mjs. */
  async window(name: string): Promise<Page> {
    return until(() => this.pages().find((page) => page.url().includes(`.localhost/${name}/`)));
  }

  /** Answers a message box by one of its buttons, or by a key pressed on it, and waits until the box is gone. */
  async answerBox(label: string, key?: string): Promise<void> {
    const box = await this.window('dialog');
    const button = box.getByRole('button', { name: label });
    const press = async () => {
      // One that has just come unasked takes no answer yet.
      while (!box.isClosed()) await (key ? button.press(key) : button.click());
    };
    await closedBy(box, press);
  }

  /** Waits until the page shows what was done: the window's title, for instance, follows in the next frame. */
  async drawn(): Promise<void> {
    await this.page.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))));
  }

  /** Waits until the core knows all that has happened so far, such as that a window has closed, and has told the page. */
  async heard(): Promise<void> {
    // The browser is asked for this, and tells one thing after the other.
    await this.page.evaluate(() => board.memory());
  }

  /** Asks the board's page as the core does, by the question's channel. */
  ask(question: string): Promise<unknown> {
    return answerOf(this.core, question);
  }

  /** The answer to the next file dialog; null is Cancel. */
  answerDialog(paths: string[] | null): void {
    this.#rehearse({ dialog: paths });
  }

  /** Clicks the notice with this body. */
  clickNotice(body: string): void {
    this.notices.delete(body);
    this.#rehearse({ clickNotice: body });
  }

  /** What the clipboard holds: one item in one or several formats, or copied files. The next key may already paste it. */
  async setClipboard(content: { formats?: Record<string, string | Uint8Array>; files?: string[] }): Promise<void> {
    const formats = Object.entries(content.formats ?? {}).map(([type, data]): [string, string] => [
      type,
      Buffer.from(data).toString('base64'),
    ]);
    this.#rehearse({ clipboard: { formats, files: content.files ?? [] } });
    await this.heard();
  }

  /** What the application has copied last. */
  copied(): { formats: Map<string, Buffer>; files: string[] } {
    return { formats: this.#clipboard, files: this.#copiedFiles };
  }

  async stop(): Promise<void> {
    await this.#browser.close().catch(() => {});
    if (this.core.exitCode === null) this.core.kill();
    await this.ended;
    // What is left of a browser that was killed may still write there for a moment.
    if (!this.#keep) rmSync(this.profile, { recursive: true, force: true, maxRetries: 20 });
  }

  #rehearse(message: Rehearsal): void {
    // One that has been killed meanwhile needs no answer.
    this.core.send({ rehearse: message }, () => {});
  }
}

/** What the first page of an application answers to a question of its core. */
export function answerOf(core: ChildProcess, ask: string): Promise<unknown> {
  return new Promise((resolve) => {
    const hear = ({ rehearsed }: { rehearsed?: Rehearsed }): void => {
      if (!rehearsed || !('answer' in rehearsed)) return;
      core.off('message', hear);
      resolve(rehearsed.answer);
    };
    core.on('message', hear);
    core.send({ rehearse: { ask } satisfies Rehearsal });
  });
}

/** Presses what closes a page, and waits until it is gone. */
export async function closedBy(page: Page, press: () => Promise<unknown>): Promise<void> {
  // It may be gone before the press has been reported back.
  await Promise.all([page.waitForEvent('close'), press().catch(() => {})]);
}

/** Starts the core as a user does: nothing can attach to its windows. */
export async function startPlain({ profile, display, env, stdio = 'inherit' }: AppOptions & { profile: string }) {
  const build = await builtApp();
  const core = spawn(process.execPath, ['--require', resolve('scripts/threads.cjs'), join(build, 'core/main.cjs')], {
    stdio: ['ignore', stdio, stdio, 'ipc'],
    env: {
      ...process.env,
      PELLITON_TEST_PROFILE: profile,
      ...(display ? { DISPLAY: display } : { QUILLFEN_HEADLESS: '1' }),
      ...env,
    },
  });
  return { core, ended: new Promise<number | null>((resolve) => core.once('exit', resolve)) };
}

/** Starts the core alone; `port` is where a test program reaches its windows. */
export async function startCore(options: AppOptions & { profile: string }) {
  const { core, ended } = await startPlain({ ...options, env: { QUILLFEN_REHEARSAL: '1', ...options.env } });
  const port = await new Promise<number>((resolve, reject) => {
    core.on('message', ({ rehearsed }: { rehearsed?: Rehearsed }) => rehearsed?.port && resolve(rehearsed.port));
    ended.then((code) => reject(new Error(`The application ended with code ${code} before its window was open.`)));
  });
  return { core, ended, port };
}

export async function startApp(options: AppOptions = {}): Promise<App> {
  const profile = options.profile ?? mkdtempSync(join(tmpdir(), 'quillfen-'));
  const account = options.member && (await signIn(profile, options.member));
  const { core, ended, port } = await startCore({ ...options, profile, env: { ...account, ...options.env } });
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const page = await until(() =>
    browser
      .contexts()
      .flatMap((context) => context.pages())
      .find((each) => each.url().startsWith('http://board.localhost/')),
  );
  await page.waitForLoadState();
  // Its script begins after the first picture.
  await page.waitForFunction(() => document.body.dataset['names']);
  // A busy computer takes its time.
  page.setDefaultTimeout(100_000);
  const app = new App(profile, options.profile !== undefined, core, ended, browser, page);
  // Once the core hears that the page is there, it has the browser let keys and clicks through.
  await app.heard();
  await app.heard();
  return app;
}

export async function until<T>(find: () => T | undefined | false | null, limit = 50_000): Promise<T> {
  const end = Date.now() + limit;
  while (Date.now() < end) {
    const found = find();
    if (found) return found;
    await new Promise((resolve) => setTimeout(resolve, 15));
  }
  throw new Error('Waited in vain.');
}
