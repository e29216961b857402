// Goes through what src/platform asks of Windows, and says for each whether it is so. `npm run try-windows` runs it under
// Wine, with a window that behaves like the browser's; on Windows itself: node tests/windows/trial.ts <browser>

import { spawn } from 'node:child_process';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { copyFile, readCopiedFiles } from '../../src/platform/copied-files.ts';
import { Windows } from '../../src/platform/windows.ts';

const [, , browser] = process.argv;
const windows = new Windows();
const standIn = join(import.meta.dirname, 'stand-in.ts');
const green = '80c080';
const orange = 'e08040';

async function open(title: string, colour: string, parent?: number) {
  const page = `data:text/html,<title>${title}</title><body bgcolor=${colour}>`;
  const folder = mkdtempSync(join(tmpdir(), 'windows-trial-'));
  // The window covers 200 to 901 across and 150 to 600 down, so the point 550, 400 that `middle`
  // reads lies inside it.
  const place = ['--window-position=200,150', '--window-size=701,450', '--force-device-scale-factor=1'];
  // Swaps the first and last pair of digits: 'e08040' becomes '4080e0', while '80c080' stays as it
  // is.
  const blueFirst = colour.replace(/(..)(..)(..)/, '$3$2$1');
  const program = browser
    ? spawn(browser, [`--app=${page}`, `--user-data-dir=${folder}`, '--no-first-run', ...place], { stdio: 'ignore' })
    : spawn(process.execPath, [standIn, title, blueFirst], { stdio: 'ignore' });
  const window = await windows.next(() => program.pid, parent ? { parent } : {});
  // The later checks build on these windows, so a missing one ends the trial instead of counting
  // as one failure.
  if (!window) throw new Error(`${title} showed no window.`);
  await wait(browser ? 3000 : 500);
  return { program, window };
}

let failures = 0;
async function see(what: string, isSo: () => boolean | Promise<boolean>): Promise<void> {
  // The screen needs a moment to show what the call before has changed.
  await wait(500);
  const works = await isSo();
  if (!works) failures++;
  console.log(works ? 'works' : 'FAILS', what);
}
const middle = () => windows.picture(550, 400, 1, 1).toString('hex');

const board = await open('Board', green);
await see('a picture of the screen', () => middle() === green);
windows.hide(board.window);
await see('hiding, as during a snip', () => middle() !== green);
windows.show(board.window);
await see('showing', () => middle() === green);

/**
 * It opens at the same place as the first, so the colour of one point tells which lies in front.
 */
const other = await open('Other', orange);
await see('a second window covers the first', () => middle() === orange);
windows.above(board.window, true);
await see('on top', () => middle() === green);
windows.above(board.window, false);
// Raising and lowering the other window brings it forward among the ordinary ones. If the board
// were still kept on top, the point would stay green.
windows.above(other.window, true);
windows.above(other.window, false);
await see('no longer on top', () => middle() === orange);
other.program.kill();

const dialog = await open('Dialog', orange, board.window);
await see('a dialog over its parent', () => middle() === orange);
dialog.program.kill();
board.program.kill();

// `every` is also true of an empty list, hence the separate look at the length.
await see('each screen', () => windows.screens().every(([, , w, h]) => w > 0 && h > 0) && !!windows.screens().length);
/**
 * The space, the ampersand and the letters beyond ASCII must survive the way through the clipboard
 * unchanged.
 */
const file = join(mkdtempSync(join(tmpdir(), 'windows-trial-')), 'Küste & 海.png');
writeFileSync(file, '');
await copyFile(file);
await see('copied files', async () => (await readCopiedFiles()).join() === file);
process.exit(failures ? 1 : 0);
