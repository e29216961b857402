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

test('a first window that opened before anybody watched is found, and a noticed one is not taken again', async () => {
  const x11 = { watch: () => {}, dress: async () => {}, windowOf: async () => 5 };
  const surfaces = new Surfaces(x11 as unknown as X11, false, () => 1);
  const first = surfaces.expect({ frame: false });
  const looks = [surfaces.findFirst(), surfaces.findFirst()];
  expect(await first).toBe(5);
  const second = surfaces.expect({ frame: false });
  await Promise.all(looks);
  expect(await Promise.race([second, 'none yet'])).toBe('none yet');
});
