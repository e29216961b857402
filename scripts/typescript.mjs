// Runs a TypeScript program of this repository, bundled on the fly: Node.js 20 can't read it by itself.

import { readFileSync, rmSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { build } from 'esbuild';

const root = resolve(dirname(fileURLToPath(import.meta.url)), '..');

/** Modules find what lies beside them by their own address, which isn't that of the bundle. */
const ownAddress = {
  name: 'own-address',
  setup: ({ onLoad }) =>
    onLoad({ filter: /\.ts$/ }, ({ path }) => {
      const address = JSON.stringify(pathToFileURL(path).href);
      return { contents: readFileSync(path, 'utf8').replaceAll('import.meta.url', address), loader: 'ts' };
    }),
};

export async function runTypeScript(program) {
  const outfile = join(root, '.cache', `${program.replace(/\W/g, '-')}-${process.pid}.mjs`);
  await build({
    absWorkingDir: root,
    entryPoints: [program],
    outfile,
    bundle: true,
    platform: 'node',
    target: 'node20',
    format: 'esm',
    packages: 'external',
    logLevel: 'warning',
    sourcemap: 'inline',
    plugins: [ownAddress],
  });
  // Not sooner: programs may end the process themselves.
  process.once('exit', () => rmSync(outfile, { force: true }));
  return import(pathToFileURL(outfile));
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  await runTypeScript(process.argv[2]);
  process.exit();
}
