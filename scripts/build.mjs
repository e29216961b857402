// Builds the application into dist/: the core and its workers for Node, and each page as one document with
// one script and one style sheet. Markup stands beside its module and is joined here, because pages may not
// parse markup themselves: <!-- include ./panels/layers.html --> is replaced by that file.

import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';

const root = resolve(dirname(fileURLToPath(import.meta.url)), '..');

/** Scripts that run in Node, by their place in dist/. */
const core = {
  'core/main': 'src/shell/core/main.ts',
};

/** Pages by name: a folder and the stem of its .html, .ts and .css. */
const pages = {
  board: 'src/canvas/page/board',
};

async function markup(file) {
  const text = await readFile(file, 'utf8');
  const parts = text.split(/[ \t]*<!-- include (\S+) -->\n?/);
  for (let i = 1; i < parts.length; i += 2) parts[i] = await markup(join(dirname(file), parts[i]));
  return parts.join('');
}

const shared = { bundle: true, absWorkingDir: root, logLevel: 'warning', sourcemap: 'linked', legalComments: 'none' };

export async function buildAll() {
  await rm(join(root, 'dist'), { recursive: true, force: true });
  await Promise.all([
    build({
      ...shared,
      entryPoints: core,
      outdir: 'dist',
      platform: 'node',
      target: 'node20',
      format: 'esm',
      packages: 'external',
    }),
    build({
      ...shared,
      entryPoints: Object.fromEntries(
        Object.entries(pages).flatMap(([name, stem]) => [
          [`pages/${name}/page`, `${stem}.ts`],
          [`pages/${name}/style`, `${stem}.css`],
        ]),
      ),
      outdir: 'dist',
      platform: 'browser',
      target: 'chrome120',
      format: 'esm',
      loader: { '.svg': 'dataurl', '.woff2': 'file' },
      assetNames: 'pages/fonts/[name]-[hash]',
    }),
    ...Object.entries(pages).map(async ([name, stem]) => {
      await mkdir(join(root, 'dist/pages', name), { recursive: true });
      await writeFile(join(root, 'dist/pages', name, 'index.html'), await markup(join(root, `${stem}.html`)));
    }),
  ]);
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await buildAll();
