// What the owner of a team board decides about its tables, with the real service behind it.

import { afterEach, beforeEach, expect, test } from 'vitest';
import { ask } from '../src/cloud/core/ask.ts';
import { boardRoutes } from '../src/cloud/routes.ts';
import type { StoredTable } from '../src/tables/changes/requests.ts';
import { tableRoutes } from '../src/tables/routes.ts';
import { type App, startApp } from './app.ts';
import { tableOf } from './example-table.ts';
import { startTestService, type TestService } from './service.ts';

let service: TestService;
let app: App;

// Mara owns two boards: River with the table, which the application opens, and Everyone, which the
// team sees and which serves as the destination when records are shared.
beforeEach(async () => {
  service = await startTestService();
  const mara = service.member('Mara');
  const boardOf = async (name: string, visibility: 'private' | 'team') =>
    (await ask(mara, boardRoutes.createBoard, { body: { name, visibility } })).board.id;
  // The id of River is needed for the table and for opening it. The other board is later found by
  // its name in a list.
  const id = await boardOf('River', 'private');
  await boardOf('Everyone', 'team');
  // None of these is called like the standard work fields, so the last test has some to add.
  const fields = { Name: 'text', Due: 'date', Who: 'person', State: { type: 'choice', options: ['Open'] } } as const;
  // Bridge has a date and Quay has none, which is why the calendar test looks for Bridge.
  const table = tableOf('plan', fields, ['Bridge', '2026-09-01'], ['Quay']) as StoredTable;
  const operations = [{ tableId: 'plan', revision: -1, table }];
  await ask(mara, tableRoutes.transaction, {
    board: id,
    body: { operationId: 'first', catalogRevision: 0, operations },
  });
  app = await startApp({ member: mara });
  // Opening answers with a result instead of throwing, so it is checked here; otherwise a failure
  // would only show later as a missing element.
  expect(await app.page.evaluate((id) => board.openLinkedBoard(id), id)).toEqual({ ok: true, value: true });
  await app.page.mouse.move(600, 1);
  await app.page.click('#organize-tab');
  await app.page.click('.table-sidebar-toggle');
});
afterEach(async () => {
  await app.stop();
  await service.stop();
});

/**
 * Functions, because `app` is assigned anew before each test and has no value yet when this line
 * runs.
 */
const dialog = () => app.page.locator('dialog[open]');
const toast = () => app.page.textContent('#toast');

test('a calendar can follow the schedule until the owner ends it', async () => {
  await app.page.getByText('Calendar sync…').click();
  await dialog().getByText('Create or replace subscription link').click();
  const url = await dialog().getByLabel('Subscription URL').inputValue();
  // Asks for the address from the test itself and not from the page, as a calendar elsewhere
  // would. It is called again after the end to see what the same address gives then.
  const calendar = async () => (await fetch(url)).text();
  expect(await calendar()).toContain('SUMMARY:Bridge');
  await dialog().getByText('Disable subscription').click();
  // Without this wait the address might be asked before the service has ended the subscription.
  await dialog().getByText('Subscription disabled.').waitFor();
  expect(await calendar()).not.toContain('Bridge');
});

test('records are shared with a board, which a team must have confirmed, and taken back', async () => {
  const open = () => app.page.getByText('Share reference records…').click();
  await open();
  await dialog().getByLabel('Destination board').selectOption({ label: 'Everyone (Team-visible)' });
  await dialog().getByLabel('Quay').check();
  await dialog().getByText('Save sharing grant').click();
  // The first attempt lacks the confirmation and must bring an alert. The same dialog stays open
  // with its choices, so ticking the box is enough for the second.
  await expect.poll(() => dialog().getByRole('alert').textContent()).not.toBe('');
  await dialog().getByLabel('Confirm sharing').check();
  await dialog().getByText('Save sharing grant').click();
  await expect.poll(toast).toBe('Selected source records and fields are shared with that board.');
  // Opened anew to see the grant that was stored: one record, because only Quay was ticked.
  await open();
  await dialog().getByText('Everyone · 1 records · 1 fields').waitFor();
  await dialog().getByText('Revoke sharing').click();
  await expect.poll(toast).toContain('Sharing revoked.');
});

test('the owner says which fields assigned members may update', async () => {
  const open = () => app.page.getByText('Assigned-work settings…').click();
  await open();
  await dialog().getByText('Add missing standard work fields').click();
  await expect.poll(toast).toContain('Fields saved.');
  // The dialog is opened again after the fields were added, so that its lists can offer them.
  await open();
  await dialog().getByText('Save work policy').waitFor();
  // `isVisible` doesn't wait, so the line before makes sure that the dialog is filled. There is
  // nothing to disable as long as no policy is stored.
  expect(await dialog().getByText('Disable assigned-work policy').isVisible()).toBe(false);
  // On the left the role in the dialog, on the right the field chosen for it. The selector wants a
  // label whose own span has exactly this text, and takes the list inside it.
  for (const [label, field] of [
    ['Direct assignee', 'Assigned to'],
    ['Work status', 'Work status'],
    ['Actual start', 'Actual start'],
    ['Actual finish', 'Actual finish'],
    ['Work notes', 'Work notes'],
    ['Completion photos', 'Completion photos'],
  ] as const)
    await dialog().locator(`label:has(> span:text-is("${label}")) select`).selectOption({ label: field });
  await dialog().getByText('Save work policy').click();
  await expect.poll(toast).toBe('Assigned-work policy saved.');
  await open();
  await dialog().getByText('Disable assigned-work policy').click();
  await expect.poll(toast).toContain('Assigned-work updates disabled.');
});
