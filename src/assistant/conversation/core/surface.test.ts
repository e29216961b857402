/*
 * Drives the surface through its routes, with plain objects in place of the host's windows. Those
 * count how often they are shown and answer for their page with what the test has put into `all`.
 * Since `all` is read at each call, a test can change the account, the page's answer or its
 * loading while a window is open. The results are read from the routes' answers, from the list of
 * news told, and from the windows themselves.
 */
import { expect, test, vi } from 'vitest';
import type { HostWindow, WindowOptions } from '../../../platform/host.ts';
import { createSurface } from './surface.ts';

const view = { current: 'c1', draft: 'Sort the' };

function start() {
  const told: string[] = [];
  // The draft differs from the one in `view`, so a test can tell what the page left from what was
  // handed to it.
  const all = { owner: 'mara', left: { ...view, draft: 'Sort the fabrics' } as object | undefined, fails: false };
  const windows: (HostWindow & { say(news: string): void; shown: () => number })[] = [];
  const open = async (options: Pick<WindowOptions, 'begin'>) => {
    const listeners = new Map<string, () => void>();
    let [isOpen, shows] = [true, 0];
    const window = {
      isOpen: () => isOpen,
      load: async () => {
        if (all.fails) throw new Error('The page could not be reached.');
      },
      evaluate: async (script: string) => {
        // Just the script that asks for a snapshot gets an answer. With nothing in `left` it
        // throws, like a page that can't be left yet.
        if (!script.includes('snapshot')) return undefined;
        if (!all.left) throw new Error('An attachment is still preparing.');
        return all.left;
      },
      show: async () => void shows++,
      // Tells the listener for `closed`, so the surface hears of a window's end whether it caused
      // it or not.
      destroy: async () => {
        isOpen = false;
        listeners.get('closed')?.();
      },
      on: (news: string, listener: () => void) => void listeners.set(news, listener),
      say: (news: string) => listeners.get(news)?.(),
      shown: () => shows,
    } as unknown as (typeof windows)[number];
    // Kept before `begin` runs, so a test can also look at a window whose page failed to load.
    windows.push(window);
    await options.begin?.(window);
    return window;
  };
  const surface = createSurface({
    host: { open: open as never },
    getWindow: () => ({ show: async () => {} }) as unknown as HostWindow,
    getOwner: async () => all.owner,
    tell: (news) => told.push(news.surface),
    url: () => 'http://127.0.0.1:9/#secret',
  });
  return { surface, told, all, windows };
}

test('the conversation takes what is half written along, to its window and back', async () => {
  const { surface, told, windows } = start();
  await surface.route('mara', { action: 'popout', view });
  // The view is handed over once: the same question right after it says that there is a window,
  // without a view.
  expect(await surface.route('mara', { action: 'state' })).toEqual({ view, detached: true });
  expect(await surface.route('mara', { action: 'state' })).toEqual({ detached: true });
  // A second popout shows the window that is there: one window, shown twice, and no further news.
  await surface.route('mara', { action: 'popout', view });
  expect([windows.length, windows[0]!.shown(), told]).toEqual([1, 2, ['popout']]);

  // The answer is false although the window is gone afterwards: the surface has fetched the page's
  // view and destroyed the window itself.
  expect(await windows[0]!.beforeClose!()).toBe(false);
  expect([windows[0]!.isOpen(), told, await surface.focus()]).toEqual([false, ['popout', 'dock'], false]);
  const back = await surface.route('mara', { action: 'state' });
  // The longer draft, as the page had it on closing, not the one it was opened with.
  expect(back).toEqual({ view: { ...view, draft: 'Sort the fabrics' }, detached: false });
});

test('a window stays while its page can not leave, unless that does nothing any more', async () => {
  const { surface, told, all, windows } = start();
  await surface.route('mara', { action: 'popout', view });
  // The page now refuses its snapshot. The window stays open and is shown a second time, and no
  // `dock` is told.
  all.left = undefined;
  await windows[0]!.beforeClose!();
  expect([windows[0]!.isOpen(), windows[0]!.shown(), told]).toEqual([true, 2, ['popout']]);
  // The page still gives no snapshot, but after a crash there is nothing to wait for, so the same
  // call now closes the window.
  windows[0]!.say('crashed');
  await windows[0]!.beforeClose!();
  expect([windows[0]!.isOpen(), told]).toEqual([false, ['popout', 'dock']]);
});

test('nothing of one account is handed to the next', async () => {
  const { surface, all, windows } = start();
  await surface.route('mara', { action: 'popout', view });
  // The account changes while the window is open. What its page leaves on closing belongs to the
  // first account, and the next one must not get it.
  all.owner = 'ilse';
  await windows[0]!.beforeClose!();
  expect(await surface.route('ilse', { action: 'state' })).toEqual({ detached: false });
  await surface.route('ilse', { action: 'popout', view });
  // Here the other account merely asks for the state, and that already closes the window opened
  // for `ilse`.
  expect(await surface.route('mara', { action: 'state' })).toEqual({ detached: false });
  expect(windows[1]!.isOpen()).toBe(false);

  await surface.route('mara', { action: 'popout', view });
  // Keeping for the same account changes nothing; keeping for nobody closes the window and leaves
  // no view behind, even for the same account later.
  await surface.keepFor('mara');
  expect(windows[2]!.isOpen()).toBe(true);
  // She has signed out.
  await surface.keepFor(undefined);
  expect(windows[2]!.isOpen()).toBe(false);
  expect(await surface.route('mara', { action: 'state' })).toEqual({ detached: false });
});

test('what can not be moved stays where it is', async () => {
  const { surface, told, all, windows } = start();
  const tooLarge = 'Assistant view is too large to move. Remove an attachment first.';
  // A missing view is refused with the same words as one that is too large. Neither opens a
  // window, so the first in the list below is the one whose page fails.
  for (const given of [undefined, { draft: 'x'.repeat(32_000_000) }])
    await expect(surface.route('mara', { action: 'popout', view: given as never })).rejects.toThrow(tooLarge);
  await expect(surface.route('mara', { action: 'fly' } as never)).rejects.toThrow('Unknown Assistant window action.');
  all.fails = true;
  await expect(surface.route('mara', { action: 'popout', view })).rejects.toThrow('could not be reached');
  // The window that couldn't load is destroyed, and since nothing moved, nothing is told.
  expect([windows[0]!.isOpen(), told]).toEqual([false, []]);
  all.fails = false;
  await surface.route('mara', { action: 'popout', view });
  await surface.route('mara', { action: 'dock', view });
  // Waits for the news instead of expecting it at once, so the test doesn't depend on `dock` being
  // told before the route answers.
  await vi.waitFor(() => expect(told).toEqual(['popout', 'dock']));
});
