// The page behind a review link beside the file alone: the first picture, and seeking in a film of a gigabyte.

import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import { findBrowser } from '../src/platform/find-browser.ts';
import { middle, report } from './measure.ts';
import { publishReview } from './published-review.ts';
import { startTestService } from './service.ts';

const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
const film = join(folder, 'film.mp4');
const photo = join(folder, 'photo.jpg');
/**
 * Runs one call after another and throws when ffmpeg fails, so a broken film or photo ends the run
 * before anything is measured.
 */
const make = (...options: string[]) => execFileSync('ffmpeg', ['-v', 'error', '-y', ...options]);
make('-f', 'lavfi', '-i', 'testsrc2=s=4000x3000', '-vf', 'noise=alls=20', '-frames:v', '1', photo);
// A few seconds of noise that hardly shrinks, again and again.
const seconds = join(folder, 'seconds.mp4');
// Four seconds at 25 frames a second are 100 frames. With a key frame at least every 25 frames, a
// seek never has to decode more than about a second to reach its moment.
make(
  ...['-f', 'lavfi', '-i', 'testsrc2=s=1280x720:r=25:d=4', '-vf', 'noise=alls=60:allf=t', '-c:v', 'libx264'],
  ...['-preset', 'ultrafast', '-g', '25', '-b:v', '80M', '-minrate', '80M', '-pix_fmt', 'yuv420p', seconds],
);
// The loop count is of repeats after the first pass, so 15 passes of 4 seconds give a minute of
// film. Copying spares a second encoding, and the index is moved to the front, where a player
// finds it before the picture data.
make('-stream_loop', '14', '-i', seconds, '-c', 'copy', '-movflags', '+faststart', film);

const service = await startTestService();
const mara = service.member('Mara');
const browser = await chromium.launch({ executablePath: findBrowser() });

/** Milliseconds from the request of a page until its picture is painted. */
async function firstPicture(address: string): Promise<number> {
  // A context of its own starts with an empty cache. In a shared one, later rounds would find the
  // picture there and measure nothing of the service.
  const context = await browser.newContext({ viewport: { width: 1360, height: 900 } });
  const page = await context.newPage();
  // Returns once the answer has begun to arrive, so that the polling below starts before the
  // picture is there.
  await page.goto(address, { waitUntil: 'commit' });
  const time = await page.evaluate(async () => {
    // As long as the page has no picture element, this goes on waiting. A picture that failed to
    // load counts as complete too, but then decoding rejects and no time is reported for it.
    while (!document.querySelector('img')?.complete) await new Promise((next) => setTimeout(next, 1));
    await document.querySelector('img')!.decode();
    // An animation frame is called just before painting; the timeout set within it runs
    // afterwards.
    await new Promise((painted) => requestAnimationFrame(() => setTimeout(painted)));
    // The page's clock starts with its navigation, so the time needs no start value from here.
    return performance.now();
  });
  await context.close();
  return time;
}

const { url } = await publishReview(mara, [{ path: photo, type: 'image' }]);
const pictures: [alone: number, page: number][] = [];
// Both are taken in turn within a round, so that a computer that gets slower meanwhile burdens
// both alike.
for (let round = 0; round < 11; round++) pictures.push([await firstPicture(`${url}/media/0`), await firstPicture(url)]);
const [alone, within] = [0, 1].map((at) => middle(pictures.map((each) => each[at]!))) as [number, number];
report('The first picture of a review, later than the file alone', within - alone, 200, ' ms');

/** The median time until the frame at a random moment shows. */
async function seeking(page: Page): Promise<number> {
  return page.evaluate(async () => {
    const video = document.querySelector('video')!;
    // From 2 on, the frame at the current position is there. Without this wait, the first seek
    // would also pay for the loading of the film.
    while (video.readyState < 2) await new Promise((next) => setTimeout(next, 10));
    const times: number[] = [];
    for (let round = 0; round < 25; round++) {
      const start = performance.now();
      // Steps of 0.618 of the length, wrapped at the end, spread the moments without repeating: 0,
      // 0.618, 0.236, 0.854 and so on. They are the same on each call, so the page and the file
      // alone are compared on equal seeks.
      video.currentTime = ((round * 0.618) % 1) * video.duration;
      await new Promise((done) => video.addEventListener('seeked', done, { once: true }));
      times.push(performance.now() - start);
    }
    // Of 25 sorted times, index 12 has twelve on either side.
    return times.sort((a, b) => a - b)[12]!;
  });
}

const review = await publishReview(mara, [{ path: film, type: 'video' }]);
const page = await browser.newPage();
await page.goto(`${review.url}/media/0`);
const plain = await seeking(page);
await page.goto(review.url);
report('Seeking in a film of a gigabyte on the page / in the file alone', (await seeking(page)) / plain, 1.3);

await browser.close();
await service.stop();
rmSync(folder, { recursive: true });
process.exit();
