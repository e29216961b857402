import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { expect, test } from 'vitest';
import { Surfaces } from './surfaces.ts';
import type { X11 } from './x11.ts';

test("a file dialog belongs over its window, and a later program with the dialog's number does not", () => {
  let opened = (_window: number, _process: number): void => {};
  const over: number[][] = [];
  const x11 = { watch: (open: typeof opened) => (opened = open), putOver: (...both: number[]) => over.push(both) };
  const surfaces = new Surfaces(x11 as unknown as X11, false, () => 1);
  const dialog = Object.assign(new EventEmitter(), { pid: 40 });
  surfaces.adopt(dialog as unknown as ChildProcess, 7);
  opened(100, 40);
  dialog.emit('exit');
  opened(101, 40);
  expect(over).toEqual([[100, 7]]);
});
