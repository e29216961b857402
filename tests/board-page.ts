// The board's whole page in a headless browser, with a core that answers everything with nothing: for tests of
// what is drawn, typed and dragged on the board.
//
//   declare const scene: typeof import('../board/scene.ts');
//   const page = await openBoard(import.meta.url, { scene: '../board/scene.ts' });
//   await showBoard(page, { items: [item('a')] });
//
// After each test, every edit it made must have left a board that can be saved.

import { readFile } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Page } from 'playwright-core';
import { afterEach, expect } from 'vitest';
import type { Scene } from '../src/model/scene.ts';
import { board } from '../src/model/small-scene.ts';
import { openPage, type PageOptions } from './page.ts';

const folder = resolve(dirname(fileURLToPath(import.meta.url)), '../src/canvas/page');

declare const boardStart: typeof import('../src/canvas/page/start.ts');
declare const boardScene: typeof import('../src/canvas/page/board/scene.ts');
declare const boardEdits: typeof import('../src/canvas/page/board/edits.ts');
declare const boardCamera: typeof import('../src/canvas/page/board/camera.ts');
declare const boardLaw: typeof import('../src/model/scene-validation.ts');
declare const refused: string[];

export async function openBoard(
  test: string,
  modules: Record<string, string>,
  options: Pick<PageOptions, 'size'> = {},
): Promise<Page> {
  const page = await openPage(
    test,
    {
      boardStart: join(folder, 'start.ts'),
      boardScene: join(folder, 'board/scene.ts'),
      boardEdits: join(folder, 'board/edits.ts'),
      boardCamera: join(folder, 'board/camera.ts'),
      boardLaw: join(folder, '../../model/scene-validation.ts'),
      ...modules,
    },
    { ...options, markup: await markup('board.html'), style: join(folder, 'board.css'), before: emptyCore },
  );
  await page.evaluate(() => {
    boardStart.start();
    boardEdits.boardChanged.hear(() => {
      try {
        boardLaw.validateScene(boardScene.scene);
      } catch (error) {
        refused.push(String(error));
      }
    });
  });
  afterEach(async () =>
    expect(await page.evaluate(() => refused.splice(0)), 'boards that could not be saved').toEqual([]),
  );
  return page;
}

export const showBoard = (page: Page, records: Partial<Scene>): Promise<void> =>
  page.evaluate((scene) => {
    boardScene.replaceScene(scene, 'Board');
    boardCamera.applyCamera();
  }, board(records));

function emptyCore(): void {
  const answer = (name: string) => (name.startsWith('on') ? () => () => {} : async () => ({ ok: true, value: null }));
  Object.assign(window, {
    board: new Proxy({}, { get: (_, name) => answer(String(name)) }),
    refused: [],
  });
}

/** The page's body with all that it includes. */
async function markup(file: string): Promise<string> {
  const text = await readFile(join(folder, file), 'utf8');
  const parts = (/<body[^>]*>(.*)<\/body>/s.exec(text)?.[1] ?? text).split(/<!-- include (\S+) -->/);
  for (let i = 1; i < parts.length; i += 2) parts[i] = await markup(join(dirname(file), parts[i]!));
  return parts.join('').replace(/<iframe.*?<\/iframe>/gs, '');
}
