// Has three people work on one live board while everything fails that can, and somebody walk through his boards at random. Then
// kills the running application again and again, and checks what is left:  npm run torture -- 100

import { realpathSync } from 'node:fs';
import { join } from 'node:path';
import { buildWhatChanged, root } from './setup.mjs';
import { runTypeScript } from './typescript.mjs';

const times = Number(process.argv[2] ?? 100);
const { tortureLive } = await runTypeScript('tests/live-torture.ts');
await tortureLive(times);
console.log(`Three people came to the same board ${times} times.`);

// The build that newer ones take the place of.
buildWhatChanged();
process.env.QUILLFEN_BUILD = realpathSync(join(root, 'dist'));
const { walkBoards } = await runTypeScript('tests/copies-walk.ts');
const walks = Math.ceil(times / 10);
for (let seed = 0; seed < walks; seed++) {
  const story = await walkBoards(Math.floor(Math.random() * 1e6), 25);
  if (!story) continue;
  console.log(story);
  process.exit(1);
}
console.log(`Somebody found every word again after ${walks} walks through his boards.`);

const { torture, clearTorture } = await runTypeScript('tests/torture.ts');
const faults = await torture(times, console.log, ['core', 'browser', 'worker', 'line', 'build']);
await clearTorture();
console.log(faults.length ? `${faults.length} rounds lost something.` : 'Nothing was lost.');
process.exit(faults.length ? 1 : 0);
