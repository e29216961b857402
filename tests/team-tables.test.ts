// Two people at the tables of one board, each with an application of their own.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ask } from '../src/cloud/core/ask.ts';
import { boardRoutes } from '../src/cloud/routes.ts';
import { setRole } from '../src/cloud/service/members.ts';
import type { StoredTable } from '../src/tables/changes/requests.ts';
import { tableRoutes } from '../src/tables/routes.ts';
import { type App, startApp } from './app.ts';
import { tableOf } from './example-table.ts';
import { lineTo } from './line.ts';
import { startTestService, type TestMember, type TestService } from './service.ts';

vi.setConfig({ testTimeout: 180_000 });

let profile: string;
let service: TestService;
let mara: TestMember;
let ilse: TestMember;
let id: string;
/**
 * Whatever `start` opens is noted here, so that it is stopped even if a test fails halfway.
 */
const apps: App[] = [];

beforeEach(async () => {
  profile = mkdtempSync(join(tmpdir(), 'quillfen-'));
  service = await startTestService();
  [mara, ilse] = [service.member('Mara'), service.member('Ilse')];
  ({ id } = (await ask(mara, boardRoutes.createBoard, { body: { name: 'River', visibility: 'private' } })).board);
  // Goes straight to the service in this process instead of through a request, and passes just the
  // id and the owner of the board; the cast hides that the rest is left out.
  setRole(service.service, { id, owner: mara.id } as never, ilse.id, 'editor');
  const tables = [
    tableOf('plan', { Name: 'text', Light: 'text' }, ['Bridge', 'noon']),
    tableOf('days', { Name: 'text' }, ['Monday']),
  ] as StoredTable[];
  // Both tables are new, hence revision -1, and both come with one transaction.
  const operations = tables.map((table) => ({ tableId: table.id, revision: -1, table }));
  await ask(mara, tableRoutes.transaction, {
    board: id,
    body: { operationId: 'first', catalogRevision: 0, operations },
  });
});
afterEach(async () => {
  // `splice(0)` empties the list as it hands it over, so the next test starts with none. The
  // service stops after the applications, and the profile is removed when nobody uses it any more.
  await Promise.all(apps.splice(0).map((app) => app.stop()));
  await service.stop();
  rmSync(profile, { recursive: true, maxRetries: 5 });
});

const openTeamBoard = async ({ page }: App) =>
  expect(await page.evaluate((id) => board.openLinkedBoard(id), id)).toEqual({ ok: true, value: true });

/**
 * With no profile the spread adds nothing, so `startApp` gets no such key at all rather than one
 * that is undefined.
 */
async function start(member: TestMember, profile?: string): Promise<App> {
  const app = await startApp({ member, ...(profile && { profile }) });
  apps.push(app);
  return app;
}
async function openTable(member: TestMember, profile?: string): Promise<App> {
  const app = await start(member, profile);
  await openTeamBoard(app);
  // The tab comes with the title bar.
  await app.page.mouse.move(600, 1);
  await app.page.click('#organize-tab');
  return app;
}

const cell = ({ page }: App, column: string) => page.locator(`td[data-row="r1"][data-col="${column}"]`);

/** Opens the field over a cell. While it is there, nothing new is seen of others. */
async function open(app: App, column: string): Promise<void> {
  await cell(app, column).click();
  // Keys typed before the field is there would go elsewhere.
  await cell(app, column).locator('.project-cell-input').waitFor();
}
async function type({ page }: App, text: string): Promise<void> {
  // Selects what the field holds, so that the text replaces it. Whoever wants to append types
  // without this helper.
  await page.keyboard.press('Control+a');
  await page.keyboard.type(text);
  await page.keyboard.press('Enter');
}
async function write(app: App, column: string, text: string): Promise<void> {
  await open(app, column);
  await type(app, text);
}

test('what one writes the other reads, also what the service got only after a crash', async () => {
  // Ilse reads throughout. The first change arrives on a line that works, so a later absence is
  // due to the rule below.
  const hers = await openTable(ilse);
  const first = await openTable(mara, profile);
  await write(first, 'Name', 'Weir');
  await expect.poll(() => cell(hers, 'Name').textContent()).toBe('Weir');

  // Matches the sending of table changes alone; reading the board and its tables goes on
  // undisturbed.
  const changes = { method: 'POST', path: `/api/boards/${id}/tables/transaction` };
  const isCutOff = ({ page }: App) => page.locator('.project-recovery', { hasText: 'Could not reach Quillfen.' });
  // The connection ends before the service has taken anything in, so Ilse still sees noon further
  // down. The count is high enough to outlast repeated attempts.
  await service.diagnose('rules', { ...changes, count: 1000, effect: { hangUp: 'before' } });
  await write(first, 'Light', 'dusk');
  // The notice shows that the change failed to leave. Killing the application earlier could hit it
  // before it had tried.
  await isCutOff(first).waitFor();
  // SIGKILL leaves no time to store anything on the way out, so what comes back must have been on
  // disk already.
  first.core.kill('SIGKILL');
  await first.stop();

  // The same profile as before the crash, since the change that was not sent is kept there.
  const second = await openTable(mara, profile);
  await expect.poll(() => cell(second, 'Light').textContent()).toBe('dusk');
  expect(await cell(hers, 'Light').textContent()).toBe('noon');
  // That fails once more, and then goes on by itself.
  await second.page.getByRole('button', { name: 'Retry save' }).click();
  await isCutOff(second).waitFor();
  // A count of 0 lifts the rule. From here nothing is clicked any more: the change has to leave on
  // its own.
  await service.diagnose('rules', { ...changes, count: 0 });
  await expect.poll(() => cell(hers, 'Light').textContent()).toBe('dusk');
});

test('what waits on a silent line holds up no other board, and arrives without its own', async () => {
  // The application reaches the service through this line, while `ask(mara, …)` further down goes
  // past it and works even when the line doesn't.
  const line = await lineTo(service.origin);
  const app = await openTable(line.member(mara));
  // The table must have arrived before the line falls silent, or there would be no cell to write
  // into.
  await cell(app, 'Name').waitFor();
  line.mute(true);
  await write(app, 'Name', 'Weir');
  await write(app, 'Light', 'dusk');
  await app.page.click('#new-board-tab');
  await expect.poll(() => app.page.title()).toBe('Untitled board - Quillfen');
  await app.page.keyboard.press('n');
  // Not awaited yet, because it is raced against twenty seconds on the next line. If saving waits
  // for the silent line, 'held up' wins and the comparison with true fails at once instead of at
  // the test's time limit.
  const saved = app.ask('save-all');
  expect(await Promise.race([saved, setTimeout(20_000, 'held up')])).toBe(true);
  // Nobody has heard yet of what was written before.
  line.cut(true);
  // Unmuted while it is still cut, and joined last, so that what was written before has to be sent
  // anew.
  line.mute(false);
  line.cut(false);
  // Reads what the service holds. The application shows another board at this time, so the changes
  // must arrive without theirs being open.
  const stored = async () =>
    (await ask(mara, tableRoutes.table, { board: id, table: 'plan', query: {} })).table.rows[0];
  await expect.poll(stored).toMatchObject({ values: { Name: 'Weir', Light: 'dusk' } });
  await openTeamBoard(app);
  await app.page.click('#organize-tab');
  await expect.poll(() => cell(app, 'Light').textContent()).toBe('dusk');
  // Nothing may be left waiting once the board is open again.
  expect(await app.page.locator('.project-recovery').isVisible()).toBe(false);
  line.close();
});

test('a table that comes late moves nobody who has gone on', async () => {
  const app = await openTable(mara);
  const { page } = app;
  await cell(app, 'Light').waitFor();
  await page.click('.table-sidebar-toggle');
  const changes = { method: 'POST', path: `/api/boards/${id}/tables/transaction` };
  // Four seconds pass before the new table is stored, enough to go back to the old one and begin
  // to write.
  await service.diagnose('rules', { ...changes, effect: { delay: 4000 } });
  await page.getByRole('button', { name: 'New table' }).first().click();
  await page.keyboard.type('Crew');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Escape');
  // Opened without selecting the text, so what follows is appended: noon, then ' or', then '
  // dusk'.
  await open(app, 'Light');
  await page.keyboard.type(' or');
  // The table arrives in the middle of the sentence. If it took the focus, the rest of the words
  // would miss the cell.
  await page.locator('.side-name', { hasText: 'Crew' }).waitFor();
  await page.keyboard.type(' dusk');
  await page.keyboard.press('Enter');
  await expect.poll(() => cell(app, 'Light').textContent()).toBe('noon or dusk');
  // Crew was created and has no record, so none of the keys ended up in it.
  const { tables } = await ask(mara, tableRoutes.catalog, { board: id, query: {} });
  expect(tables.map(({ name, recordCount }) => `${name} ${recordCount}`)).toEqual(['plan 1', 'days 1', 'Crew 0']);
});

test('nobody deletes unasked what a colleague has linked to a record meanwhile', async () => {
  const app = await openTable(mara);
  const { page } = app;
  await cell(app, 'Light').waitFor();
  await page.click('#board-tab');
  // Pasting text puts an item on the board, which is the thing to be deleted later.
  await app.setClipboard({ formats: { 'text/plain': 'Low light' } });
  await page.keyboard.press('Control+v');
  const item = page.locator('[data-id]', { hasText: 'Low light' }).first();
  const link = { id: (await item.getAttribute('data-id'))!, kind: 'item' } as const;
  // Ilse works without an application here, so nothing in Mara's page tells it beforehand that a
  // link is coming.
  const { table, revision } = await ask(ilse, tableRoutes.table, { board: id, table: 'plan', query: {} });
  // A transaction names the revision of the catalogue beside that of the table, so both are read
  // right before.
  const { revision: catalogRevision } = await ask(ilse, tableRoutes.catalog, { board: id, query: {} });
  const linked = { ...table, rows: table.rows.map((row) => ({ ...row, links: [link] })) };
  const body = { operationId: 'link', catalogRevision, operations: [{ tableId: 'plan', revision, table: linked }] };
  await ask(ilse, tableRoutes.transaction, { board: id, body });
  // Pressed without waiting for the page to learn of the link. The question has to come all the
  // same, and after Cancel the item must still be there.
  await page.keyboard.press('Delete');
  await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click();
  await item.waitFor();
});

test('two who write at the same time are only asked about what both have changed', async () => {
  const [hers, his] = [await openTable(ilse), await openTable(mara)];
  // Different fields of one record: both changes are kept, and nobody is asked.
  await Promise.all([write(hers, 'Name', 'Ferry'), write(his, 'Light', 'dawn')]);
  for (const app of [hers, his])
    await expect
      .poll(async () => [await cell(app, 'Name').textContent(), await cell(app, 'Light').textContent()])
      .toEqual(['Ferry', 'dawn']);

  // Both fields are open before either one types, so both start from 'dawn' and neither sees the
  // other's word in time.
  await Promise.all([open(hers, 'Light'), open(his, 'Light')]);
  await Promise.all([type(hers, 'rain'), type(his, 'fog')]);
  const asked = () => Promise.all([hers, his].map(({ page }) => page.getByText('Review conflicts').isVisible()));
  await expect.poll(asked).toContain(true);
  const [isHers] = await asked();
  // Whoever reaches the service second is asked, and that is left to chance. If the answers are
  // false and true, Mara is the slower one, `mine` is 'fog', and Ilse goes on as the faster.
  const [slower, mine, faster] = isHers ? [hers, 'rain', his] : [his, 'fog', hers];
  // The open question must not keep other news away: the slower one gets the new name and still
  // sees the own draft.
  await write(faster, 'Name', 'Lock');
  await expect
    .poll(async () => [await cell(slower, 'Name').textContent(), await cell(slower, 'Light').textContent()])
    .toEqual(['Lock', mine]);
  await slower.page.getByText('Review conflicts').click();
  expect(await slower.page.getByRole('dialog').textContent()).toMatch(/Light.*Server: .*Your draft: /);
  await slower.page.getByText('Apply my conflicting values').click();
  // After the draft is applied, it has to win on both sides and not just where it was written.
  for (const app of [hers, his]) await expect.poll(() => cell(app, 'Light').textContent()).toBe(mine);

  // The field is open before the record disappears, so the text is written for something that the
  // service no longer has.
  await open(slower, 'Name');
  const { revision: catalogRevision, tables } = await ask(mara, tableRoutes.catalog, { board: id, query: {} });
  const { revision, columns } = tables.find(({ id }) => id === 'plan')!;
  // A table is sent as a whole, so an empty list of rows deletes its records.
  const operations = [{ tableId: 'plan', revision, table: { id: 'plan', name: 'plan', columns, rows: [] } }];
  await ask(mara, tableRoutes.transaction, { board: id, body: { operationId: 'empty', catalogRevision, operations } });
  await type(slower, 'Mill');
  await slower.page.getByText('Review conflicts').click();
  // `textContent` joins neighbouring elements without a space, hence the two words run together.
  expect(await slower.page.getByRole('dialog').textContent()).toContain('Server: deletedYour draft: changed');
  await slower.page.getByText('Keep the server’s values').click();
  for (const app of [hers, his]) await expect.poll(() => cell(app, 'Name').count()).toBe(0);
  await slower.page.locator('.project-recovery').waitFor({ state: 'hidden' });
});

test('whoever loses a record while he reports on it has his words, and goes on with his others', async () => {
  const people = [
    ['Bridge', ilse.id, ''],
    ['Weir', ilse.id, ''],
  ];
  const crew = tableOf('crew', { Name: 'text', Who: 'person', Report: 'longtext' }, ...people) as StoredTable;
  // Reads the revision of the catalogue anew for each change, and takes the table's from the
  // caller. The latter is also part of the operation's id, so the two calls differ. Crew is put
  // first, as the test goes to its cells without choosing a table.
  const change = async (revision: number, table: StoredTable): Promise<void> => {
    const { revision: catalogRevision } = await ask(mara, tableRoutes.catalog, { board: id, query: {} });
    const operations = [{ tableId: 'crew', revision, table }];
    const body = { operationId: `crew-${revision}`, catalogRevision, operations, order: ['crew', 'plan', 'days'] };
    await ask(mara, tableRoutes.transaction, { board: id, body });
  };
  await change(-1, crew);
  const roles = { status: '', start: '', finish: '', photos: '' };
  const policy = { ...roles, assignee: 'Who', notes: 'Report' };
  await ask(mara, tableRoutes.setPolicy, { board: id, table: 'crew', body: policy });
  // Ilse was an editor until now. The policy is in place first, and her application starts
  // afterwards with the new role.
  setRole(service.service, { id, owner: mara.id } as never, ilse.id, 'assigned');

  // Whoever only looks at a board needs somebody who has begun it.
  await openTeamBoard(await start(mara));
  const hers = await openTable(ilse);
  const { page } = hers;
  // The text stays in the open field while the record is given to Mara, and is sent with
  // Control+Enter after that.
  await cell(hers, 'Report').click();
  await page.keyboard.type('Two planks are loose.');
  crew.rows[0]!.values['Who'] = mara.id;
  // Revision 0 is what the first writing, made from -1, has left behind.
  await change(0, crew);
  await page.keyboard.press('Control+Enter');
  const told = page.locator('.project-recovery', { hasText: 'could not be saved' });
  await told.waitFor();
  // The words must still be readable after the refusal. Discarding them clears the notice.
  await told.getByRole('button', { name: 'Show' }).click();
  await page.getByRole('dialog').getByText('Two planks are loose.').waitFor();
  await page.getByRole('button', { name: 'Discard' }).click();
  await told.waitFor({ state: 'hidden' });
  // The second record is still assigned to her, so one refused report mustn't stop the next. The
  // service is asked whether it arrived, because the page would show it either way.
  const report = page.locator('td[data-row="r2"][data-col="Report"]');
  await report.click();
  await page.keyboard.type('Fine.');
  await page.keyboard.press('Control+Enter');
  await expect
    .poll(
      async () => (await ask(mara, tableRoutes.table, { board: id, table: 'crew', query: {} })).table.rows[1]!.values,
    )
    .toMatchObject({ Report: 'Fine.' });
});

test('a new version takes the place of the last, also when it was stored late', async () => {
  const app = await openTable(mara);
  const { page } = app;
  // Counts what can be seen. `media` below also counts what is on the page but hidden, which is
  // how a replaced version is told from a missing one.
  const shown = (on = page) => on.locator('.reference:visible').count();
  const add = async (file: string): Promise<void> => {
    await cell(app, 'Name').click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Add version…' }).click();
    app.answerDialog([join(import.meta.dirname, 'media', file)]);
    await page.getByRole('button', { name: 'Upload a file' }).click();
    await page.locator('td[data-row="r1"]', { hasText: file }).waitFor();
  };
  await add('frames-25.mp4');
  // The first version has to be stored before the rule is set, or its sending would be cut off as
  // well.
  await expect.poll(() => page.getByText('Saved', { exact: true }).isVisible()).toBe(true);
  const changes = { method: 'POST', path: `/api/boards/${id}/tables/transaction` };
  // Here the connection ends after the request, unlike in the test of the crash. The application
  // gets no answer and sends again what the service may already hold.
  await service.diagnose('rules', { ...changes, count: 1000, effect: { hangUp: 'after' } });
  await add('frames-60.mp4');
  await page.locator('.project-recovery').waitFor();
  await service.diagnose('rules', { ...changes, count: 0 });
  // It is sent again without being asked for, even if nobody looks.
  await page.click('#board-tab');
  await expect.poll(() => shown()).toBe(1);

  // Whoever only looks, at another table if at any, sees the same.
  const guest = service.member('Odile');
  setRole(service.service, { id, owner: mara.id } as never, guest.id, 'viewer');
  // Started without the board, because the choice of table has to be stored in the page before the
  // board opens.
  const hers = await start(guest);
  // The key is made of the guest's and the board's id, and points to the table that has no
  // versions in it.
  await hers.page.evaluate((key) => localStorage.setItem(key, 'days'), `table-active:${guest.id}:${id}`);
  await openTeamBoard(hers);
  const media = () => hers.page.locator('.reference').count();
  // Both versions are there for the guest, and the older one is hidden.
  await expect.poll(async () => [await media(), await shown(hers.page)]).toEqual([2, 1]);

  // The new one goes with an undo, and comes back.
  await page.click('#organize-tab');
  for (const [step, left] of [
    ['Undo', 1],
    ['Redo', 2],
  ] as const) {
    await page.locator('.project-table-panel').getByRole('button', { name: step }).click();
    // Counted in the guest's window while Mara undoes and redoes, so each step has to travel
    // through the service.
    await expect.poll(media).toBe(left);
  }
});

test('tables of a board that moves to a team look as they did, and can still be undone', async () => {
  // No team board is opened here: the table is made on the board that the application starts with.
  const { page } = await start(mara);
  await page.mouse.move(600, 1);
  await page.click('#organize-tab');
  await page.getByRole('button', { name: 'New table' }).click();
  await page.getByLabel('Name your table').fill('Shots');
  await page.getByRole('button', { name: 'Create table' }).click();
  await page.getByRole('button', { name: 'Add first record' }).click();
  await page.keyboard.type('Stair');
  await page.keyboard.press('Enter');
  // Chosen before the move, so that there is a view other than the usual one to be kept.
  await page.getByRole('tab', { name: 'Calendar' }).click();

  await page.keyboard.press('Control+s');
  await page.fill('#save-board-name', 'Stairs');
  await page.click('#save-board-dialog [value=save]');
  await expect.poll(() => page.textContent('#toast')).toBe('Saved to My boards on Home.');
  await page.click('#organize-tab');
  // Waits for the tab in its selected state; a calendar that is merely offered wouldn't do.
  await page.getByRole('tab', { name: 'Calendar', selected: true }).waitFor();
  await page.getByRole('tab', { name: 'Table' }).click();
  await page.getByText('Stair', { exact: true }).waitFor();
  // One step takes back the typing of the name, which happened before the board moved. The history
  // must therefore have come along.
  await page.getByRole('button', { name: 'Undo table change' }).click();
  await page.getByText('Stair', { exact: true }).waitFor({ state: 'detached' });
});
