/*
 * Drives real mouse gestures on one page that holds a title bar, a panel and a dialog, with the
 * drag handlers installed once for all tests. The handlers report to `heard`, a list inside the
 * page, and the tests read it back through `said`. The list is emptied before each test, while the
 * page itself and its storage carry over.
 */
import { beforeEach, expect, test } from 'vitest';
import { openPage, prepare } from '../../../tests/page.ts';

declare const windowDrag: typeof import('./window-drag.ts');
declare const headerDrag: typeof import('./header-drag.ts');
declare const panelLayout: typeof import('./panel-layout.ts');
declare const heard: string[];

const page = await openPage(
  import.meta.url,
  { windowDrag: './window-drag.ts', headerDrag: './header-drag.ts', panelLayout: './panel-layout.ts' },
  {
    markup: `<header id="titlebar">Title <button>Close</button></header><div id="panel"><header>Panel</header></div>
      <dialog><h2>Dialog</h2><p>Text</p></dialog>`,
    size: { width: 1000, height: 800 },
  },
);
await prepare(page, () => {
  Object.assign(globalThis, { heard: [] });
  Object.assign(document.getElementById('panel')!.style, {
    position: 'fixed',
    left: '500px',
    top: '300px',
    width: '200px',
  });
  const send = (word: string) => heard.push(word);
  windowDrag.installTitlebarDrag(send);
  windowDrag.installRightDrag(send, { closeMenus: () => heard.push('close menus') });
  headerDrag.installFloatingHeaderDrag();
  addEventListener('contextmenu', (event) => {
    event.preventDefault();
    heard.push('menu');
  });
});
beforeEach(() => page.evaluate(() => void heard.splice(0)));
/**
 * The set drops repeats but keeps first appearances in order, so a drag of three moves reads as
 * start, move, stop.
 */
const said = () => page.evaluate(() => [...new Set(heard)]);

async function drag(from: string, to: [number, number], button: 'left' | 'right' = 'left') {
  await page.hover(from, { position: { x: 4, y: 8 } });
  await page.mouse.down({ button });
  await page.mouse.move(...to, { steps: 3 });
  await page.mouse.up({ button });
}
const place = (selector: string) => page.locator(selector).boundingBox();

test('a plain part of the title bar moves the window, a button in it does not', async () => {
  await drag('#titlebar button', [300, 300]);
  expect(await said()).toEqual([]);
  await drag('#titlebar', [300, 300]);
  expect(await said()).toEqual(['start', 'move', 'stop']);
});

test('a right drag moves the window, a right click opens its menu', async () => {
  await page.mouse.click(300, 600, { button: 'right' });
  // Sorted, because platforms differ on whether the context menu event comes with the press or the
  // release. The drag below filters the word out for the same reason.
  expect((await said()).toSorted()).toEqual(['menu', 'start', 'stop']);
  await page.evaluate(() => void heard.splice(0));
  await drag('#panel', [600, 600], 'right');
  const words = (await said()).filter((word) => word !== 'menu');
  expect(words).toEqual(['start', 'close menus', 'move', 'stop']);
});

test('a dialog moves by its title and stays within the window', async () => {
  await page.evaluate(() => document.querySelector('dialog')!.showModal());
  await drag('dialog p', [100, 100]);
  const before = await place('dialog');
  await drag('dialog h2', [2000, 2000]);
  const after = (await place('dialog'))!;
  expect(after).not.toEqual(before);
  // The drag is stopped by the limits in header-drag.ts. The right edge ends at 1000 - 8 = 992,
  // the top at 800 - 60 = 740, so the dialog may hang out below but not at the side.
  expect([Math.round(after.x + after.width), after.y]).toEqual([992, 740]);
  await page.evaluate(() => document.querySelector('dialog')!.close());
});

test('a panel keeps its place and pin for the next start, until its grip is double-clicked', async () => {
  // Imitates a new start: the buttons go and the styles return to 500, 300, so a different place
  // afterwards can only come from storage.
  const start = (key = 'assistant') =>
    page.evaluate((name) => {
      const panel = document.getElementById('panel')!;
      for (const button of panel.querySelectorAll('button')) button.remove();
      Object.assign(panel.style, { left: '500px', top: '300px', right: '', bottom: '' });
      panelLayout.panelLayout(panel, panel.querySelector('header')!, name);
    }, key);
  await start();
  // The grip is held 4, 8 inside its corner, so this aims the corner at 100, 150.
  await drag('.panel-grip', [104, 158]);
  await page.getByRole('button', { name: 'Pin panel' }).click();
  const moved = await place('#panel');
  expect(moved!.x).toBeLessThan(120);
  await start();
  expect(await place('#panel')).toEqual(moved);
  await page.getByRole('button', { name: 'Unpin panel' }).waitFor();
  await page.dblclick('.panel-grip');
  // The double click forgets the place alone; the pin stays stored.
  expect(await page.evaluate(() => localStorage.getItem('panel:assistant'))).toBe('{"pinned":true}');

  await page.evaluate(() => localStorage.setItem('panel:chat', '{"x":5,"y":5,"pinned":false}'));
  await start('chat');
  // A place stored for this key has no effect: the panel stays at 500 and gets no grip.
  expect([(await place('#panel'))!.x, await page.locator('.panel-grip').count()]).toEqual([500, 0]);
});

test('a double click on the title bar maximises the window', async () => {
  await page.evaluate(() => {
    const maximize = document.createElement('button');
    Object.assign(maximize, { id: 'maximize', onclick: () => heard.push('maximize') });
    document.body.append(maximize);
  });
  await page.dblclick('#titlebar', { position: { x: 4, y: 8 } });
  // Both presses say start and stop, which the set folds into one pair.
  expect(await said()).toEqual(['start', 'stop', 'maximize']);
});
