// The board's page as a whole, in a browser without the application around it: boards are put on it in one line
// and read back in one, and every change that is committed is checked against what a board may be.
//
//   const board = await openBoard();
//   await board.show('a300,300 b500,300');
//   await board.drag('a', 40, 0);
//   expect(await board.text()).toBe('b500,300 a340,300');

import type { Page } from 'playwright-core';
import { beforeEach } from 'vitest';
// @ts-expect-error: the build is plain JavaScript, so that a fresh clone can run it.
import { pageMarkup } from '../scripts/build.mjs';
import type { Scene } from '../src/model/scene.ts';
import { openPage, prepare } from './page.ts';

declare const pageStart: typeof import('../src/shell/page/start.ts');
declare const pageParts: typeof import('../src/page/later.ts');
declare const boardScene: typeof import('../src/canvas/page/board/scene.ts');
declare const boardEdits: typeof import('../src/canvas/page/board/edits.ts');
declare const boardHistory: typeof import('../src/canvas/page/board/history.ts');
declare const boardCamera: typeof import('../src/canvas/page/board/camera.ts');
declare const notation: typeof import('./notation.ts');
declare const validation: typeof import('../src/model/scene-validation.ts');

const modules = {
  pageStart: '../src/shell/page/start.ts',
  pageParts: '../src/page/later.ts',
  boardScene: '../src/canvas/page/board/scene.ts',
  boardEdits: '../src/canvas/page/board/edits.ts',
  boardHistory: '../src/canvas/page/board/history.ts',
  boardCamera: '../src/canvas/page/board/camera.ts',
  notation: './notation.ts',
  validation: '../src/model/scene-validation.ts',
};

export class BoardPage {
  readonly page: Page;
  /** What the page reported, or what a commit left that a board may not be. */
  readonly faults: string[] = [];

  constructor(page: Page) {
    this.page = page;
    page.on('pageerror', (error) => this.faults.push(error.message));
    page.on('console', (message) => message.type() === 'error' && this.faults.push(message.text()));
  }

  /** Opens a board: a line of notation, or records. */
  async show(board: string | Partial<Scene>): Promise<void> {
    await this.page.evaluate((given) => {
      const scene = typeof given === 'string' ? notation.scene(given) : { ...notation.scene(''), ...given };
      boardScene.replaceScene(scene, 'Board');
      boardCamera.applyCamera();
    }, board);
    await this.frame();
  }

  text = (): Promise<string> => this.page.evaluate(() => notation.text(boardScene.scene));
  scene = (): Promise<Scene> => this.page.evaluate(() => boardScene.scene);

  /** Where the name, which is written from right to left, stands among other words: how often whole, and where it is not. */
  async among(name: string): Promise<{ whole: number; broken: string[] }> {
    const texts = await this.page.evaluate(() =>
      [...document.querySelectorAll('*')].flatMap((element) => [
        ...['title', 'aria-label', 'placeholder'].map((attribute) => element.getAttribute(attribute) ?? ''),
        ...[...element.childNodes].map((node) => (node instanceof Text ? node.data : '')),
      ]),
    );
    const found = [...new Set(texts)].filter((text) => text.includes(name) && text !== name);
    const broken = found.filter((text) => text.replaceAll(`\u2068${name}\u2069`, '').includes(name));
    return { whole: found.length - broken.length, broken };
  }

  /** Waits until what was asked for has been drawn. */
  async frame(): Promise<void> {
    await this.page.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))));
  }

  /** Where a board point lies on the screen. */
  at = (x: number, y: number): Promise<{ x: number; y: number }> =>
    this.page.evaluate(
      ([x, y]) => {
        const camera = boardCamera.camera();
        const { viewport } = boardCamera;
        return { x: x! * camera.z + camera.x + viewport.x, y: y! * camera.z + camera.y + viewport.y };
      },
      [x, y],
    );

  /** Drags an item by its middle, or from one board point to another. */
  async drag(from: string | { x: number; y: number }, dx: number, dy: number, { shift = false } = {}): Promise<void> {
    const start = typeof from === 'string' ? await this.#middle(from) : from;
    const [a, b] = [await this.at(start.x, start.y), await this.at(start.x + dx, start.y + dy)];
    const { mouse, keyboard } = this.page;
    if (shift) await keyboard.down('Shift');
    await mouse.move(a.x, a.y);
    await mouse.down();
    await mouse.move((a.x + b.x) / 2, (a.y + b.y) / 2);
    await mouse.move(b.x, b.y);
    await mouse.up();
    if (shift) await keyboard.up('Shift');
    await this.frame();
  }

  async click(id: string): Promise<void> {
    const middle = await this.#middle(id);
    const { x, y } = await this.at(middle.x, middle.y);
    await this.page.mouse.click(x, y);
    await this.frame();
  }

  async #middle(id: string): Promise<{ x: number; y: number }> {
    const item = (await this.scene()).items.find((record) => record.id === id)!;
    return { x: item.x + item.w / 2, y: item.y + item.h / 2 };
  }
}

/** One for a test file; each of its tests begins without faults. `more` are modules to reach, by paths from this folder. */
export async function openBoard(more: Record<string, string> = {}): Promise<BoardPage> {
  const board = await openUncheckedBoard(more);
  beforeEach(() => {
    board.faults.length = 0;
  });
  await prepare(board.page, () => {
    boardEdits.boardChanged.hear(() => {
      try {
        validation.validateScene(JSON.parse(JSON.stringify(boardScene.scene)));
      } catch (error) {
        console.error(`A committed board can't be saved: ${(error as Error).message}`);
      }
    });
  });
  return board;
}

/** For measuring. */
export async function openUncheckedBoard(more: Record<string, string> = {}): Promise<BoardPage> {
  const page = await openPage(
    import.meta.url,
    { ...modules, ...more },
    {
      markup: await pageMarkup('board'),
      style: '../src/shell/page/board.css',
      before: standInBridge,
    },
  );
  const board = new BoardPage(page);
  await prepare(page, () => {
    pageStart.start();
    return pageParts.loadRest();
  });
  return board;
}

/** A core that only answers. */
export function standInBridge(): void {
  const values: Readonly<Record<string, unknown>> = {
    ...{ reviewShare: [], autosave: { path: null }, beyondRoom: {} },
    bugReport: { appVersion: '1', os: '', arch: '' },
  };
  const answer = (name: string) =>
    name.startsWith('on')
      ? () => () => {}
      : async () => (['theme', 'updates', 'memory'].includes(name) ? null : { ok: true, value: values[name] ?? null });
  Object.assign(globalThis, {
    board: new Proxy(
      {},
      { get: (_, name) => (typeof name === 'string' && name !== 'then' ? answer(name) : undefined) },
    ),
  });
}
