// The chat as its users feel it: how soon one's own message shows and how soon the other one has it, how soon a long
// conversation is there, and what an application asks of the online service while nobody does anything.

import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { chatRoutes } from '../src/chat/routes.ts';
import { ask } from '../src/cloud/core/ask.ts';
import { uploadFile } from '../src/cloud/core/upload-file.ts';
import { boardRoutes } from '../src/cloud/routes.ts';
import { sharp } from '../src/media/core/decoder.ts';
import { type App, startApp } from './app.ts';
import { middle, report } from './measure.ts';
import { startTestService } from './service.ts';

/** Nobody may write faster than people do. */
const [messages, apart] = [500, 5000];
/**
 * How many messages have been started so far. The service's clock below reads it at every call, so
 * raising it moves that clock forward.
 */
let written = 0;
/**
 * The clock starts 500 × 5000 ms, about 42 minutes, in the past and gains five seconds with each
 * message. At 500 the difference is zero, and the rounds measured later run on real time.
 */
const service = await startTestService({ now: () => Date.now() - (messages - written) * apart });
const [mara, ilse] = [service.member('Mara Lind'), service.member('Ilse Verhoeven')];
const body = { name: 'Chairs', visibility: 'team' } as const;
const { id } = (await ask(mara, boardRoutes.createBoard, { body })).board;
/**
 * Spread into the calls of both chat routes below, which take the place beside the body.
 */
const place = { kind: 'boards', place: id };

// Each fifth has a picture.
const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
const picture = join(folder, 'chair.jpg');
/**
 * The size in bytes comes from the file as written, because a picture is announced with its size
 * before it is uploaded.
 */
const { size } = await sharp({ create: { width: 1600, height: 1200, channels: 3, background: '#a97' } })
  .jpeg()
  .toFile(picture);
for (let at = 0; at < messages; at++) {
  // Has to be set before the requests of this turn, so that they fall into the message's own five
  // seconds.
  written = at + 1;
  // Ilse writes the messages 0, 3, 6 and so on, Mara the two after each of them.
  const author = at % 3 ? mara : ilse;
  const files: string[] = [];
  // First the file is announced, which gives it an id, then its bytes are uploaded under that id,
  // and last the message names it.
  if (at % 5 === 0) {
    const { file } = await ask(author, chatRoutes.attach, { ...place, body: { name: 'chair.jpg', size } });
    await uploadFile(author, picture, { kind: 'chat', target: file.id });
    files.push(file.id);
  }
  const text = `Message ${at} about the legs, the back and the colour of a chair`;
  await ask(author, chatRoutes.send, { ...place, body: { id: randomUUID(), text, files } });
}

const apps: App[] = [];
for (const member of [mara, ilse]) {
  const app = await startApp({ member });
  apps.push(app);
  await app.page.evaluate((wanted) => board.openLinkedBoard(wanted), id);
  await app.page.locator('#board-chat-open').click();
  // The rounds watch for changes in the chat, so the conversation has to be there before they
  // begin.
  await app.page.locator('.bc-message').last().waitFor();
}
const [sender, reader] = apps as [App, App];

/** When a message with this text has been painted, on the clock that all windows share. */
const painted = (app: App, text: string): Promise<number> =>
  app.page.evaluate(
    (wanted) =>
      new Promise<number>((resolve) => {
        const { port1, port2 } = new MessageChannel();
        // The time within a page counts from that page's own start. With the origin added, times
        // from both applications can be subtracted from each other.
        port1.onmessage = () => resolve(performance.timeOrigin + performance.now());
        const watcher = new MutationObserver(() => {
          // Comparing the last three texts keeps the work per change small, however long the
          // conversation is. The whole text has to match, so "Round 1" isn't taken for "Round 10".
          const newest = [...document.querySelectorAll('.bc-text')].slice(-3);
          if (!newest.some((each) => each.textContent === wanted)) return;
          watcher.disconnect();
          // What is posted in a frame comes when it has been painted.
          requestAnimationFrame(() => port2.postMessage(0));
        });
        watcher.observe(document.querySelector('#board-chat')!, { childList: true, subtree: true });
      }),
    text,
  );

const times: { own: number; other: number }[] = [];
for (let round = 0; round < 25; round++) {
  const text = `Round ${round}`;
  await sender.page.locator('.bc-rich-input').click();
  await sender.page.keyboard.type(text);
  // Not awaited here: both promises resolve after Enter, which comes further down, so waiting now
  // would never end.
  const shown = [painted(sender, text), painted(reader, text)];
  // Taken in the page when the key arrives, so the way from the test to the browser doesn't count.
  // The listener is added after the typing, as its first keydown has to be Enter.
  const pressed = sender.page.evaluate(
    () =>
      new Promise<number>((resolve) =>
        addEventListener('keydown', () => resolve(performance.timeOrigin + performance.now()), {
          capture: true,
          once: true,
        }),
      ),
  );
  // Gives the three scripts time to be listening in their pages before the key is pressed.
  await wait(100);
  await sender.page.keyboard.press('Enter');
  const start = await pressed;
  const [own, other] = await Promise.all(shown);
  times.push({ own: own! - start, other: other! - start });
  await wait(200);
}
report('From Enter to one’s own message on the screen', middle(times.map(({ own }) => own)), 34, ' ms');
report('From Enter to the message on the other one’s screen', middle(times.map(({ other }) => other)), 150, ' ms');

// Loads the whole conversation into the reader's chat, a part per click, until the button is gone.
for (const earlier = reader.page.getByText('Load earlier messages'); await earlier.isVisible(); await wait(50))
  await earlier.dispatchEvent('click');
const openings: number[] = [];
for (let round = 0; round < 11; round++) {
  // The chat is open when a round begins, so this click closes it. The one inside the page opens
  // it again, ready for the next round.
  await reader.page.locator('#board-chat-open').click();
  await reader.page.locator('#board-chat').waitFor({ state: 'detached' });
  await wait(300);
  openings.push(
    await reader.page.evaluate(async () => {
      const start = performance.now();
      document.querySelector<HTMLElement>('#board-chat-open')!.click();
      const frame = () => new Promise(requestAnimationFrame);
      // Looks once per frame for a first message, then waits one frame more, so that the frame
      // with the message in it is counted.
      while (!document.querySelector('#board-chat .bc-message')) await frame();
      await frame();
      return performance.now() - start;
    }),
  );
  await wait(300);
}
console.log(`${await reader.page.locator('.bc-message').count()} of the messages are in the page at once`);
report('A conversation of 500 messages with pictures is there', middle(openings), 200, ' ms');

// What begins with the application has ended by then.
await wait(15_000);
/**
 * Whatever was asked before this point is cut off below, which leaves the requests of the quiet
 * minute.
 */
const before = (await service.requests()).length;
await wait(60_000);
const asked = (await service.requests()).slice(before);
const counts: Record<string, number> = {};
for (const { method, path } of asked) {
  // Ids and queries are taken out, so that requests for different boards or messages are counted
  // as one kind.
  const what = `${method} ${path.replace(/[\da-f-]{36}/g, '…').replace(/\?.*/, '')}`;
  counts[what] = (counts[what] ?? 0) + 1;
}
console.table(counts);
// Both applications were idle together, so the sum is halved.
report('Requests of an idle application in a minute', asked.length / apps.length, 25);

for (const app of apps) await app.stop();
await service.stop();
rmSync(folder, { recursive: true, force: true });
process.exit();
