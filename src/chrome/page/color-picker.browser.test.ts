/*
 * Drives the real colour picker in a browser page that all the tests here share. Before each test
 * the storage is emptied and the picker is opened anew for board "b"; the colours it reports
 * gather in the global list `told`. A test then works with mouse and keyboard and checks that
 * list, the stored library or whether the picker is still there. What a test changes on the page
 * itself stays for the next one, so a body class or an added bar has to be taken away again.
 */
import { beforeEach, expect, test } from 'vitest';
import { serveMedia } from '../../../tests/media.ts';
import { openPage } from '../../../tests/page.ts';

declare const picker: typeof import('./color-picker.ts');
declare const messages: typeof import('../../page/toast.ts');
declare const told: string[];

const page = await openPage(
  import.meta.url,
  { picker: './color-picker.ts', messages: '../../page/toast.ts' },
  {
    markup: '<button id="anchor">Colour</button><dialog><button id="inside">Colour</button></dialog>',
    style: '../../shell/page/board.css',
  },
);
await serveMedia(page);

/**
 * Runs inside the page, so the callback and the list it fills live there too and have to be read
 * back with `evaluate`. The list is replaced on each opening, which keeps earlier reports out of
 * it.
 */
const open = (anchor = 'anchor') =>
  page.evaluate((id) => {
    Object.assign(globalThis, { told: [] });
    const images = () => ['pelmedia://asset/three-colors.gif', 'pelmedia://asset/missing.png'];
    picker.openColorPicker(
      document.getElementById(id)!,
      '#336699',
      (color) => told.push(color),
      images,
      () => [],
      'b',
    );
    // Presses outside count from the next turn on.
    return new Promise((resolve) => setTimeout(resolve));
  }, anchor);
const isOpen = async () => (await page.locator('.color-picker').count()) === 1;
const stored = () => page.evaluate(() => JSON.parse(localStorage.getItem('vq-color-library:b')!));
const button = (name: string) => page.getByRole('button', { name, exact: true });

beforeEach(async () => {
  // The picker reads the library while it opens, so the storage has to be empty before that. A
  // picker left over from the test before is closed by the opening itself.
  await page.evaluate(() => localStorage.clear());
  await open();
});

test('every complete colour is told at once, whatever it was entered with', async () => {
  // The three-digit form is not taken as a complete colour, so the list expected below starts with
  // the second entry.
  await page.fill('[aria-label="Hex color"]', '#abc');
  await page.fill('[aria-label="Hex color"]', '#abcdef');
  expect(await page.inputValue('[aria-label="Hex color"]')).toBe('#ABCDEF');
  // An empty channel reads as NaN and reports nothing. With 255 it is complete again: red ab
  // becomes ff, and #abcdef turns into #ffcdef.
  await page.fill('[aria-label="R"]', '');
  await page.fill('[aria-label="R"]', '255');
  await button('Restore previous color').click();
  expect(await page.evaluate(() => told)).toEqual(['#abcdef', '#ffcdef', '#336699']);
});

test('the field keeps its hue down to black and back', async () => {
  const { x, y, width } = (await page.locator('.color-field').boundingBox())!;
  await page.mouse.move(x + width - 1, y + 100);
  await page.mouse.down();
  // Past the right and lower edges the pointer counts as being on them, which gives black. Black
  // has no hue of its own, so the blue that comes back above the field must have been remembered:
  // #336699 has hue 210, at full strength #0080ff.
  await page.mouse.move(x + width + 50, y + 400);
  expect(await page.evaluate(() => told.at(-1))).toBe('#000000');
  await page.mouse.move(x + width + 50, y - 50);
  await page.mouse.up();
  expect(await page.evaluate(() => told.at(-1))).toBe('#0080ff');
  await page.focus('.color-field');
  // One step takes a tenth off the saturation: red rises from 00 to 19, green from 80 to 8c, and
  // blue stays at ff.
  await page.keyboard.press('Shift+ArrowLeft');
  expect(await page.evaluate(() => told.at(-1))).toBe('#198cff');
});

test('a press outside closes the picker unless it is pinned, and Escape always does', async () => {
  await button('Pin color picker').click();
  await page.mouse.click(900, 800);
  expect(await isOpen()).toBe(true);
  await button('Pin color picker').click();
  await page.keyboard.press('Escape');
  expect(await isOpen()).toBe(false);
  await open();
  await page.mouse.click(900, 800);
  expect(await isOpen()).toBe(false);
});

test('the table panel closes the picker, but not that of an open dialog', async () => {
  await page.evaluate(() => document.body.classList.add('project-table-open'));
  expect(await isOpen()).toBe(false);
  await open();
  expect(await isOpen()).toBe(false);
  await page.evaluate(() => document.querySelector('dialog')!.showModal());
  // An anchor inside an open dialog puts the picker into that dialog, where the class on the body
  // does not close it.
  await open('inside');
  expect(await isOpen()).toBe(true);
  await page.focus('[aria-label="Hex color"]');
  await page.keyboard.press('Escape');
  // One Escape closes the picker alone; the dialog around it is still open.
  expect([await isOpen(), await page.locator('dialog[open]').count()]).toEqual([false, 1]);
  await page.evaluate(() => {
    document.querySelector('dialog')!.close();
    document.body.classList.remove('project-table-open');
  });
});

test('the picker ends above a bar at the lower edge, also one that comes later', async () => {
  const ends = () =>
    page.evaluate(() => [
      document.querySelector('.color-picker')!.getBoundingClientRect().bottom,
      document.getElementById('bar')!.getBoundingClientRect().top,
    ]);
  await page.setViewportSize({ width: 1000, height: 900 });
  await page.evaluate(() => {
    const bar = Object.assign(document.createElement('div'), { id: 'bar' });
    // In a window 900 high the bar's top is at 900 - 20 - 44 = 836. It starts at the right, away
    // from the anchor, so the picker may reach below that line.
    bar.style.cssText = 'position: fixed; bottom: 20px; left: 600px; width: 300px; height: 44px';
    document.getElementById('anchor')!.style.cssText = 'position: fixed; bottom: 0; left: 0';
    const holder = document.createElement('div');
    holder.append(bar);
    document.body.append(holder);
    messages.bottomBars.add(() => document.getElementById('bar'));
  });
  await open();
  const [free, top] = await ends();
  expect(free).toBeGreaterThan(top!);
  await page.evaluate(() => {
    document.getElementById('bar')!.style.left = '0';
    document.getElementById('bar')!.parentElement!.className = 'moved';
  });
  // The picker moves without being opened again, but not at once, hence the polling. It ends 8
  // above the bar: 836 - 8 = 828.
  await expect.poll(async () => Math.round((await ends())[0]!)).toBe(top! - 8);
  await page.evaluate(() => document.getElementById('bar')!.parentElement!.remove());
});

test('swatches and palettes are kept for the board', async () => {
  await button('Save current swatch').click();
  // The second save adds nothing, since swatches are kept without duplicates.
  await button('Save current swatch').click();
  await button('+ New palette').click();
  // The suggested name is selected, so typing replaces it.
  await page.keyboard.type('Sea');
  await page.keyboard.press('Enter');
  await page.dragAndDrop('.color-kept .color-chip', '[title="Drop swatch or add current color"]');
  await button('Rename palette').click();
  await page.keyboard.type('Lake');
  // In the name field Escape drops what was typed and goes no further: the palette is still "Sea"
  // and the picker stays open.
  await page.keyboard.press('Escape');
  expect(await isOpen()).toBe(true);
  expect(await stored()).toEqual({ swatches: ['#336699'], palettes: [{ name: 'Sea', colors: ['#336699'] }] });
});

test('the press that ends the naming of a palette does what it is meant for', async () => {
  await button('+ New palette').click();
  await page.keyboard.type('Sea');
  // The press first takes the focus from the name field, which stores "Sea", and only then becomes
  // a click. Both results show that the button was still in its place.
  await button('Save current swatch').click();
  expect(await stored()).toEqual({ swatches: ['#336699'], palettes: [{ name: 'Sea', colors: [] }] });
  expect(await page.getByRole('group', { name: 'Sea' }).isVisible()).toBe(true);
});

test('a palette is made from the pictures that can be read', async () => {
  await button('Generate from selection').click();
  await page.getByText('Select images to generate colors.').waitFor();
  // The selection had no images at all; the board offers two addresses.
  await button('Generate from board').click();
  await button('Save palette').click();
  const [{ name, colors }] = (await stored()).palettes;
  // The number comes from the count of palettes, here the first. The colours found are repeated
  // until there are eight.
  expect([name, colors.length, colors[0]]).toEqual(['Board palette 1', 8, '#FC0000']);
});
