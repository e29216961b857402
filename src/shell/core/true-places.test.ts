/*
 * Bundles a small program with esbuild, runs it in a Node.js process of its own and checks the
 * places printed to stderr. The separate process is needed because printTruePlaces replaces
 * console.error and exits on an uncaught exception.
 */
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { afterAll, expect, test } from 'vitest';

const folder = mkdtempSync(join(tmpdir(), 'my home-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

const program = `import { printTruePlaces } from ${JSON.stringify(join(import.meta.dirname, 'true-places.ts'))};
printTruePlaces();
async function fire() {
  throw new Error('Cracked.', { cause: new Error('Too hot.') });
}
await fire().catch((error) => console.error('100%', error));
setTimeout(() => { throw new Error('Nobody waits.'); });
`;

test('an error is printed with the places in our sources, and without the folder where they lie', async () => {
  const source = join(folder, 'kiln.ts');
  const outfile = join(folder, 'dist/core/kiln.mjs');
  writeFileSync(source, program);
  const built = { bundle: true, platform: 'node', format: 'esm', minifyWhitespace: true, sourcemap: 'linked' } as const;
  await build({ ...built, entryPoints: [source], outfile });
  const { status, stderr } = spawnSync(process.execPath, [outfile], { encoding: 'utf8', env: {} });
  // The timer's error reaches the uncaughtException handler, which exits with 1.
  expect(status).toBe(1);
  expect(stderr).toMatch(/^100% Error: Cracked\.\n {4}at fire \(kiln\.ts:4:9\)\n/);
  expect(stderr.match(/kiln\.ts:\d+/g)).toEqual([4, 6, 4, 6, 7].map((line) => `kiln.ts:${line}`));
  expect(stderr).not.toContain('my');
});
