// Somebody works on his boards at random, while files go, the service fails or is restored from a backup and the application is
// killed: whatever he has ever written must be on the canvas, in a file, with the service or in a copy that he finds.

import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import sharp from 'sharp';
import { openArchive } from '../src/boards/core/open-archive.ts';
import { readLiveCopy } from '../src/cloud/core/live-copy.ts';
import { createBoard } from '../src/cloud/service/boards.ts';
import { liveStore } from '../src/cloud/service/live-store.ts';
import { setRole } from '../src/cloud/service/members.ts';
import type { Change } from '../src/model/changes.ts';
import type { Scene } from '../src/model/scene.ts';
import { type App, startApp } from './app.ts';
import { freePort } from './programs.ts';
import { startTestService, type TestMember, type TestService } from './service.ts';

/** Numbers that follow from the first. */
function randomFrom(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let value = Math.imul(state ^ (state >>> 15), 1 | state);
    value = (value + Math.imul(value ^ (value >>> 7), 61 | value)) ^ value;
    // The shift by 0 makes the number unsigned, so the result is at least 0 and below 1. `#any`
    // relies on that to stay within its list.
    return ((value ^ (value >>> 14)) >>> 0) / 2 ** 32;
  };
}

/**
 * Plays one user with one profile against one service, all kept in a temporary folder. `start` has
 * to come first, since it sets the service, the members and the application that the rest uses.
 * Then each `step` takes one act at random and `lost` compares `#words` with all that `#found`
 * gathers. An act adds a word only once it has shown on the canvas. `#app` and `#service` are
 * replaced whenever an act starts them anew, so they have to be read afresh after each wait.
 * `stop` ends the walk and deletes the folder.
 */
export class Walk {
  readonly #random: () => number;
  readonly #folder = mkdtempSync(join(tmpdir(), 'quillfen-walk-'));
  readonly #files = join(this.#folder, 'files');
  readonly #card = join(this.#folder, 'card');
  readonly #png = sharp({ create: { width: 30, height: 20, channels: 3, background: 'red' } })
    .png()
    .toBuffer();
  readonly #data = join(this.#folder, 'service');
  readonly #profile = join(this.#folder, 'profile');
  /**
   * The port is put in once by `start`, and each later `#begin` passes the same object, so a
   * restarted application keeps its port.
   */
  readonly #env: Record<string, string> = {};
  /**
   * A step is written flush left, and what happened during it is indented below.
   */
  readonly story: string[] = [];
  /** All that was ever written, and hasn't gone with a file that the user has deleted himself. */
  readonly #words = new Set<string>();
  #service!: TestService;
  #owner!: TestMember;
  #member!: TestMember;
  #app!: App;
  #teamBoards: string[] = [];
  #backup: string | undefined;
  #count = 0;
  /** What the application has said of copies. */
  #told = '';
  /** Copies that the user has been led to after a start. */
  readonly #shown = new Set<string>();
  #isOver = false;

  constructor(seed: number) {
    this.#random = randomFrom(seed);
    for (const folder of [this.#files, this.#card, this.#profile]) mkdirSync(folder);
  }

  /**
   * An empty list would give undefined in spite of the type, so callers check first where a list
   * can be empty. With three entries, 0.5 picks the second: floor(1.5) is 1.
   */
  #any = <T>(all: readonly T[]): T => all[Math.floor(this.#random() * all.length)]!;

  async start(): Promise<void> {
    this.#env['QUILLFEN_HOST_PORT'] = String(await freePort());
    this.#service = await startTestService({ folder: this.#data });
    [this.#owner, this.#member] = [this.#service.member('Mara'), this.#service.member('Ilse')];
    for (const name of ['Chairs', 'Lamps']) {
      const id = createBoard(this.#service.service, this.#owner.id, name, 'private');
      this.#setRole(id, 'editor');
      this.#teamBoards.push(id);
    }
    await this.#begin();
    // Not awaited, because it runs until `stop` sets `#isOver`. It starts after `#begin` because
    // it looks through the pages of `#app`.
    void this.#answerBoxes();
  }

  async stop(): Promise<void> {
    // Set first, so that the loop that answers boxes ends. The folder goes last, after the
    // application and the service that use it have been stopped.
    this.#isOver = true;
    await this.#app.page.evaluate(() => board.collaborate('stop')).catch(() => {});
    await this.#app.stop();
    await this.#service.stop();
    rmSync(this.#folder, { recursive: true, force: true, maxRetries: 10 });
  }

  #setRole = (id: string, role: string | null): void =>
    setRole(this.#service.service, { id, owner: this.#owner.id } as never, this.#member.id, role);

  async #begin(): Promise<void> {
    this.#app = await startApp({ profile: this.#profile, member: this.#member, env: this.#env });
    const { page } = this.#app;
    // This has to be there before the observer below is set up, which calls it on each change of
    // the toast. What it hears adds up over restarts, as `#told` is never emptied.
    await page.exposeFunction('heard', (text: string) => (this.#told += `${text}\n`));
    await page.evaluate(() => {
      const toast = document.getElementById('toast')!;
      const hear = () => (globalThis as unknown as { heard(text: string): void }).heard(toast.textContent ?? '');
      new MutationObserver(hear).observe(toast, { childList: true, characterData: true, subtree: true });
    });
    await page
      .locator('#welcome-recover')
      .waitFor({ timeout: 2500 })
      .catch(() => {});
    // Called for its side effect only: while the welcome offers copies, it notes their names in
    // `#shown`. The wait above gives the offer 2.5 seconds to appear, and it is no error if none
    // does.
    await this.#found();
  }

  /** Whatever the application asks, the user says something. */
  async #answerBoxes(): Promise<void> {
    while (!this.#isOver) {
      await wait(50);
      // Looked up anew in each round, since the application may have been replaced in the
      // meantime.
      const box = this.#app.pages().find((page) => page.url().includes('.localhost/dialog/') && !page.isClosed());
      if (!box) continue;
      const buttons = await box
        .getByRole('button')
        .allTextContents()
        .catch(() => []);
      const answers = buttons.filter((text) => text.trim());
      if (!answers.length) continue;
      // This draws from the same numbers as the steps, at moments that depend on the application,
      // so the same seed can still lead to another story.
      const answer = this.#any(answers);
      this.story.push(`  “${answer.trim()}”`);
      await box
        .getByRole('button', { name: answer.trim(), exact: true })
        .click({ timeout: 2000 })
        .catch(() => {});
      await wait(100);
    }
  }

  #press = (key: string): Promise<void> => this.#app.page.keyboard.press(key);
  /**
   * A failure comes back as its message instead of being thrown, so a button that isn't there just
   * makes the act do nothing.
   */
  #call = (work: string): Promise<unknown> => this.#app.page.evaluate(work).catch((error: Error) => error.message);
  #texts = async (): Promise<string> =>
    (
      await this.#app.page
        .locator('.reference')
        .allTextContents()
        .catch(() => [])
    ).join(' ');
  /** Answers the file dialog that the key opens. */
  async #choose(paths: string[], key: string): Promise<void> {
    const { asked } = this.#app;
    const before = asked.length;
    // The answer has to be ready before the key is pressed. Then `asked` growing shows that the
    // dialog came, for which the loop allows 40 times 50 ms, or two seconds.
    this.#app.answerDialog(paths);
    await this.#press(key);
    for (let times = 0; times < 40 && asked.length === before; times++) await wait(50);
    // None was asked for, and the next one mustn't get this answer.
    if (asked.length === before) await this.#call('board.importFiles()');
    await wait(900);
  }
  /** All that is on the canvas goes where it belongs, or can't. */
  #save = (): Promise<unknown> => Promise.race([this.#app.ask('save-all').catch(() => {}), wait(6000)]);
  #openFiles = (): string[] => readdirSync(this.#files).map((name) => join(this.#files, name));

  /**
   * `step` draws from these keys, so a new entry takes part at once. An act that finds nothing to
   * work on returns quietly.
   */
  readonly #acts: Record<string, () => Promise<unknown>> = {
    write: async () => {
      // The letter at both ends keeps one word from being found inside another: “w1” would be in
      // “w11w”, but “w1w” isn't.
      const word = `w${++this.#count}w`;
      await this.#app.setClipboard({ formats: { 'text/plain': word } });
      await this.#press('Control+v');
      for (let times = 0; times < 20 && !(await this.#texts()).includes(word); times++) await wait(50);
      // A word that never showed on the canvas, say because no board took the paste, isn't owed to
      // the user and so isn't remembered.
      if (!(await this.#texts()).includes(word)) return;
      this.#words.add(word);
      this.story.push(`  ${word}`);
      // A second later it is saved.
      if (this.#random() < 0.7) await this.#save();
      else await wait(2500);
    },
    picture: async () => {
      const { page } = this.#app;
      const name = `p${++this.#count}p`;
      const path = join(this.#card, `${name}.png`);
      // No two are the same file.
      writeFileSync(path, Buffer.concat([await this.#png, Buffer.from(name)]));
      const before = await page.locator('.reference').count();
      await this.#choose([path], 'Control+i');
      // With no new item on the canvas the import didn't happen, and the picture must not be
      // looked for later.
      if ((await page.locator('.reference').count()) === before) return;
      this.#words.add(name);
      this.story.push(`  ${name}`);
      await this.#save();
    },
    'the card is taken out': async () => {
      // `#found` never looks in this folder, so a picture has to live on in what the application
      // or the service has kept.
      for (const name of readdirSync(this.#card)) rmSync(join(this.#card, name));
    },
    'save as': async () => {
      // The story grows with each step, so the number in the name never comes twice and no earlier
      // file is chosen again: the fourth entry may give “b4.pelliton”.
      const name = `${this.#any(['a', 'b', 'c'])}${this.story.length}.pelliton`;
      await this.#choose([join(this.#files, name)], 'Control+Shift+s');
    },
    save: async () => {
      await this.#press('Control+s');
      const name = this.#app.page.locator('#save-board-name');
      await name.waitFor({ timeout: 700 }).catch(() => {});
      // The name is asked for only in some cases. If no field shows within 0.7 seconds, the key
      // press was the whole act.
      if (!(await name.isVisible().catch(() => false))) return;
      await name.fill(`Board ${this.#count}`);
      const places = this.#app.page.locator('#save-board-place option');
      const most = await places.count();
      // Only the first two places are drawn from, and with a single one the choice is left as it
      // is.
      if (most > 1) await this.#app.page.locator('#save-board-place').selectOption({ index: this.#any([0, 1]) });
      await this.#press('Enter');
      await wait(1500);
    },
    new: async () => {
      await this.#press('Control+n');
      await wait(700);
    },
    'open file': async () => {
      const files = this.#openFiles();
      if (!files.length) return;
      await this.#choose([this.#any(files)], 'Control+o');
    },
    'open team board': async () => {
      await this.#call(`board.openLinkedBoard(${JSON.stringify(this.#any(this.#teamBoards))})`);
      await wait(400);
    },
    recover: async () => {
      await this.#call(`document.getElementById('recover-board').click()`);
      const entry = this.#app.page.locator('.recoveries button').first();
      await entry.click({ timeout: 1000 }).catch(() => {});
      await wait(700);
      await this.#press('Escape');
    },
    'the open file goes': async () => {
      const file = await this.#own();
      // `#found` doesn't look at this place either, so what the file held has to turn up
      // elsewhere. A file moved away earlier is replaced.
      if (file) renameSync(file, join(this.#folder, 'away'));
    },
    'the open file is written over': async () => {
      const file = await this.#own();
      const other = this.#openFiles().find((each) => each !== file);
      // This needs a second file. The open one then has the other's content, and its own must
      // survive somewhere else.
      if (file && other) cpSync(other, file);
    },
    'the right goes': async () => this.#setRole(this.#any(this.#teamBoards), this.#any(['viewer', null])),
    'the right comes': async () => {
      for (const id of this.#teamBoards) this.#setRole(id, 'editor');
    },
    'a backup': async () => {
      // The port is kept so that the service comes back at the address that the running
      // application knows. It is stopped before the copy is made, so nothing is written meanwhile.
      const port = Number(new URL(this.#service.origin).port);
      await this.#service.stop();
      this.#backup = join(this.#folder, 'backup');
      // Copying into an older backup would leave behind files that the service no longer has.
      rmSync(this.#backup, { recursive: true, force: true });
      cpSync(this.#data, this.#backup, { recursive: true });
      this.#service = await startTestService({ folder: this.#data, port });
    },
    'the backup is restored': async () => {
      if (!this.#backup) return;
      const port = Number(new URL(this.#service.origin).port);
      await this.#service.stop();
      rmSync(this.#data, { recursive: true });
      renameSync(this.#backup, this.#data);
      // The folder has just been moved, so a second restore without a new backup must do nothing.
      this.#backup = undefined;
      this.#service = await startTestService({ folder: this.#data, port });
      await wait(1500);
    },
    host: async () => {
      await this.#call(`document.getElementById('collaborate').click()`);
      await this.#app.page.fill('#collab-name', 'Ilse', { timeout: 1000 }).catch(() => {});
      await this.#call(`document.getElementById('collab-host').click()`);
      await wait(1500);
      const choice = this.#app.page.getByRole('button', { name: this.#any(['Go on', 'Share it anew']), exact: true });
      await choice.click({ timeout: 300 }).catch(() => {});
      await wait(1000);
      await this.#closeDialogs();
    },
    'leave the host': async () => {
      await this.#call(`document.getElementById('collab-leave').click()`);
      await wait(1500);
      await this.#closeDialogs();
    },
    rejoin: async () => {
      await this.#call(`document.getElementById('collab-resume').click()`);
      await wait(2000);
      await this.#closeDialogs();
    },
    'kill and start': async () => {
      const last = this.#any(['new', 'open file', 'open team board', 'save', 'nothing']);
      this.story.push(`  during “${last}”`);
      // Not awaited, so that the kill falls somewhere within the act, up to 1.5 seconds after its
      // beginning. “nothing” is no key here and gives undefined, which means a kill at rest.
      const work = this.#acts[last]?.().catch(() => {});
      await wait(this.#random() * 1500);
      this.#app.core.kill('SIGKILL');
      await this.#app.ended;
      // An act that is still under way reads `#app` again after each wait and would go on in the
      // new application. So it gets up to three seconds to run out before `#begin`.
      await Promise.race([work, wait(3000)]);
      await wait(300);
      await this.#begin();
    },
    'close and start': async () => {
      await this.#call(`document.getElementById('close').click()`);
      // The application may stay open, for instance if a question was answered with a refusal.
      // After eight seconds the walk then goes on with the same one.
      const isClosed = await Promise.race([this.#app.ended.then(() => true), wait(8000, false)]);
      if (isClosed) await this.#begin();
    },
  };

  #closeDialogs = (): Promise<unknown> =>
    this.#call(`for (const dialog of document.querySelectorAll('dialog[open]')) dialog.close('cancel')`);

  /** The file of the board that shows, if it is one of the user's. */
  async #own(): Promise<string | undefined> {
    const title = await this.#app.page.title().catch(() => '');
    // The title has to contain the bare file name. The slice cuts off the folder and the separator
    // after it.
    return this.#openFiles().find((file) => title.includes(file.slice(this.#files.length + 1)));
  }

  /** What somebody finds who looks for it, by where it is. */
  async #found(): Promise<Map<string, string>> {
    // A picture that shows may have no file any more: what counts is the copy that goes on without it.
    const found = new Map([['the canvas', await this.#texts()]]);
    // `has` tells whether the picture behind an asset id is really there. Files use the default,
    // which accepts each item.
    const add = (where: string, scene: object | undefined, has = (_: string): boolean => true): void => {
      const items = (scene as Scene | undefined)?.items ?? [];
      // A note saying that something isn't in this copy doesn't count, or its text could pass for
      // the thing itself. Items of other types count only if `has` accepts their asset.
      const here = items.filter(({ type, assetId = '', text }) =>
        type === 'note' ? !text?.includes('isn’t in this copy') : has(assetId),
      );
      found.set(where, JSON.stringify(here));
    };
    const copies = join(this.#profile, 'local-recoveries');
    if (existsSync(copies) && (await this.#app.page.isVisible('#welcome-recover')))
      for (const name of readdirSync(copies)) this.#shown.add(name);
    const folders = [this.#files, ...['.', 'My boards', 'local-recoveries'].map((name) => join(this.#profile, name))];
    for (const folder of folders)
      for (const name of existsSync(folder) ? readdirSync(folder) : []) {
        if (!name.endsWith('.pelliton') || name === 'shared-own.pelliton') continue;
        const path = join(folder, name);
        const label = name.split(' - recovered ')[0]!;
        // “Lamps - recovered x.pelliton” has the label “Lamps”. Such a copy counts if its name was
        // on offer at a start or if a toast said that “Lamps” is kept.
        const isTold = this.#shown.has(name) || this.#told.includes(`“${label}” is kept`);
        if (folder.endsWith('local-recoveries') && !isTold) continue;
        // An archive that can't be opened counts as empty and doesn't end the search.
        const scene = await openArchive(path, join(this.#folder, 'unpacked'), async () => ({}) as never).catch(
          () => undefined,
        );
        add(path, scene);
      }
    const { store } = this.#service.service;
    const cache = join(this.#profile, 'team-board-cache');
    for (const { id } of store.all<{ id: string }>('SELECT id FROM boards')) {
      // A row without a file means that the service knows of the picture but doesn't hold it, so
      // items that show it don't count for the team board.
      const held = store.all<{ id: string }>('SELECT id FROM board_media WHERE board = ? AND file IS NOT NULL', id);
      const ids = new Set(held.map((medium) => medium.id));
      add(`the team board ${id}`, liveStore(this.#service.service).find(id)?.board, (each) => ids.has(each));
      const copy = await readLiveCopy(cache, this.#member.id, id);
      add(`its copy ${id}`, copy?.scene, (each) => !!copy?.assets.some((medium) => medium.id === each));
    }
    // What the service lacks waits here, or is offered when the board is opened.
    for (const name of existsSync(cache) ? readdirSync(cache, { recursive: true }).map(String) : []) {
      if (!name.endsWith('.live-pending.json')) continue;
      const { operations, media = [] } = JSON.parse(readFileSync(join(cache, name), 'utf8'));
      const waiting = [...operations.flatMap(({ assets }: { assets: object[] }) => assets), ...media];
      // Only media whose file still exists are counted as waiting; a path that leads nowhere adds
      // no id.
      const there = new Set(waiting.flatMap(({ id, path }) => (existsSync(path) ? id : [])));
      const changes: Change[] = operations.flatMap(({ changes }: { changes: Change[] }) => changes);
      // A change that creates an item with an asset counts only if that asset is there. All other
      // changes count as they are.
      const whole = changes.filter(({ create }) => !create?.['assetId'] || there.has(create['assetId']));
      found.set(name, JSON.stringify(whole));
    }
    return found;
  }

  async step(): Promise<void> {
    const names = Object.keys(this.#acts);
    // Writing gets 35 % for itself and its share of the rest. With 20 acts that is 0.35 + 0.65 /
    // 20, or about 38 %.
    const name = this.#random() < 0.35 ? 'write' : this.#any(names);
    this.story.push(name);
    await this.#acts[name]!();
    await wait(200);
  }

  /** Answers what is nowhere any more. */
  async lost(): Promise<string[]> {
    const look = async (): Promise<string[]> => {
      const all = [...(await this.#found()).values()].join(' ');
      return [...this.#words].filter((word) => !all.includes(word));
    };
    let lost = await look();
    // Saving goes on in the background, so something missing at first may just be on its way. It
    // is lost only if up to eight more looks, half a second apart, don't find it either.
    for (let times = 0; times < 8 && lost.length; times++) {
      await wait(500);
      lost = await look();
    }
    return lost;
  }
}

/** Takes a walk of so many steps. Answers its story up to where something was lost, if it was. */
export async function walkBoards(seed: number, steps: number): Promise<string | undefined> {
  const walk = new Walk(seed);
  await walk.start();
  try {
    for (let at = 0; at < steps; at++) {
      await walk.step();
      const lost = await walk.lost();
      // Checked after each step, so the story ends with the one that lost something.
      if (lost.length) return `${seed}: lost ${lost.join(', ')}\n${walk.story.join('\n')}`;
    }
    return undefined;
  } finally {
    // Runs after a loss or an error too. Its own failure is swallowed so that it can't hide the
    // result.
    await walk.stop().catch(() => {});
  }
}
