// Runs a TypeScript program of this repository, bundled on the fly: Node.js 20 can't read it by itself.

import { rmSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { build } from 'esbuild';

const root = resolve(dirname(fileURLToPath(import.meta.url)), '..');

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
  });
  // Not sooner: programs may end the process themselves.
  process.once('exit', () => rmSync(outfile, { force: true }));
  return import(pathToFileURL(outfile));
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  await runTypeScript(process.argv[2]);
  process.exit();
}
