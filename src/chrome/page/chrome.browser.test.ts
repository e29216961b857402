/*
 * Drives the real bars and menus in a browser page built from their own HTML and the board's
 * style. Listeners in the page write down pressed ids, changed values and requested colour modes,
 * and the tests read that log to see what a menu set off. One page serves all the tests, so a
 * window size, a class or a disabled button lasts until something changes it back.
 */
import { fileURLToPath } from 'node:url';
import { beforeEach, expect, test } from 'vitest';
// @ts-expect-error: the build is plain JavaScript, so that a fresh clone can run it.
import { markup } from '../../../scripts/build.mjs';
import { openPage, prepare } from '../../../tests/page.ts';

/**
 * Types only: openPage is given the module under this name, and the functions evaluated in the
 * page use it as a global.
 */
declare const chrome: typeof import('./chrome.ts');

/**
 * The installers look elements up by id and would fail on a page without these parts.
 */
const files = ['title-bar', 'tool-rail', 'file-menu', 'more-menu', 'unseen-controls'];
const parts = files.map((file): Promise<string> => markup(fileURLToPath(new URL(`${file}.html`, import.meta.url))));
const page = await openPage(
  import.meta.url,
  { chrome: './chrome.ts' },
  { markup: (await Promise.all(parts)).join(''), style: '../../shell/page/board.css' },
);
await prepare(page, () => {
  chrome.installReskinChrome();
  document.body.className = 'controls-pinned';
  // The log has to live in the page and be a global there, because evaluated code can't reach the
  // variables of this test.
  const heard: string[] = [];
  Object.assign(globalThis, { heard });
  // A menu row without an id leaves no entry; the button that it presses does.
  addEventListener('click', ({ target }) => (target as Element).id && heard.push((target as Element).id));
  document.addEventListener('change', ({ target }) => heard.push((target as HTMLSelectElement).value));
  document.addEventListener('color-mode-request', ({ detail }) => heard.push(detail));
});

/** What was pressed or asked for since the last question. */
const heard = (): Promise<string[]> => page.evaluate('heard.splice(0)');
const focused = (): Promise<string> => page.evaluate(() => document.activeElement!.textContent!.trim());
const shown = async (menu: string): Promise<string[]> =>
  (await page.locator(`${menu} .vq-menu-row:visible`).allTextContents()).map((text) => text.trim());

// A press in the middle of the window closes a menu left open by the test before, and reading the
// log empties it, that press included.
beforeEach(async () => {
  await page.mouse.click(700, 400);
  await heard();
});

test('a menu can be opened, walked and left by keyboard alone', async () => {
  await page.focus('#file-menu-toggle');
  const walk: string[] = [];
  // Escape is pressed twice: the first leaves only the submenu and returns to its row, the last
  // closes the menu. ArrowDown after End and the ArrowUp that follows show that the walk wraps
  // around at both ends.
  for (const key of ['Enter', 'ArrowRight', 'Escape', 'ArrowDown', 'End', 'ArrowDown', 'ArrowUp', 'Home', 'Escape']) {
    await page.keyboard.press(key);
    walk.push(await focused());
  }
  expect(walk).toEqual([
    'New',
    'Board',
    'New',
    'Open…',
    'Review links & feedback…',
    'New',
    'Review links & feedback…',
    'New',
    '',
  ]);
  expect(await page.locator('#file-menu').isVisible()).toBe(false);
  expect(await page.evaluate(() => document.activeElement!.id)).toBe('file-menu-toggle');
});

test.each([
  ['#file-menu-toggle', '#file-menu'],
  ['#color-mode-choices', '#color-mode-menu'],
  ['#rail-more', '#rail-overflow'],
])('the menu of %s doesn’t stay open behind another window', async (button, menu) => {
  // The rail has its button for more tools only when the window is too low for all of them.
  await page.setViewportSize({ width: 1280, height: 560 });
  await page.click(button);
  expect(await page.locator(menu).isVisible()).toBe(true);
  await page.evaluate(() => dispatchEvent(new Event('blur')));
  expect(await page.locator(menu).isVisible()).toBe(false);
  // Polled, unlike the visibility: the attribute follows in the menu's toggle event, which the
  // browser sends a little after hiding it.
  await expect.poll(() => page.getAttribute(button, 'aria-expanded')).toBe('false');
});

test('the focus goes back to the menu’s button when a row is chosen by key, and on from there by Tab', async () => {
  const at: string[] = [];
  for (const keys of [['Enter'], ['Tab'], ['Shift+Tab']]) {
    await page.focus('#file-menu-toggle');
    // Enter opens the menu on its first row and ArrowDown goes to the second, so each last key is
    // pressed from inside the menu.
    for (const key of ['Enter', 'ArrowDown', ...keys]) await page.keyboard.press(key);
    at.push(await page.evaluate(() => document.activeElement!.ariaLabel!));
  }
  expect(at).toEqual(['File', 'New untitled board', 'Home']);
  expect(await page.locator('#file-menu').isVisible()).toBe(false);
});

test('a row presses its button once, and can be pressed only when that one can', async () => {
  await page.click('#file-menu-toggle');
  await page.click('#file-menu [data-native-action="snip"]');
  expect(await heard()).toEqual(['snip']);
  expect(await page.locator('#file-menu').isVisible()).toBe(false);
  // Nothing enables the button again. The row takes over the state by the time the menu is next
  // open, and the last test still finds Snip listed, since it asks for visible rows and not for
  // usable ones.
  await page.evaluate(() => document.getElementById('snip')!.toggleAttribute('disabled', true));
  await page.click('#file-menu-toggle');
  expect(await page.isDisabled('#file-menu [data-native-action="snip"]')).toBe(true);
});

test('beside a table the File menu has no entries for the board alone', async () => {
  await page.evaluate(() => document.body.classList.add('project-table-open'));
  await page.click('#file-menu-toggle');
  expect(await shown('#file-menu')).toEqual([
    'New',
    'Open…',
    'Share board…',
    'Review links & feedback…',
    'Export CSV…',
  ]);
  // The tests after this one share the page and would otherwise see the table's shorter menus.
  await page.evaluate(() => document.body.classList.remove('project-table-open'));
});

test('a choice in a submenu is made in the list that holds it, and ticked the next time', async () => {
  const every = '[data-names="always"]';
  await page.click('#header-more');
  await page.hover('#header-controls [data-menu-toggle]');
  await page.click(every);
  // The entry is the value of the list whose change event reached the document, not an id of the
  // row.
  expect(await heard()).toEqual(['always']);
  await page.click('#header-more');
  expect(await page.getAttribute(every, 'aria-checked')).toBe('true');
  await page.hover('#header-controls [data-menu-toggle]');
  expect(await page.isVisible(every)).toBe(true);
  // Pointing at a row outside the submenu closes it again.
  await page.hover('#header-controls [data-native-action="snap-grid"]');
  expect(await page.isVisible(every)).toBe(false);
});

test('the colour switch asks for the mode of the same family, the menu for any', async () => {
  await page.evaluate(() => {
    // The attribute has to be set before the event: the switch reads the mode from the root
    // element and ignores the event's detail.
    document.documentElement.dataset['colorMode'] = 'warm-dark';
    document.dispatchEvent(new CustomEvent('color-mode-applied', { detail: 'warm-dark' }));
  });
  expect(await page.getAttribute('#color-mode-toggle', 'title')).toBe('Switch to Warm Light');
  await page.click('#color-mode-toggle');
  await page.click('#color-mode-choices');
  // Still the old mode after the switch was pressed, because the switch only asks and nothing on
  // this page carries the request out.
  await expect.poll(focused).toBe('Warm Dark');
  await page.click('text=Cool Dark');
  expect((await heard()).filter((id) => id.includes('light') || id.includes('dark'))).toEqual(['warm-light', 'dark']);
});

test('a low window moves the last tools into a menu and keeps the first', async () => {
  await page.setViewportSize({ width: 900, height: 605 });
  await page.evaluate(() => (document.getElementById('fit')!.dataset['shortcut'] = 'F'));
  await page.click('#rail-more');
  expect(await page.textContent('#rail-overflow kbd')).toBe('F');
  // The last entry is the label with its shortcut run together, "Show all" and "F".
  expect(await shown('#rail-overflow')).toEqual(['Layers', 'Group', 'Snip', 'Undo', 'Redo', 'Show allF']);
  await page.click('#rail-overflow >> text=Group');
  expect(await heard()).toEqual(['group']);
  // Two hidden tools make room, so Layers returns to the rail, and the hidden Group isn't listed
  // in the menu either.
  await page.evaluate(() => {
    for (const id of ['widgets-open', 'group']) document.getElementById(id)!.style.display = 'none';
  });
  await expect.poll(() => page.isVisible('#layers-toggle')).toBe(true);
  await page.click('#rail-more');
  expect(await shown('#rail-overflow')).toEqual(['Snip', 'Undo', 'Redo', 'Show allF']);
  await page.setViewportSize({ width: 900, height: 200 });
  await expect.poll(() => page.locator('#toolbox [data-tool]:visible').count()).toBe(1);
  await page.setViewportSize({ width: 1360, height: 900 });
  await expect.poll(() => page.isVisible('#rail-more')).toBe(false);
});
