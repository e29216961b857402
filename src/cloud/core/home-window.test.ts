/*
 * Drives `homeWindow` with fake windows, where the set `open` holds those not yet destroyed, the
 * parent included.
 */
import { expect, test, vi } from 'vitest';
import type { Host, HostWindow } from '../../platform/host.ts';
import { type HomeWindowOptions, homeWindow } from './home-window.ts';

test('Home opens again after the user has closed it while it went to the service', async () => {
  const open = new Set<HostWindow>();
  const makeWindow = () => {
    const window = {
      bounds: async () => ({ w: 1280, h: 720 }),
      on: () => () => {},
      shown: () => 'home',
      destroy: async () => void open.delete(window),
    } as unknown as HostWindow;
    open.add(window);
    return window;
  };
  const host = { open: vi.fn<Host['open']>(async () => makeWindow()) };
  const origin = 'http://127.0.0.1:43190';
  const parent = makeWindow();
  const home = homeWindow({
    host,
    parent: () => parent,
    background: () => '#fff',
    address: { expected: () => origin, origin: async () => origin },
  } as Partial<HomeWindowOptions> as HomeWindowOptions);

  await home.show('home');
  // Home was opened without a site, so `visit` must replace its window. This makes opening the new
  // one fail, after which the old one is still destroyed and only the parent is left.
  host.open.mockRejectedValueOnce(new Error('The window has closed.'));
  await expect(home.visit('/boards')).rejects.toThrow('closed');
  expect([...open]).toEqual([parent]);
  // True means a new window: the failed opening was forgotten, or `show` would have failed with it
  // again.
  expect(await home.show('home')).toBe(true);
});
