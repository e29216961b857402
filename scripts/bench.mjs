// npm run bench: prints what matters for speed, each row beside what it may be at most. With names, only the
// measurements whose file has one of them in its path:  npm run bench scene archives

import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { main, root, run, setUpBrowser, setUpPackages, setUpPrograms } from './setup.mjs';

const files = ['src', 'tests'].flatMap((folder) =>
  readdirSync(join(root, folder), { recursive: true }).map((file) => join(folder, file)),
);
const names = process.argv.slice(2);
const chosen = files
  .filter((file) => file.endsWith('.bench.ts') && (!names.length || names.some((name) => file.includes(name))))
  .sort();

await main(async () => {
  if (!chosen.length) throw new Error('No measurement has such a name.');
  setUpPackages();
  const { runTypeScript } = await import('./typescript.mjs');
  const { findBrowser } = await runTypeScript('src/platform/find-browser.ts');
  setUpBrowser(findBrowser);
  // Makes the films.
  if (process.platform === 'linux') setUpPrograms({ ffmpeg: 'ffmpeg' });
  let failed = false;
  for (const file of chosen) {
    console.log(`\n${file}`);
    // Each in a process of its own: what one leaves in memory must not slow down the next.
    if (!run(process.execPath, ['scripts/typescript.mjs', file])) failed = true;
  }
  if (failed) process.exit(1);
});
