// Members talk to each other, each in an application of their own. Cameras and microphones are the browser's own
// stand-ins: a picture that moves, and a beep every second.

import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { directCallRoutes } from '../src/calls/routes.ts';
import { conversationRoutes } from '../src/chat/routes.ts';
import { ask } from '../src/cloud/core/ask.ts';
import { boardRoutes } from '../src/cloud/routes.ts';
import { peopleRoutes } from '../src/people/routes.ts';
import { type App, closedBy, startApp } from './app.ts';
import { type Line, lineTo } from './line.ts';
import { startTestService, type TestMember, type TestService } from './service.ts';

vi.setConfig({ testTimeout: 240_000, expect: { poll: { timeout: 40_000 } } });

let service: TestService;
let line: Line;
let people: TestMember[];
const apps: App[] = [];
beforeAll(async () => {
  service = await startTestService();
  line = await lineTo(service.origin);
  people = ['Mara Lind', 'Ilse Verhoeven', 'Jonas Berg'].map((name) => line.member(service.member(name)));
});
afterEach(async () => {
  line.cut(false);
  await Promise.all(apps.splice(0).map((app) => app.stop()));
});
afterAll(async () => {
  line.close();
  await service.stop();
});

async function start(member: TestMember): Promise<App> {
  const app = await startApp({ member });
  apps.push(app);
  return app;
}

/** How many pictures a video has shown so far. */
const frames = (page: Page, video: string) =>
  page.evaluate((selector) => {
    const shown = document.querySelector<HTMLVideoElement>(selector);
    return shown ? shown.getVideoPlaybackQuality().totalVideoFrames : 0;
  }, video);

/** The loudest moment within a second and a half, of all that the page plays. */
const loudness = (page: Page) =>
  page.evaluate(async () => {
    const context = new AudioContext();
    const meter = context.createAnalyser();
    for (const player of document.querySelectorAll('audio'))
      if (player.srcObject && !player.paused)
        context.createMediaStreamSource(player.srcObject as MediaStream).connect(meter);
    const samples = new Float32Array(meter.fftSize);
    let loudest = 0;
    for (const end = performance.now() + 1500; performance.now() < end; await new Promise(requestAnimationFrame)) {
      meter.getFloatTimeDomainData(samples);
      loudest = Math.max(loudest, ...samples);
    }
    await context.close();
    return loudest;
  });

test('three members see and hear each other in the call of their board', async () => {
  const { board: made } = await ask(people[0]!, boardRoutes.createBoard, {
    body: { name: 'Chairs', visibility: 'team' },
  });
  const boards: App[] = [];
  const join = async (member: TestMember, at: number): Promise<Page> => {
    const app = await start(member);
    boards[at] = app;
    await app.page.evaluate((id) => board.openLinkedBoard(id), made.id);
    expect(await app.page.evaluate((id) => board.openCall(id), made.id)).toEqual({ ok: true, value: true });
    return app.window('call');
  };
  const [mara, ilse, jonas] = (await Promise.all(people.map(join))) as [Page, Page, Page];
  const status = (page: Page) => page.textContent('#status');
  for (const page of [mara, ilse, jonas])
    await expect.poll(() => status(page)).toBe('Connected · 3 people · mic off · camera off');

  await mara.click('#camera');
  await mara.click('#microphone');
  for (const page of [ilse, jonas]) {
    await expect.poll(() => frames(page, '#cameras [data-camera="on"] video')).toBeGreaterThan(10);
    await expect.poll(() => loudness(page)).toBeGreaterThan(0.01);
  }
  if (process.env['SHOT']) await ilse.screenshot({ path: `${process.env['SHOT']}-1.png` });
  // In the smallest window, too, the chat lies beside the cameras and not over them.
  await ilse.setViewportSize({ width: 550, height: 420 });
  await ilse.locator('#cameras [data-camera="on"] video').click({ trial: true });

  await mara.click('#share');
  await mara.click('.source');
  await expect.poll(() => frames(jonas, '.tile.screen video')).toBeGreaterThan(2);
  if (process.env['SHOT']) await jonas.screenshot({ path: `${process.env['SHOT']}-2.png` });

  // The call goes on while the service can't be reached, and nobody has lost their seat afterwards.
  const seen = () => frames(ilse, '#cameras [data-camera="on"] video');
  line.cut(true);
  await wait(5000);
  const before = await seen();
  await expect.poll(seen).toBeGreaterThan(before + 20);
  line.cut(false);

  await mara.click('#share');
  await expect.poll(() => jonas.locator('.tile.screen').count()).toBe(0);
  // What is written in the call's chat goes on beside the board.
  await jonas.locator('.bc-rich-input').fill('One more thing');
  const { page } = boards[2]!;
  // Should the application end now, it is there the next time.
  await expect.poll(() => page.evaluate(() => JSON.stringify({ ...localStorage }))).toContain('One more thing');
  await closedBy(jonas, () => jonas.click('#leave'));
  await boards[2]!.heard();
  await page.click('#board-chat-open');
  await expect.poll(() => page.locator('.bc-rich-input').textContent()).toBe('One more thing');
  await expect.poll(() => status(mara)).toBe('Connected · 2 people · mic on · camera on');
  await mara.click('#end');
  await mara.click('#end').catch(() => {});
  await expect.poll(() => [ilse, mara, jonas].every((page) => page.isClosed())).toBe(true);
  const participants = async () => (await ask(people[0]!, peopleRoutes.inCall, { board: made.id })).participants;
  await expect.poll(participants).toEqual([]);
});

test('a call rings at the other person, and both see each other once it is answered', async () => {
  const [caller, called] = people as [TestMember, TestMember];
  const { conversation } = await ask(caller, conversationRoutes.create, { body: { users: [called.id], name: '' } });
  const [mara, ilse] = await Promise.all([start(caller), start(called)]);
  const call = async (): Promise<[Page, Page]> => {
    await mara.page.evaluate((id) => board.openDirectCall(id), conversation.id);
    return Promise.all([mara.window('direct-call'), ilse.window('direct-call')]);
  };
  const areClosed = (...pages: Page[]) => expect.poll(() => pages.every((page) => page.isClosed())).toBe(true);
  /** Until then, the next call would only bring the last one's window to the front. */
  const areOver = async (...pages: Page[]) => {
    await areClosed(...pages);
    await Promise.all([mara.heard(), ilse.heard()]);
  };

  // Declined, and taken back.
  for (const [end, isCallers] of [
    ['Decline', false],
    ['Cancel', true],
  ] as const) {
    const [outgoing, incoming] = await call();
    await expect.poll(() => incoming.textContent('#status')).toBe('Incoming video call');
    await (isCallers ? outgoing : incoming)
      .getByRole('button', { name: end })
      .click()
      .catch(() => {});
    await areOver(outgoing, incoming);
  }

  const [outgoing, incoming] = await call();
  await incoming.click('#answer');
  for (const page of [outgoing, incoming]) {
    await expect.poll(() => frames(page, '#remote')).toBeGreaterThan(10);
    await expect.poll(() => loudness(page)).toBeGreaterThan(0.01);
  }
  if (process.env['SHOT']) await outgoing.screenshot({ path: `${process.env['SHOT']}-3.png` });
  // A click brings the controls back, for a few seconds.
  const hangUp = async () => {
    await outgoing.mouse.click(20, 20).catch(() => {});
    await outgoing.click('#end', { timeout: 3000 }).catch(() => {});
    return outgoing.isClosed();
  };
  await expect.poll(hangUp).toBe(true);
  await areOver(outgoing, incoming);

  // The caller's application ends while it rings.
  const [, unanswered] = await call();
  await mara.stop();
  await areClosed(unanswered);
  await expect.poll(async () => (await ask(called, directCallRoutes.calls, {})).calls).toEqual([]);
});
