// The files of the assistant's page as they were built. What isn't among them is never read.

import { readdir, readFile } from 'node:fs/promises';
import { extname, join, relative, sep } from 'node:path';
import type { PageFiles } from './server.ts';

const types: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.woff2': 'font/woff2',
};

/**
 * The tree is listed once, so a file added later isn't found, while the bytes are read from the
 * disk at each request.
 */
export async function pageFiles(folder: string): Promise<PageFiles> {
  const found = await readdir(folder, { recursive: true, withFileTypes: true });
  const files = new Map(
    found.flatMap((entry) => {
      const file = join(entry.parentPath, entry.name);
      // Where `sep` is a backslash, `a\b.js` becomes `/a/b.js`, as an address has it.
      const path = `/${relative(folder, file).split(sep).join('/')}`;
      // An unlisted ending keeps a file out. The top `index.html` is known as `/` alone, not as
      // `/index.html`.
      return entry.isFile() && types[extname(file)] ? [[path === '/index.html' ? '/' : path, file] as const] : [];
    }),
  );
  return {
    async read(path) {
      const file = files.get(path);
      return file ? { type: types[extname(file)]!, bytes: await readFile(file) } : undefined;
    },
  };
}
