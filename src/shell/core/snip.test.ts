/*
 * Runs a snip on a fake screen and board and cancels it during the capture, to show that the board
 * comes back.
 */
import { tmpdir } from 'node:os';
import { expect, test } from 'vitest';
import type { Host, HostWindow } from '../../platform/host.ts';
import { setupSnipping } from './snip.ts';

test('Escape ends a snip for which there is no window yet', async () => {
  const done: string[] = [];
  let press = () => {};
  const screen: Partial<Host['screen']> = {
    requireCapture: async () => {},
    displays: async () => [],
    // The picture takes its time.
    async capture() {
      // Escape arrives while the capture is pending. That promise never settles, so only the
      // cancel can end the race in select.
      press();
      return new Promise(() => {});
    },
    onEscape(pressed) {
      press = pressed;
      return () => done.push('left');
    },
  };
  const open = async () => Promise.reject(new Error('It has a window.'));
  const board: Partial<HostWindow> = {
    isOpen: () => true,
    isVisible: () => true,
    hide: async () => void done.push('hidden'),
    show: async () => void done.push('shown'),
  };
  const snip = setupSnipping({ open, screen } as unknown as Host, tmpdir());
  expect(await snip(board as HostWindow)).toBeNull();
  // Escape is given back before the board shows again.
  expect(done).toEqual(['hidden', 'left', 'shown']);
});
