// Several people on one board, each with an application of their own.

import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { ask } from '../src/cloud/core/ask.ts';
import { boardRoutes } from '../src/cloud/routes.ts';
import { setRole } from '../src/cloud/service/members.ts';
import { settlePairing } from '../src/cloud/service/pairing.ts';
import { closeSession } from '../src/cloud/service/sessions.ts';
import { type App, startApp, startCore, until } from './app.ts';
import { attach } from './attach.ts';
import { startDesktop } from './desktop.ts';
import { type Line, lineTo } from './line.ts';
import { startTestService, type TestMember, type TestService } from './service.ts';
import { signIn } from './signed-in.ts';
import { soon } from './soon.ts';

// Well above the 60 seconds that closing against a silent service is measured with below, so that
// this expectation can fail by itself before the test runs out of time.
vi.setConfig({ testTimeout: 180_000 });

/**
 * Shared by all tests here. Each profile gets a folder of its own in it, so a test finds earlier
 * work only where it passes the same profile again.
 */
const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
const picture = join(folder, 'Oak.png');
let service: TestService;
let line: Line;
/**
 * Made anew for each test, in a fixed order: 0 is Mara, who owns what teamBoard makes, 1 is Ilse,
 * 2 is Tomas. Tests choose a person by this index.
 */
let people: TestMember[];
beforeAll(async () => {
  await sharp({ create: { width: 300, height: 200, channels: 3, background: '#1d3557' } }).toFile(picture);
});
/**
 * What is still running and has to be stopped after the test. Whoever starts an application
 * without open adds it here, and whoever stops one takes it out.
 */
const apps: App[] = [];
beforeEach(async () => {
  service = await startTestService();
  // The people reach the service through this line, while the tests call the service directly. So
  // a test can cut the people off and still see and change what the service has.
  line = await lineTo(service.origin);
  people = ['Mara', 'Ilse', 'Tomas'].map((name) => line.member(service.member(name)));
});
afterEach(async () => {
  // The splice empties the list as it hands it over, so the next test begins with none.
  // Applications stop before the line and the service that they talk to.
  for (const app of apps.splice(0)) await app.stop();
  line.close();
  await service.stop();
});
afterAll(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));

/**
 * The first of the people makes the board as any client would. The others become editors by a
 * direct call to the service, so no invitation has to be accepted in a window.
 */
async function teamBoard(name = 'Chairs'): Promise<string> {
  const [owner, ...others] = people;
  const { id } = (await ask(owner!, boardRoutes.createBoard, { body: { name, visibility: 'private' } })).board;
  for (const each of others) setRole(service.service, { id, owner: owner!.id } as never, each.id, 'editor');
  return id;
}

async function open(who: number, id: string, profile?: string): Promise<App> {
  // Without a profile the key is left out altogether, because spreading undefined adds nothing.
  const app = await startApp({ member: people[who]!, ...(profile && { profile }) });
  // Listed before the board is opened, so that the application is stopped even if the opening
  // fails.
  apps.push(app);
  await openOn(app, id);
  return app;
}
/**
 * Both parts of the answer matter: ok with the value false is what comes when somebody chose to
 * stay on the board they had.
 */
const openOn = async (app: App, id: string) =>
  expect(await app.page.evaluate((id) => board.openLinkedBoard(id), id)).toEqual({ ok: true, value: true });

/** What lies on the board, and where, the lowest first. */
const seen = ({ page }: App) =>
  page.evaluate(() =>
    [...document.querySelectorAll<HTMLElement>('.reference')]
      .sort((a, b) => Number(a.style.zIndex) - Number(b.style.zIndex))
      .map(({ textContent, style }) => `${textContent} ${style.translate}`),
  );
/**
 * Compares text, position and stacking order, since seen sorts by z-index. The same notes stacked
 * differently aren't alike.
 */
const alike = (one: App, other: App) => soon(async () => expect(await seen(one)).toEqual(await seen(other)));
/**
 * In the order of the document, unlike seen, and without positions.
 */
const contents = (app: App) => app.page.locator('.reference').allTextContents();

/**
 * Pastes the text as a new note and waits until the writer's own page shows it. That says nothing
 * about the service; where this matters, saved has to follow.
 */
async function writeNote(app: App, text: string): Promise<void> {
  await app.setClipboard({ formats: { 'text/plain': text } });
  await app.page.keyboard.press('Control+v');
  await expect.poll(() => contents(app)).toContain(text);
}
/** Until the service has all that was done there. The page doesn't say so of what takes less than a second. */
const saved = (app: App) => expect.poll(() => app.ask('save-all')).toBe(true);

test('everybody works as if alone, and all see the same', async () => {
  const id = await teamBoard();
  const [mara, ilse] = [await open(0, id), await open(1, id)];
  await writeNote(mara, 'Oak or ash?');
  await expect.poll(() => contents(ilse)).toEqual(['Oak or ash?']);

  // Mara holds the note while Ilse adds, moves and takes away.
  const note = mara.page.locator('.reference');
  const { x, y } = (await note.boundingBox())!;
  // Takes hold inside the note and pulls it 100 to the right and 50 down. The button stays down
  // until all the work of Ilse has arrived.
  await mara.page.mouse.move(x + 30, y + 100);
  await mara.page.mouse.down();
  await mara.page.mouse.move(x + 130, y + 150, { steps: 5 });
  await mara.drawn();
  // Where the note is under Mara's hand, read after drawing has caught up with the last move. It
  // must still be there when the work of Ilse has come.
  const held = await note.boundingBox();
  for (const text of ['Ash', 'Beech']) await writeNote(ilse, text);
  // Takes back Beech, the later of the two notes, so only Ash may be left beside the first one in
  // the end.
  await ilse.page.keyboard.press('Control+z');
  await ilse.page.keyboard.press('ArrowRight');
  // First the service must have the work of Ilse, then Mara's application must have heard of it.
  // Without both waits, a single note in the next check could just mean that nothing had come yet.
  await saved(ilse);
  await mara.heard();
  // Still one note, and not moved: what others do isn't shown while something is being dragged. It
  // appears after the release.
  expect([await note.count(), await note.first().boundingBox()]).toEqual([1, held]);
  await mara.page.mouse.up();
  await expect.poll(() => contents(mara)).toEqual(['Oak or ash?', 'Ash']);
  await alike(ilse, mara);

  // Each takes back their own work alone.
  await mara.page.keyboard.press('Control+z');
  // Two steps, because Mara did two things: she pasted the note and moved it. Ash is the work of
  // Ilse and stays.
  await mara.page.keyboard.press('Control+z');
  await expect.poll(() => contents(ilse)).toEqual(['Ash']);
  await saved(mara);
});

// A test program that drives the page would pretend that it always has the focus.
test.runIf(process.platform === 'linux')('who works in another program sees beside it what the others do', async () => {
  const id = await teamBoard();
  const ilse = await open(1, id);
  await writeNote(ilse, 'Ring the florist');
  const { display, openOther } = await startDesktop();
  const profile = mkdtempSync(join(folder, 'beside-'));
  // Started without the usual helper, so this one isn't in the list of applications and the test
  // must end it itself.
  const { core, ended, port } = await startCore({ profile, display, env: await signIn(profile, people[0]!) });
  try {
    const mara = await attach(port);
    await mara.run((id) => board.openLinkedBoard(id), id);
    const texts = () => mara.run(() => [...document.querySelectorAll('.note')].map((note) => note.textContent));
    await expect.poll(texts).toEqual(['Ring the florist']);
    const press = async (): Promise<void> => {
      // Runs inside the page, so it can use nothing from the test around it. The point is close to
      // the upper left corner, which puts the caret before the first letter.
      const place = () => {
        const { x, y } = document.querySelector('.note')!.getBoundingClientRect();
        return [x + 8, y + 8] as const;
      };
      const [x, y] = await mara.run(place);
      await mara.mouse('Pressed', x, y, 'left');
      await mara.mouse('Released', x, y, 'left');
    };
    await press();
    await expect.poll(() => mara.run(() => document.body.classList.contains('writing'))).toBe(true);
    await mara.send('Input.insertText', { text: 'First: ' });
    const close = openOther();
    // The other window must really have taken the focus, or the rest would only show what happens
    // in the program in front.
    await expect.poll(() => mara.run(() => document.hasFocus())).toBe(false);
    await writeNote(ilse, 'Oak or ash?');
    await expect.poll(texts, { timeout: 20_000 }).toContain('Oak or ash?');
    // What Mara has typed so far gets to Ilse although Mara hasn't finished writing.
    await expect.poll(() => contents(ilse)).toContain('First: Ring the florist');
    close();
    await expect.poll(() => mara.run(() => document.body.classList.contains('writing'))).toBe(true);
    // The caret is where it was: after "First: " comes "today, ", and then the old text, "Ring the
    // florist".
    await mara.send('Input.insertText', { text: 'today, ' });
    await expect.poll(() => contents(ilse)).toContain('First: today, Ring the florist');
  } finally {
    core.kill();
    await ended;
  }
});

test('pictures come along, once, and are there the next day', async () => {
  const id = await teamBoard();
  const profile = mkdtempSync(join(folder, 'ilse-'));
  const [mara, ilse] = [await open(0, id), await open(1, id, profile)];
  const media = `/api/boards/${id}/canvas/assets/`;
  const trouble = { method: 'GET', path: `${media}*` };
  // Enough refusals for every download that the test can cause, until the rule is lifted with a
  // count of 0.
  await service.diagnose('rules', { ...trouble, count: 1000, effect: { status: 503 } });
  mara.answerDialog([picture]);
  await mara.page.keyboard.press('Control+i');
  const retry = ilse.page.getByRole('button', { name: 'Retry download' });
  const downloads = async () => (await service.requests()).filter(({ path }) => path.startsWith(media)).length;
  await retry.waitFor();
  // This very button, not whichever matches later: a failed try brings a new one. When the old one
  // has gone, the click has taken effect, and the next wait finds the button of the second
  // failure.
  const first = await retry.elementHandle();
  await first!.click();
  await first!.waitForElementState('hidden');
  await retry.waitFor();
  const tries = await downloads();
  // Once the service is back, nobody has to ask for each.
  await service.diagnose('rules', { ...trouble, count: 0 });
  // Ilse's application has to connect again after this, and should then fetch the picture without
  // a click.
  await service.diagnose('streams', { place: `board:${id}` });
  const shown = (app: App) =>
    app.page.evaluate(() => document.querySelector<HTMLImageElement>('.reference img')?.naturalWidth);
  await expect.poll(() => shown(ilse)).toBe(300);
  // Exactly one more request than before: if three had failed, the fourth brings the picture.
  expect(await downloads()).toBe(tries + 1);
  await ilse.stop();
  // Already stopped, so the clean-up after the test mustn't find it.
  apps.splice(apps.indexOf(ilse), 1);
  const again = await open(1, id, profile);
  await expect.poll(() => shown(again)).toBe(300);
  // The count hasn't grown, so after the restart the picture came from what the profile had kept.
  expect(await downloads()).toBe(tries + 1);
});

/** What a crash would leave here: the copy of the board, and the changes that the service doesn't have. */
function kept(profile: string): string {
  // Reads all such files as one text, so that a test needn't know which of them holds a change at
  // the moment.
  const folder = join(profile, 'team-board-cache');
  const files = readdirSync(folder, { recursive: true }).filter((name) =>
    /(live-pending\.json|complete\.json(\.since)?)$/.test(`${name}`),
  );
  return files.map((name) => readFileSync(join(folder, `${name}`), 'utf8')).join();
}

test('without the service work goes on, also after a crash, and arrives later', async () => {
  const id = await teamBoard('Trains');
  const profile = mkdtempSync(join(folder, 'mara-'));
  let mara = await open(0, id, profile);
  for (const text of ['Before', 'Done']) await writeNote(mara, text);
  await saved(mara);
  // From here on nothing gets through, whereas Before and Done are already at the service.
  line.cut(true);
  await expect.poll(() => mara.page.textContent('#scene-name')).toContain('Live sync paused');
  // The note pasted last is still selected, so this deletes Done.
  await mara.page.keyboard.press('Delete');
  await expect.poll(() => contents(mara)).toEqual(['Before']);
  for (const text of ['In the train', 'In the tunnel']) await writeNote(mara, text);
  // Waits until the work is on the disk. What existed only in memory would be lost with the kill,
  // and the test would fail by chance.
  for (const text of ['Before', 'In the tunnel']) await expect.poll(() => kept(profile)).toContain(text);
  // This signal can't be caught, so the application has no chance to write anything as it ends.
  mara.core.kill('SIGKILL');
  await mara.ended;
  await mara.stop();
  apps.splice(0);

  // There is a copy of the board, with all that was done here.
  mara = await startApp({ member: people[0]!, profile });
  apps.push(mara);
  // The line is still cut, so all that shows now comes from this computer. Done must stay deleted
  // there too.
  await mara.page.dblclick('#recent-board-tabs [title="Open Trains"]');
  await mara.answerBox('Open recovery copy');
  await expect.poll(() => contents(mara)).toEqual(['Before', 'In the train', 'In the tunnel']);
  await expect.poll(() => mara.page.title()).toBe('Trains (local recovery) - Quillfen');

  line.cut(false);
  await openOn(mara, id);
  // Read once, without polling: the work from the time without a service must be there as soon as
  // the board is open.
  expect(await contents(mara)).toEqual(['Before', 'In the train', 'In the tunnel']);
  // Ilse has only what the service has, so her view proves that the changes arrived.
  await alike(await open(1, id), mara);
});

test('a service that doesn’t answer holds up neither another board nor the end', async () => {
  const id = await teamBoard();
  const profile = mkdtempSync(join(folder, 'patient-'));
  let mara = await open(0, id, profile);
  // Each answer takes a minute, for this board alone. The two methods are silenced one by one, for
  // reading and for sending, and a count of 0 ends it.
  const silence = { path: `/api/boards/${id}/canvas*`, count: 1000, effect: { delay: 60_000 } };
  for (const method of ['GET', 'POST']) await service.diagnose('rules', { ...silence, method });
  await writeNote(mara, 'Oak');
  // Whoever goes to a board that doesn't come is soon asked, and can stay.
  const other = await teamBoard('Tables');
  await service.diagnose('rules', { ...silence, method: 'GET', path: `/api/boards/${other}/canvas` });
  // Not awaited yet: the call is answered only after the question in the window is, and waiting
  // here would block the test.
  const coming = mara.page.evaluate((next) => board.openLinkedBoard(next), other);
  await mara.answerBox('Cancel');
  expect(await coming).toEqual({ ok: true, value: false });
  await writeNote(mara, 'Elm');
  await mara.page.keyboard.press('Control+z');
  // Oak hasn't been confirmed by the service, and yet the change to a new board must not wait for
  // it.
  await mara.page.click('#new-board-tab');
  await expect.poll(() => mara.page.title()).toBe('Untitled board - Quillfen');
  for (const method of ['GET', 'POST']) await service.diagnose('rules', { ...silence, method, count: 0 });
  await openOn(mara, id);
  expect(await contents(mara)).toEqual(['Oak']);

  for (const method of ['GET', 'POST']) await service.diagnose('rules', { ...silence, method });
  await writeNote(mara, 'Ash');
  const begun = Date.now();
  await mara.page.click('#close');
  await mara.ended;
  // Before any answer.
  expect(Date.now() - begun).toBeLessThan(60_000);
  for (const method of ['GET', 'POST']) await service.diagnose('rules', { ...silence, method, count: 0 });
  // Ends the rest of the first run before the same profile is used again. Ash was never confirmed,
  // so it has to come out of that profile.
  await mara.stop();
  apps.splice(0);
  mara = await open(0, id, profile);
  expect(await contents(mara)).toEqual(['Oak', 'Ash']);
});

/** The member is signed out in the middle of his work, and somebody signs in. */
async function signInAnew(app: App, member: TestMember, next: () => string): Promise<void> {
  // The session ends before the note is written, so the service can't accept Oak and it stays
  // unsent.
  closeSession(service.service, member.token);
  await writeNote(app, 'Oak');
  await expect.poll(() => app.page.textContent('#scene-name')).toContain('Signed out');
  await app.page.click('#titlebar .brand');
  const home = await app.window('home');
  await home.waitForLoadState();
  await home.click('#signin');
  // The link that the application wanted to open in a browser. Its parameter names the pairing,
  // which the next line settles as if somebody had agreed there.
  const address = new URL(await until(() => app.links.shift()));
  // The account is asked for only now, so that next can change accounts after the application has
  // noticed that it is signed out.
  settlePairing(service.service, address.searchParams.get('desktop')!, next());
  await expect.poll(() => app.page.title()).toBe('Untitled board - Quillfen');
  expect(await contents(app)).toEqual([]);
}
async function openAsVera(): Promise<{ app: App; vera: TestMember }> {
  const vera = service.member('Vera');
  const { board: made } = await ask(vera, boardRoutes.createBoard, { body: { name: 'Lamps', visibility: 'team' } });
  // push answers the new length, 4, so Vera is at 3. The others need no role, as her board is open
  // to the team.
  return { app: await open(people.push(vera) - 1, made.id), vera };
}

test('after a sign-in has expired nobody else goes on in its name', async () => {
  const { app, vera } = await openAsVera();
  await signInAnew(app, vera, () => people[1]!.id);
  // Ilse has signed in, and the unsent note of Vera isn't offered to her.
  expect(await app.page.evaluate(() => board.recoveries())).toEqual({ ok: true, value: [] });
});

test('who gets a new account from a service that was restored is given what was open', async () => {
  const { app, vera } = await openAsVera();
  await signInAnew(app, vera, () => {
    // Gives the old account another address, so that asking for Vera again makes a new account
    // instead of finding this one.
    service.service.store.run("UPDATE accounts SET email = 'gone@northlight.example' WHERE id = ?", vera.id);
    return service.member('Vera').id;
  });
  await expect.poll(() => app.page.textContent('#toast')).toContain('is kept among the recovered boards. Show');
  await app.page.waitForSelector('#recover-board', { state: 'attached' });
  // On a busy computer it may have gone by now.
  await app.page.dispatchEvent('#toast button', 'click');
  await app.page.locator('.recoveries button').first().click();
  await expect.poll(() => contents(app)).toEqual(['Oak']);
});

test('who loses the right to edit in mid-sentence finds it in a copy', async () => {
  const id = await teamBoard();
  const [mara, ilse] = people as [TestMember, TestMember];
  const app = await open(1, id);
  await writeNote(app, 'Oak');
  // Oak must be at the service before the right is taken away, so that only the rest of the
  // sentence is in question.
  await saved(app);
  await app.page.dblclick('.reference');
  await app.page.keyboard.press('Control+End');
  setRole(service.service, { id, owner: mara.id } as never, ilse.id, 'viewer');
  // Seven characters at a tenth of a second each, so the loss of the right comes while the
  // sentence is being written.
  await app.page.keyboard.type(' or ash', { delay: 100 });
  await expect
    .poll(() => app.page.textContent('#toast'))
    .toBe('This board is view only now. Your last changes are kept on this computer.');
  // Typed after the notice, and still part of the sentence: the copy opened at the end has the
  // question mark too.
  await app.page.keyboard.type('?');
  await app.page.keyboard.press('Escape');
  await expect.poll(() => app.page.textContent('#scene-name')).toContain('View only');
  await app.page.click('#new-board-tab');
  await expect.poll(() => contents(app)).toEqual([]);
  const again = () => app.page.evaluate((id) => board.openLinkedBoard(id), id);
  expect(await again()).toMatchObject({ ok: false });
  await app.page.click('#header-more');
  await app.page.click('#recover-board');
  await app.page.locator('.recoveries button').first().click();
  await expect.poll(() => contents(app)).toEqual(['Oak or ash?']);
});

test('a board of this computer becomes a team board, with its pictures and its undo', async () => {
  const mara = await startApp({ member: people[0]! });
  apps.push(mara);
  const { page } = mara;
  mara.answerDialog([picture]);
  await page.keyboard.press('Control+i');
  await expect.poll(() => page.locator('.reference').count()).toBe(1);
  await writeNote(mara, 'Oak');
  await page.keyboard.press('f');
  await mara.drawn();
  // The note is also a reference, so the picture is found by its image.
  const placeOf = ({ page }: App) => page.locator('.reference:has(img)').boundingBox();
  const place = await placeOf(mara);
  await page.keyboard.press('Control+s');
  await page.fill('#save-board-name', 'Tables');
  await expect.poll(() => page.textContent('#save-board-place')).toMatch(/^Cloud · .*On this device$/);
  // A film may be on its way for hours.
  const uploads = { method: 'POST', path: '/api/media-uploads', effect: { status: 503 } };
  await service.diagnose('rules', { ...uploads, count: 99 });
  await page.click('#save-board-dialog [value=save]');
  await expect.poll(() => page.textContent('#toast')).toBe('Saved to My boards on Home.');
  await service.diagnose('rules', { ...uploads, count: 0 });
  // The board is now another one, but the picture must not jump in the window.
  await expect.poll(() => placeOf(mara)).toEqual(place);

  const { boards } = await ask(people[0]!, boardRoutes.boards, { query: { q: 'Tables' } });
  // One board, however often the uploads were refused.
  expect(boards).toHaveLength(1);
  // Undo reaches back to before the board was saved to the cloud: it removes the note and leaves
  // the picture. The redo brings the note back before Ilse comes.
  await page.keyboard.press('Control+z');
  await expect.poll(() => contents(mara)).toHaveLength(1);
  await page.keyboard.press('Control+y');
  setRole(service.service, { id: boards[0]!.id, owner: people[0]!.id } as never, people[1]!.id, 'editor');
  const ilse = await open(1, boards[0]!.id);
  await alike(ilse, mara);
  // Who opens it sees all of it.
  await expect.poll(() => placeOf(ilse)).toEqual(place);
  await writeNote(mara, 'Ash');
  await expect.poll(() => contents(ilse)).toContain('Ash');
});
