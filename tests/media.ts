// Media files for page tests, served as the application serves them: a page loads tests/media/clip.mp4 from
// 'pelmedia://asset/clip.mp4' through `loadable`.

import { readFile } from 'node:fs/promises';
import { extname } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Page } from 'playwright-core';
import { prepare } from './page.ts';

const types: Record<string, string> = {
  '.mp4': 'video/mp4',
  '.gif': 'image/gif',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
};

/** `made` are files that only this test has. */
export async function serveMedia(page: Page, made: Record<string, Buffer> = {}): Promise<void> {
  await prepare(page, () => Object.assign(globalThis, { __quillfenSecret: 'test' }));
  await page.route('http://pelmedia.localhost/**', async (route) => {
    const name = new URL(route.request().url()).pathname.replace(/^.*\//, '');
    const path = fileURLToPath(new URL(`./media/${name}`, import.meta.url));
    const bytes = made[name] ?? (await readFile(path).catch(() => undefined));
    if (!bytes) return route.fulfill({ status: 404 });
    const [, from, to] = /^bytes=(\d+)-(\d*)$/.exec(route.request().headers()['range'] ?? '') ?? [];
    const start = Number(from ?? 0);
    const end = Math.min(bytes.length - 1, to ? Number(to) : Infinity, from ? start + 2 ** 20 : Infinity);
    await route.fulfill({
      status: from === undefined ? 200 : 206,
      headers: {
        'Access-Control-Allow-Origin': '*',
        'Accept-Ranges': 'bytes',
        'Content-Type': types[extname(name)] ?? 'application/octet-stream',
        ...(from !== undefined && { 'Content-Range': `bytes ${start}-${end}/${bytes.length}` }),
      },
      body: bytes.subarray(start, end + 1),
    });
  });
}
