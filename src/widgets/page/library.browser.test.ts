import { beforeEach, expect, test } from 'vitest';
import { openPage, prepare } from '../../../tests/page.ts';

declare const library: typeof import('./library.ts');
declare const dialogs: typeof import('../../chrome/page/dialogs.ts');
/** What the core was asked for, and what it holds. */
declare const core: { asked: [action: string, data: unknown][]; widgets: object[]; failure: string };
declare const used: string[];

const page = await openPage(
  import.meta.url,
  { library: './library.ts', dialogs: '../../chrome/page/dialogs.ts' },
  {
    markup: '<div id="toast" hidden></div>',
    style: '../../shell/page/board.css',
    before: () => {
      const core = { asked: [] as unknown[], widgets: [] as object[], failure: '' };
      const widgets = async (action: string, data: unknown) => {
        core.asked.push([action, data]);
        if (core.failure) return { ok: false, error: core.failure };
        return { ok: true, value: action === 'library' ? structuredClone(core.widgets) : true };
      };
      Object.assign(globalThis, { core, board: { widgets }, used: [] });
    },
  },
);
await prepare(page, () => dialogs.installDialogDismiss());

beforeEach(() =>
  page.evaluate(() => {
    const code = { version: 1, html: '', css: '', js: '' };
    core.widgets = [
      { id: 'a', name: 'Clock', group: '', code },
      { id: 'b', name: 'Bars', group: 'Charts', code },
      { id: 'c', name: 'Broken', group: 'Charts', code: { version: 9 } },
    ];
    Object.assign(core, { asked: [], failure: '' });
    used.length = 0;
    document.querySelector('dialog')?.remove();
    library.openLibrary((_, name) => used.push(name));
  }),
);
/** The list as it shows: 'Ungrouped: Clock; Charts: Bars, Broken'. */
const shown = async () => {
  const sections = await page.locator('.widget-library section').evaluateAll((all) =>
    all.map((section) => {
      const names = [...section.querySelectorAll('.list-row > button:nth-child(2)')].map((name) => name.textContent);
      return `${section.querySelector('h3')!.textContent}: ${names.join(', ')}`;
    }),
  );
  return sections.join('; ');
};
const status = () => page.locator('dialog [role=status]').textContent();
const lastAsked = () => page.evaluate(() => core.asked.at(-1));

test('a chosen widget is used, a damaged one says why not', async () => {
  await page.click('text=Broken');
  expect([await status(), await page.evaluate(() => used)]).toEqual(['Unsupported widget.', []]);
  await page.click('text=Clock');
  await expect.poll(() => page.locator('dialog').count()).toBe(0);
  expect(await page.evaluate(() => used)).toEqual(['Clock']);
});

test('widgets are ordered by drag, button and list', async () => {
  await page.dragAndDrop('.list-row:has-text("Clock")', '.list-row:has-text("Bars")', {
    sourcePosition: { x: 12, y: 18 },
    targetPosition: { x: 60, y: 30 },
  });
  await expect.poll(shown).toBe('Ungrouped: ; Charts: Bars, Clock, Broken');
  await page.getByLabel('Move Broken up').focus();
  for (const list of ['Bars, Broken, Clock', 'Broken, Bars, Clock']) {
    await page.keyboard.press('Enter');
    await expect.poll(shown).toBe(`Ungrouped: ; Charts: ${list}`);
  }
  await page.getByLabel('Move Broken down').click();
  await page.getByLabel('Move Clock up').click();
  await page.getByLabel('Move Clock up').click();
  await expect.poll(shown).toBe('Ungrouped: ; Charts: Clock, Bars, Broken');
  expect(await lastAsked()).toEqual(['organizeLibrary', ['a', 'b', 'c'].map((id) => ({ id, group: 'Charts' }))]);
  await page.getByLabel('Group for Bars').selectOption('');
  await expect.poll(shown).toBe('Ungrouped: Bars; Charts: Clock, Broken');
  expect(await page.getByLabel('Move Bars up').isDisabled()).toBe(true);
});

test('a refused change leaves the list as it was', async () => {
  await page.evaluate(() => (core.failure = 'Library changed. Reopen My widgets and try again.'));
  await page.getByLabel('Move Broken up').click();
  await expect.poll(status).toBe('Library changed. Reopen My widgets and try again.');
  expect(await shown()).toBe('Ungrouped: Clock; Charts: Bars, Broken');
});

test('a widget is saved under a name, in a new group if wanted', async () => {
  await page.keyboard.press('Escape');
  await page.evaluate(() => library.saveToLibrary('Widget', { version: 1, html: 'x', css: '', js: '' }));
  await page.keyboard.type('Tally');
  await page.getByLabel('Library group').selectOption('New group…');
  await page.keyboard.type('Games');
  await page.keyboard.press('Enter');
  await page.getByText('Saved to My widgets on this computer.').waitFor();
  expect(await lastAsked()).toEqual([
    'saveToLibrary',
    { name: 'Tally', group: 'Games', code: { version: 1, html: 'x', css: '', js: '' } },
  ]);
});
