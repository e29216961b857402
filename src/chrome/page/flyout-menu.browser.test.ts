/*
 * Opens submenus with a real pointer and real keys. Each test gets a new set with two submenus,
 * File and Labels, beside a menu at a fixed place, and destroys it at the end. Waiting goes
 * through `pass`, whose 300 ms outlast the 220 ms that a submenu stays open after the pointer has
 * left.
 */
import { beforeEach, expect, test } from 'vitest';
import { openPage } from '../../../tests/page.ts';
import { holdWaits } from '../../../tests/waits.ts';

declare const menu: typeof import('./flyout-menu.ts');
declare let flyouts: import('./flyout-menu.ts').Flyouts;

const markup = '<div id="canvas-menu"><button>Save</button></div><button id="elsewhere">Elsewhere</button>';
const page = await openPage(import.meta.url, { menu: './flyout-menu.ts' }, { markup });
const pass = await holdWaits(page, 200);

beforeEach(async () => {
  // Parked away from the menu first, or a new trigger could appear under the pointer and open by
  // itself.
  await page.mouse.move(900, 700);
  await page.evaluate(() => {
    const element = document.getElementById('canvas-menu')!;
    // Keeps Save alone. `destroy` removes the panels but leaves the triggers in the menu.
    element.replaceChildren(element.firstElementChild!);
    for (const [name, value] of Object.entries({ position: 'fixed', left: '200px', top: '100px', width: '240px' }))
      element.style.setProperty(name, value);
    flyouts = menu.createFlyouts(element);
    for (const label of ['File', 'Labels']) {
      const panel = flyouts.submenu(label);
      panel.style.position = 'fixed';
      for (const choice of ['First', 'Second']) {
        const button = panel.appendChild(document.createElement('button'));
        button.textContent = `${label} ${choice}`;
        // Labels begins with a disabled choice, so the keys have to skip to the second.
        button.disabled = choice === 'First' && label === 'Labels';
      }
    }
  });
  return () => page.evaluate(() => flyouts.destroy());
});

const open = () =>
  page.evaluate(() => [...document.querySelectorAll('.canvas-submenu:not([hidden])')].map((panel) => panel.ariaLabel));
const focus = () => page.evaluate(() => document.activeElement?.textContent);
const choices = () => page.evaluate(() => flyouts.choices().map((button) => button.textContent));

test('a submenu stays open while the pointer travels into it, and closes behind it', async () => {
  await page.hover('text=File');
  expect(await open()).toEqual(['File']);
  await page.hover('text=Labels');
  expect(await open()).toEqual(['Labels']);
  // Right of the menu's edge at 440 and left of the panel at 445: leaving the menu starts the
  // delay, and entering the panel must cancel it.
  await page.mouse.move(442, 400);
  await page.hover('text=Labels Second');
  await pass(300);
  expect(await open()).toEqual(['Labels']);
  await page.hover('text=Save');
  // Save has no submenu, so hovering it only starts the delay.
  expect(await open()).toEqual(['Labels']);
  await pass(300);
  expect(await open()).toEqual([]);
});

test('the keys go into a submenu and back', async () => {
  await page.focus('.submenu-trigger:has-text("Labels")');
  await page.keyboard.press('ArrowRight');
  expect(await focus()).toBe('Labels Second');
  expect(await choices()).toEqual(['Labels Second']);
  await page.keyboard.press('Escape');
  expect([await open(), await focus()]).toEqual([[], 'Labels']);
  expect(await choices()).toEqual(['Save', 'File', 'Labels']);
  await page.keyboard.press('Enter');
  expect(await open()).toEqual(['Labels']);
});

test('a submenu is open in the frame of the press, and leaves nothing behind', async () => {
  const shown = await page.evaluate(async () => {
    const trigger = document.querySelector<HTMLElement>('.submenu-trigger')!;
    trigger.click();
    await new Promise(requestAnimationFrame);
    return document.getElementById('canvas-submenu-0')!.getBoundingClientRect().left;
  });
  // The menu's left edge 200 and width 240 make 440; the other 5 are the gap that `flyoutPosition`
  // leaves.
  expect(shown).toBe(445);
  await page.evaluate(() => flyouts.destroy());
  expect(await page.locator('.canvas-submenu').count()).toBe(0);
});
