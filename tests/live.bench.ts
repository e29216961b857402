// Two people on one live board, each with an application of their own: what the board costs because it is live, and how
// long it takes until the other one sees what somebody did.

import { mkdtempSync, rmSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { saveArchive } from '../src/boards/core/save-archive.ts';
import { createBoard } from '../src/cloud/service/boards.ts';
import { liveStore } from '../src/cloud/service/live-store.ts';
import { setRole } from '../src/cloud/service/members.ts';
import { limits, type Scene } from '../src/model/scene.ts';
import { board as boardOf, drawing, item } from '../src/model/small-scene.ts';
import { type App, startApp } from './app.ts';
import { middle, report } from './measure.ts';
import { startTestService } from './service.ts';

const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
const service = await startTestService();
const [mara, ilse] = [service.member('Mara'), service.member('Ilse')];

/** Notes in rows; the first one lies free in the middle of the window. */
function notes(count: number, drawings = 0): Scene {
  const items = Array.from({ length: count }, (_, at) =>
    item(at ? `n${at}` : 'held', {
      ...{ type: 'note', name: 'Note', text: `Note ${at}`, w: 200, h: 120 },
      ...(at ? { x: (at % 70) * 220, y: 900 + Math.floor(at / 70) * 140 } : { x: 600, y: 300 }),
    }),
  );
  const annotations = Array.from({ length: drawings }, (_, at) => {
    const [x, y] = [(at % 250) * 60, 900 + Math.floor(at / 250) * 50];
    return drawing(`d${at}`, {
      points: [
        { x, y },
        { x: x + 40, y: y + 20 },
      ],
    });
  });
  return boardOf({ items, annotations });
}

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

/** When the note next shows elsewhere, or is gone; by the computer's clock, which all pages share. */
const changed = (page: Page): Promise<number> =>
  page.evaluate((held) => {
    const place = () => document.querySelector(held)?.getBoundingClientRect().x;
    const was = place();
    return new Promise<number>((done) => {
      const look = (): unknown => (place() === was ? requestAnimationFrame(look) : done(Date.now()));
      requestAnimationFrame(look);
    });
  }, held);

/** When the page last heard of such an event. */
const next = (page: Page, event: 'pointerup' | 'keydown'): Promise<number> =>
  page.evaluate(
    (event) =>
      new Promise<number>((done) =>
        addEventListener(event, ({ timeStamp }) => done(Date.now() - performance.now() + timeStamp), {
          capture: true,
          once: true,
        }),
      ),
    event,
  );

/** Processor time that the page's main thread needs for some work, in milliseconds. */
async function effort(page: Page, work: () => Promise<void>): Promise<number> {
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Performance.enable', { timeDomain: 'threadTicks' });
  const spent = async () => {
    const { metrics } = await devtools.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === 'TaskDuration')!.value * 1000;
  };
  const before = await spent();
  await work();
  return (await spent()) - before;
}

const apps = [await startApp({ member: mara }), await startApp({ member: ilse })] as const;

const small = teamBoard(notes(500));
for (const app of apps) await openTeamBoard(app, small);
const delays: number[] = [];
for (let round = 0; round < 21; round++) {
  const [released, seen] = [next(apps[0].page, 'pointerup'), changed(apps[1].page)];
  await drag(apps[0].page);
  delays.push((await seen) - (await released));
  await wait(300);
}
report('From the release until the other one sees it, 500 items', middle(delays), 60, ' ms');

/** A film that only its size matters of. */
const film = join(folder, 'film.mp4');
const file = await open(film, 'w');
const block = crypto.getRandomValues(new Uint8Array(65_536));
for (let at = 0; at < 4096; at++) await file.write(block);
await file.close();
const deletions: number[][] = [[], []];
for (const [at, times] of deletions.entries()) {
  const id = teamBoard(notes(20));
  for (const app of apps) await openTeamBoard(app, id);
  const [{ page }, other] = apps;
  if (at) {
    apps[0].answerDialog([film]);
    await page.keyboard.press('Control+i');
    await other.page.waitForSelector('.reference video, .reference [data-media-availability]');
    await wait(20_000);
    await page.keyboard.press('Escape');
  }
  for (let round = 0; round < 9; round++) {
    await page.locator(held).click({ position: { x: 20, y: 100 } });
    // A click on a note begins to write in it.
    await page.keyboard.press('Escape');
    const [pressed, seen] = [next(page, 'keydown'), changed(other.page)];
    await page.keyboard.press('Delete');
    times.push((await seen) - (await pressed));
    const isBack = changed(other.page);
    await page.keyboard.press('Control+z');
    await isBack;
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
