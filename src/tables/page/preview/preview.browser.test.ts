/*
 * Drives the preview in a real page, from opening it with the focus on a button to finding the
 * work again after a reload. The steps build on each other: the card that is moved to Approved is
 * the one whose details are opened, and the count it changes is the one looked for at the end.
 */
import { expect, test } from 'vitest';
import { openPage } from '../../../../tests/page.ts';

declare const preview: typeof import('./preview.ts');

test('a card is moved and its task opened; Escape closes the details before the dialog, and all is kept', async () => {
  const page = await openPage(
    import.meta.url,
    { preview: './preview.ts' },
    { style: '../../../shell/page/board.css', markup: '<button id="opener">Open</button>' },
  );
  const open = () => page.evaluate(() => preview.openProjectsPreview());
  await page.focus('#opener');
  await open();
  await page.getByRole('tab', { name: 'Board' }).click();
  const card = page.locator('.card', { hasText: 'Rough cut' });
  await card.dragTo(page.locator('[data-status="approved"]'));
  await page.getByText('Moved to Approved').waitFor();
  // Four of the twelve launch tasks start out approved, and the moved card makes five.
  await page.getByText('12 tasks · 5 of 12 approved').waitFor();

  await card.click();
  await page.getByLabel('Music').check();
  await page.getByLabel('Length').check();
  // Assembly is done from the start. Music and Length bring the count to 3, and unticking Music,
  // the second step, takes it back to 1.
  await page.getByLabel('Music').uncheck();
  await page.getByText('The next steps 1/3').waitFor();
  // The first Escape hides the details and leaves the dialog open; the second closes the dialog.
  for (const shown of [true, false]) {
    await page.keyboard.press('Escape');
    expect(await page.getByRole('dialog').isVisible()).toBe(shown);
  }
  expect(await page.evaluate(() => document.activeElement?.id)).toBe('opener');
  // A reload drops all that the page held in memory, so the count below must come from storage.
  await page.reload();
  await open();
  await page.getByText('12 tasks · 5 of 12 approved').waitFor();
});
