// Records take media from shared links: the whole way from the table to the site and back to the saved board.

import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { ask } from '../src/cloud/core/ask.ts';
import { readLiveCopy } from '../src/cloud/core/live-copy.ts';
import { boardRoutes, liveRoutes } from '../src/cloud/routes.ts';
import type { StoredTable } from '../src/tables/changes/requests.ts';
import { tableRoutes } from '../src/tables/routes.ts';
import { type App, type AppOptions, startApp } from './app.ts';
import { tableOf } from './example-table.ts';
import { startTestService, type TestMember, type TestService } from './service.ts';
import { type SharedSites, startSharedSites } from './shared-sites.ts';

let service: TestService;
let mara: TestMember;
let sites: SharedSites;
beforeAll(async () => {
  [service, sites] = await Promise.all([startTestService(), startSharedSites()]);
  // A member belongs to a running service, so this has to wait for the start.
  mara = service.member('Mara');
});
let app: App;
const start = async (options: AppOptions = {}): Promise<App> => {
  // Kept outside the test, because the staging folder is looked up in this application's profile
  // and the clean-up stops it. The environment comes last and replaces one in the options.
  app = await startApp({ ...options, env: sites.env });
  return app;
};
afterEach(() => app.stop());
afterAll(() => Promise.all([service.stop(), sites.stop()]));

/** What waits to be taken over by the board. */
const staged = (): string[] => readdirSync(join(app.profile, 'media-cache/project-imports'));

test('a reviewed video becomes the next version of a record, and a failed upload is repeated alone', async () => {
  sites.review('s/view/stair', { name: 'Stair.mp4', comments: [['Ana', '00:00:01:00', 'Darker']] });
  const { id } = (await ask(mara, boardRoutes.createBoard, { body: { name: 'River', visibility: 'private' } })).board;
  const table = tableOf('plan', { Name: 'text', Source: 'source' }, ['Stair']) as StoredTable;
  const operations = [{ tableId: 'plan', revision: -1, table }];
  const body = { operationId: 'first', catalogRevision: 0, operations };
  // The board and its table are on the service before the application starts, so it opens them as
  // a team's existing work.
  await ask(mara, tableRoutes.transaction, { board: id, body });

  const { page } = await start({ member: mara });
  expect(await page.evaluate((id) => board.openLinkedBoard(id), id)).toEqual({ ok: true, value: true });
  await page.mouse.move(600, 1);
  await page.click('#organize-tab');
  const uploads = { method: 'POST', path: '/api/media-uploads' };
  // The application also tries by itself.
  const busy = { count: 1000, effect: { status: 503, error: 'Storage is busy.' } };
  await service.diagnose('rules', { ...uploads, ...busy });
  // Imports until the upload has failed and leaves the dialog open: the caller decides whether to
  // close it or to retry.
  const importInVain = async (): Promise<void> => {
    await page.locator('td[data-col="Source"]').click();
    await page.getByRole('button', { name: 'Add source' }).click();
    await page.getByLabel('Shared file link').fill('https://next.frame.io/share/s/view/stair');
    await page.getByRole('button', { name: 'Import to board' }).click();
    await page.getByRole('heading', { name: 'Import needs attention' }).waitFor();
    expect(await page.getByRole('dialog').getByRole('status').textContent()).toBe('Storage is busy.');
  };
  await importInVain();
  // The video is already on the board while its upload is in trouble; closing the dialog takes it
  // off again.
  expect(await page.locator('.reference').count()).toBe(1);
  await page.getByRole('dialog').getByRole('button', { name: 'Close' }).click();
  await expect.poll(() => page.locator('.reference').count()).toBe(0);
  // The next start takes it away.
  await expect.poll(staged).toEqual([expect.any(String), expect.stringMatching(/\.uploaded$/)]);
  // The two names left by the import that was given up. The second attempt must neither use nor
  // remove them.
  const givenUp = staged();

  await importInVain();
  // The two from before and the new download, which has no ".uploaded" beside it yet.
  expect(staged()).toHaveLength(3);
  const asked = sites.requests.length;
  // A count of 0 lifts the rule, so uploads work from here on.
  await service.diagnose('rules', { ...uploads, count: 0 });
  await page.getByRole('button', { name: 'Retry' }).click();
  await page.getByText('v1 · Stair.mp4').waitFor();
  // Retrying sends the file that is already staged: the shared site gets no further request.
  expect(sites.requests).toHaveLength(asked);
  await expect.poll(staged).toEqual(givenUp);
  const state = await ask(mara, liveRoutes.live, { board: id, query: {} });
  // The answer may come without a scene; the list is then empty, and the next check fails plainly.
  const [item] = 'scene' in state ? state.scene.items : [];
  expect(item).toMatchObject({ name: 'Stair.mp4', frameio: { fileId: 'stair' } });
  // One second of time code is expected at 1.001 seconds: it is not taken for clock time.
  expect(item!.videoComments).toMatchObject([{ author: 'Ana', text: 'Darker', start: 1.001 }]);

  // Without a network the board would open with it, too.
  const copy = () => readLiveCopy(join(app.profile, 'team-board-cache'), mara.id, id);
  // The copy is written some time after the import, and there may be none at first.
  await expect.poll(async () => (await copy())?.assets).toMatchObject([{ name: 'Stair.mp4' }]);

  // Author and time stay the same and only the text differs, so this tests a comment that has
  // changed.
  sites.review('s/view/stair', { name: 'Stair.mp4', comments: [['Ana', '00:00:01:00', 'Lighter']] });
  await page.getByRole('button', { name: 'Source actions' }).click();
  await page.getByRole('menuitem', { name: 'Fetch comments' }).click();
  await page.getByText('1 comments imported or updated.').waitFor();
});

test('a board of this computer takes shared files, too, but none that can’t be shown', async () => {
  const picture = { type: 'image/jpeg', body: readFileSync('docs/board.jpg') };
  sites.file('www.dropbox.com/s/1/coast.jpg', picture);
  // The first 100 bytes still begin like a JPEG and are sent as one, but there is no whole picture
  // to decode.
  sites.file('www.dropbox.com/s/1/broken.jpg', { ...picture, body: picture.body.subarray(0, 100) });
  const { page } = await start();
  await page.mouse.move(600, 1);
  await page.click('#organize-tab');
  await page.getByRole('button', { name: 'New table' }).click();
  await page.getByLabel('Name your table').fill('Shots');
  await page.getByRole('button', { name: 'Create table' }).click();
  await page.getByRole('button', { name: 'Add record' }).click();
  await page.keyboard.type('Coast');
  await page.keyboard.press('Enter');
  // Begins at the record's menu each time, so it needs a table with a row and no open dialog.
  const importFile = async (name: string): Promise<void> => {
    await page.locator('td[data-row]').first().click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Add version…' }).click();
    await page.getByRole('button', { name: 'Use a shared link' }).click();
    await page.getByLabel('Shared file link').fill(`https://www.dropbox.com/s/1/${name}?dl=0`);
    await page.getByLabel('Shared file link').press('Enter');
  };
  await importFile('broken.jpg');
  await page.getByText('Could not read broken.jpg.').waitFor();
  // A file that can't be read leaves nothing behind, unlike a failed upload, which keeps its
  // download for a retry.
  await expect.poll(staged).toEqual([]);
  await page.getByRole('button', { name: 'Close', exact: true }).last().click();

  await importFile('coast.jpg');
  await page.getByText('v1 · coast.jpg').waitFor();
  // The file stays staged beside a second entry of the same name with ".uploaded" at its end.
  await expect.poll(() => staged()[1]).toBe(`${staged()[0]}.uploaded`);
});
