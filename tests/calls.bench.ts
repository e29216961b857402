// How long it takes until somebody who joins a call sees the others, and what a call costs the board beside it.

import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { createBoard } from '../src/cloud/service/boards.ts';
import { liveStore } from '../src/cloud/service/live-store.ts';
import { setRole } from '../src/cloud/service/members.ts';
import { limits } from '../src/model/scene.ts';
import { type App, closedBy, startApp } from './app.ts';
import { effort, middle, report } from './measure.ts';
import { startTestService } from './service.ts';
import { board as boardOf, item } from './small-scene.ts';

const service = await startTestService();
const [mara, ilse] = [service.member('Mara'), service.member('Ilse')];
const id = createBoard(service.service, mara.id, 'Chairs', 'private');
setRole(service.service, { id, owner: mara.id } as never, ilse.id, 'editor');
const notes = Array.from({ length: limits.items }, (_, at) =>
  item(`n${at}`, {
    type: 'note',
    name: 'Note',
    text: `Note ${at}`,
    w: 200,
    h: 120,
    x: (at % 70) * 220,
    y: Math.floor(at / 70) * 140,
  }),
);
liveStore(service.service).begin(id, boardOf({ items: notes }));

const apps = [await startApp({ member: mara }), await startApp({ member: ilse })] as const;
for (const { page } of apps) {
  await page.evaluate((id) => board.openLinkedBoard(id), id);
  await page.waitForSelector('.reference');
}
await wait(5000);

/** The board is moved and zoomed, and comes back to where it was: elsewhere there is more to paint, or less. */
async function move(page: Page): Promise<void> {
  await page.mouse.move(600, 500);
  for (let turn = 0; turn < 90; turn++) {
    await page.mouse.wheel(turn < 45 ? 20 : -20, turn % 30 < 15 ? 60 : -60);
    await wait(40);
  }
}
const { page } = apps[1];
async function efforts(): Promise<number[]> {
  // After a rest the first time takes less.
  await move(page);
  return [await effort(page, () => move(page)), await effort(page, () => move(page))];
}

async function join(app: App): Promise<Page> {
  await app.page.evaluate((id) => void board.openCall(id), id);
  return app.window('call');
}

const first = await join(apps[0]);
await first.click('#camera:enabled');
await first.waitForSelector('.tile[data-camera="on"]');
const delays: number[] = [];
// In turn, as neither the computer nor the board stays the same for minutes.
const alone: number[] = [];
const beside: number[] = [];
for (let round = 0; round < 5; round++) {
  alone.push(...(await efforts()));
  const start = Date.now();
  const second = await join(apps[1]);
  // By the computer's clock, which all pages share.
  const seen = await second.evaluate(
    () =>
      new Promise<number>((done) => {
        const look = (): unknown => {
          const video = document.querySelector<HTMLVideoElement>('.tile[data-camera="on"] video');
          if (!video) return setTimeout(look, 5);
          return video.requestVideoFrameCallback(() => done(Date.now()));
        };
        look();
      }),
  );
  delays.push(seen - start);
  await second.click('#camera:enabled');
  await wait(2000);
  // Others may keep the computer busy; what the board itself has to do is its own.
  beside.push(...(await efforts()));
  await closedBy(second, () => second.click('#leave'));
  await wait(2000);
}
report('From joining a call to the first picture of another member', middle(delays), 2000, ' ms');
report('Moving a full board while in a call / while not, processor time', middle(beside) / middle(alone), 1.1);

for (const app of apps) await app.stop();
await service.stop();
