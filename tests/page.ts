// Page modules in a real browser, without the application around them: one headless browser for a test file.
//
//   declare const camera: typeof import('./camera.ts');
//   const page = await openPage(import.meta.url, { camera: './camera.ts' }, { markup: '<div id="viewport"></div>' });
//   await prepare(page, () => camera.install());
//   test('…', async () => expect(await page.evaluate(() => camera.fit())).toBe(1));
//
// The page has the same address and policy as the application's own, so what the policy forbids fails here too. A test
// that failed is tried again on a fresh page.

import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { type Browser, chromium, type Page } from 'playwright-core';
import { afterAll, beforeEach } from 'vitest';
// @ts-expect-error: the build is plain JavaScript, so that a fresh clone can run it.
import { laterStyles, workers } from '../scripts/build.mjs';
import { findBrowser } from '../src/platform/find-browser.ts';
import { pagePolicy } from '../src/platform/server.ts';

export type PageOptions = {
  /** What stands in the body. */
  markup?: string;
  /** A style sheet beside the test. */
  style?: string;
  size?: { width: number; height: number };
  /** Runs before the modules do, to put a bridge object in their way, for example. */
  before?: () => void;
};

let browser: Promise<Browser> | undefined;
/** What each page was prepared with, in order. */
const preparations = new WeakMap<Page, (() => Promise<unknown>)[]>();

/** Opens a page with each module's exports under the name given to it. */
export async function openPage(
  test: string,
  modules: Record<string, string>,
  { markup = '', style, size = { width: 1360, height: 900 }, before }: PageOptions = {},
): Promise<Page> {
  const folder = dirname(fileURLToPath(test));
  const [script, css] = await Promise.all([bundle(folder, modules), style ? bundleStyle(resolve(folder, style)) : '']);
  const page = await (await openBrowser()).newPage({ viewport: size });
  page.on('pageerror', (error) => console.error(error));
  await page.route('http://board.localhost/**', async (route) => {
    const { pathname } = new URL(route.request().url());
    if (pathname === '/page.js') return route.fulfill({ contentType: 'text/javascript', body: script });
    if (pathname === '/style.css') return route.fulfill({ contentType: 'text/css', body: css });
    const worker: string | undefined = workers.board[pathname.slice(1, -3)];
    if (worker)
      return route.fulfill({
        contentType: 'text/javascript',
        body: await bundle(process.cwd(), { worker: `./${worker}` }),
      });
    const later: string | undefined = laterStyles.board[pathname.slice(1, -4)];
    if (later) return route.fulfill({ contentType: 'text/css', body: await bundleStyle(resolve(later)) });
    if (pathname.startsWith('/vendor/'))
      return route.fulfill({
        path: join('node_modules/pdfjs-dist', pathname.slice(8)),
        contentType: 'text/javascript',
      });
    if (pathname !== '/') return route.fulfill({ status: 404 });
    await route.fulfill({
      contentType: 'text/html',
      headers: { 'Content-Security-Policy': pagePolicy },
      body: `<!doctype html><html lang="en"><meta charset="utf-8"><link rel="stylesheet" href="style.css">
        <body>${markup}<script type="module" src="page.js"></script></body></html>`,
    });
  });
  if (before) await page.addInitScript(before);
  // What fails before the first test isn't tried again.
  await page.goto('http://board.localhost/', { timeout: 110_000 });
  preparations.set(page, []);
  // A bench tries nothing again.
  if (process.env['VITEST']) beforeEach(({ task }) => (task.result?.retryCount ? startAnew(page, size) : undefined));
  return page;
}

/** Runs in the page what all tests of a file need, now and on each fresh page. */
export async function prepare<Given>(page: Page, work: (given: Given) => unknown, given?: Given): Promise<void> {
  const run = (): Promise<unknown> => page.evaluate(work as (given: unknown) => unknown, given);
  preparations.get(page)!.push(run);
  await run();
}

/** An open dialog, a pressed button or a half-made change would make the test fail again. */
export async function startAnew(page: Page, size = page.viewportSize()!): Promise<void> {
  for (const button of ['left', 'middle', 'right'] as const) await page.mouse.up({ button });
  for (const key of ['Shift', 'Control', 'Alt']) await page.keyboard.up(key);
  await page.mouse.move(0, 0);
  await page.setViewportSize(size);
  await page.evaluate(() => localStorage.clear());
  await page.reload();
  for (const run of preparations.get(page)!) await run();
}

/** The one of this test file. */
export function openBrowser(): Promise<Browser> {
  browser ??= launch();
  return browser;
}

async function launch(): Promise<Browser> {
  const launched = await chromium.launch({ executablePath: findBrowser(), args: ['--disable-pinch'] });
  // A bench closes it by itself.
  if (process.env['VITEST']) afterAll(() => launched.close());
  return launched;
}

async function bundle(folder: string, modules: Record<string, string>): Promise<string> {
  const names = Object.keys(modules);
  const imports = names.map((name) => `import * as ${name} from ${JSON.stringify(modules[name])};`);
  const { outputFiles } = await build({
    stdin: {
      contents: `${imports.join('\n')}\nObject.assign(globalThis, { ${names.join(', ')} });`,
      resolveDir: folder,
    },
    bundle: true,
    write: false,
    format: 'esm',
    platform: 'browser',
    target: 'chrome120',
    loader: { '.svg': 'dataurl' },
    logLevel: 'warning',
    sourcemap: 'inline',
  });
  return outputFiles[0]!.text;
}

async function bundleStyle(file: string): Promise<string> {
  const { outputFiles } = await build({
    entryPoints: [file],
    bundle: true,
    write: false,
    loader: { '.svg': 'dataurl', '.woff2': 'empty', '.woff': 'empty' },
  });
  return outputFiles[0]!.text;
}
