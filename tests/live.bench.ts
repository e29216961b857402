// Two people on one live board, each with an application of their own: what the board costs because it is live, and how
// long it takes until the other one sees what somebody did.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { saveArchive } from '../src/boards/core/save-archive.ts';
import { createBoard } from '../src/cloud/service/boards.ts';
import { liveStore } from '../src/cloud/service/live-store.ts';
import { setRole } from '../src/cloud/service/members.ts';
import { limits, type Scene } from '../src/model/scene.ts';
import { type App, startApp } from './app.ts';
import { writeFilm } from './film.ts';
import { effort, middle, report } from './measure.ts';
import { notes } from './notes.ts';
import { startTestService } from './service.ts';

const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
const service = await startTestService();
const [mara, ilse] = [service.member('Mara'), service.member('Ilse')];

function teamBoard(scene: Scene): string {
  const id = createBoard(service.service, mara.id, 'Chairs', 'private');
  setRole(service.service, { id, owner: mara.id } as never, ilse.id, 'editor');
  liveStore(service.service).begin(id, structuredClone(scene));
  return id;
}

const held = '.reference[data-id=held]';
async function openTeamBoard(app: App, id: string): Promise<void> {
  // Close up, as if it had been looked at before.
  await app.page.evaluate((id) => {
    localStorage.setItem('team-board-views', JSON.stringify({ [id]: { x: 0, y: 0, z: 1 } }));
  }, id);
  const opened = await app.page.evaluate((id) => board.openLinkedBoard(id), id);
  if (!opened.ok || !opened.value) throw new Error('The board did not open.');
  await app.page.waitForSelector(held);
  await wait(3000);
}

/** Drags the note there, and back the next time. */
let isAway = false;
async function drag(page: Page): Promise<void> {
  const { x, y } = (await page.locator(held).boundingBox())!;
  await page.mouse.move(x + 20, y + 100);
  await page.mouse.down();
  isAway = !isAway;
  await page.mouse.move(x + 20 + (isAway ? 100 : -100), y + 100, { steps: 4 });
  await page.mouse.up();
}

type Watch = { seen: Promise<number>; pressed: Promise<number> };

/**
 * Has a page look out for the note to show elsewhere, or to go, and for the next release or key. Answers how to learn
 * when; by the computer's clock, which all pages share.
 */
async function watch(page: Page): Promise<(what: keyof Watch) => Promise<number>> {
  await page.evaluate((held) => {
    const place = () => document.querySelector(held)?.getBoundingClientRect().x;
    const was = place();
    const seen = new Promise<number>((done) => {
      const look = (): unknown => (place() === was ? requestAnimationFrame(look) : done(Date.now()));
      look();
    });
    const pressed = new Promise<number>((done) => {
      for (const event of ['pointerup', 'keydown'])
        addEventListener(event, ({ timeStamp }) => done(Date.now() - performance.now() + timeStamp), {
          capture: true,
          once: true,
        });
    });
    Object.assign(globalThis, { seen, pressed });
  }, held);
  return (what) => page.evaluate((what) => (globalThis as unknown as Watch)[what], what);
}

/** How long it takes until one page shows what is done on the other, in milliseconds. */
async function delay([from, to]: readonly Page[], work: () => Promise<void>): Promise<number> {
  const [source, target] = [await watch(from!), await watch(to!)];
  await work();
  return (await target('seen')) - (await source('pressed'));
}

const apps = [await startApp({ member: mara }), await startApp({ member: ilse })] as const;

const pages = apps.map((app) => app.page);

const small = teamBoard(notes(500));
for (const app of apps) await openTeamBoard(app, small);
const delays: number[] = [];
for (let round = 0; round < 21; round++) {
  delays.push(await delay(pages, () => drag(pages[0]!)));
  await wait(300);
}
report('From the release until the other one sees it, 500 items', middle(delays), 60, ' ms');

const film = join(folder, 'film.mp4');
await writeFilm(film, 2 ** 28);
const deletions: number[][] = [[], []];
for (const [at, times] of deletions.entries()) {
  const id = teamBoard(notes(20));
  for (const app of apps) await openTeamBoard(app, id);
  const [page, other] = pages as [Page, Page];
  if (at) {
    apps[0].answerDialog([film]);
    await page.keyboard.press('Control+i');
    await other.waitForFunction(() => document.querySelectorAll('.reference').length === 21);
    // The film and its copies are on their way.
    await wait(20_000);
    await page.keyboard.press('Escape');
  }
  for (let round = 0; round < 21; round++) {
    await page.locator(held).click({ position: { x: 20, y: 100 } });
    // A click on a note begins to write in it.
    await page.keyboard.press('Escape');
    times.push(await delay(pages, () => page.keyboard.press('Delete')));
    await page.keyboard.press('Control+z');
    await other.waitForSelector(held);
    await wait(500);
  }
}
const [empty, full] = deletions.map(middle);
report('Deleting a note beside 256 MB of film / on an empty board', full! / empty!, 1.5);

const large = notes(limits.items, limits.annotations - 1000);
const local = join(folder, 'board.pelliton');
await saveArchive(local, large, () => undefined);
const id = teamBoard(large);
const efforts: number[][] = [[], []];
const { page } = apps[0];
for (const [at, times] of efforts.entries()) {
  if (at) await openTeamBoard(apps[0], id);
  else {
    apps[0].answerDialog([local]);
    await page.keyboard.press('Control+o');
    await page.waitForFunction(() => document.title.includes('board.pelliton'));
    await wait(3000);
  }
  for (let round = 0; round < 15; round++) {
    times.push(await effort(page, () => drag(page)));
    await wait(300);
  }
}
const [alone, together] = efforts.map(middle);
console.log(
  `A drag on a full board takes ${alone!.toFixed(0)} ms of processor time, ${together!.toFixed(0)} on a live one.`,
);
report('A drag on a live board / on a local one, 5000 items and 49,000 drawings', together! / alone!, 1.2);

for (const app of apps) await app.stop();
await service.stop();
rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
