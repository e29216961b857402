// Files on the clipboard, as the system's file manager copies and pastes them.

import { setTimeout as wait } from 'node:timers/promises';
import { runProgram } from './program.ts';

const limit = 6000;

/** Empty where the system can't tell. */
export async function readCopiedFiles(): Promise<string[]> {
  if (process.platform !== 'win32') return [];
  return onWindows(({ readFiles }) => readFiles()).catch((error) => {
    // Pictures and text can still be pasted.
    if (!isTold) console.error(`Copied files can't be read: ${error.message}`);
    isTold = true;
    return [];
  });
}
let isTold = false;

export async function copyFile(path: string): Promise<void> {
  if (process.platform === 'win32') return onWindows(({ writeFiles }) => writeFiles([path]));
  if (process.platform !== 'darwin') throw new Error('File clipboard is unavailable on this platform.');
  const script = `function run([path]) {
    ObjC.import('AppKit');
    const board = $.NSPasteboard.generalPasteboard;
    board.clearContents;
    if (!board.writeObjects($.NSArray.arrayWithObject($.NSURL.fileURLWithPath(path)))) throw new Error('Could not copy file');
  }`;
  const { code, errors } = await runProgram('/usr/bin/osascript', ['-l', 'JavaScript', '-e', script, path], {
    limit,
  }).catch((cause) => {
    throw cause.code === 'ETIMEDOUT' ? new Error('File copy timed out.', { cause }) : cause;
  });
  if (code) throw new Error(errors.trim() || 'Could not copy file.');
}

/** Another program may have the clipboard open for a moment. */
async function onWindows<T>(use: (clipboard: typeof import('./windows-clipboard.ts')) => T): Promise<T> {
  const clipboard = await import('./windows-clipboard.ts');
  for (let tries = 10; ; tries--) {
    try {
      return use(clipboard);
    } catch (error) {
      if (!tries) throw error;
      await wait(50);
    }
  }
}
