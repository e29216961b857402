/*
 * Drives the guest page in a real browser against a test service that all tests share. Each test
 * publishes a review of its own, acts on the page with keys, pointer and fields, and then compares
 * what the page shows with the threads that the service has stored. The variable link holds the
 * review published last, and the helper that reads threads depends on it, so a test has to open
 * its page before asking. Pages are closed after each test, the browser and the service at the
 * end.
 */
import { mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { countedFilm, countedFrames, shownNumber } from '../../../../tests/counted-film.ts';
import { publishReview } from '../../../../tests/published-review.ts';
import { startTestService, type TestMember, type TestService } from '../../../../tests/service.ts';
import { ask } from '../../../cloud/core/ask.ts';
import { findBrowser } from '../../../platform/find-browser.ts';
import type { Thread } from '../../links/threads.ts';
import { reviewRoutes } from '../../routes.ts';

/**
 * Exists only inside the browser page, where a test puts it on the global object. The declaration
 * lets callbacks that run there name it.
 */
declare const times: readonly number[];

let service: TestService;
let mara: TestMember;
let browser: Browser;
/**
 * Set anew whenever a review is published; threads() asks about this one.
 */
let link: { id: string; url: string };
beforeAll(async () => {
  service = await startTestService();
  mara = service.member('Mara Aune');
  browser = await chromium.launch({ executablePath: findBrowser() });
});
afterAll(async () => {
  await browser.close();
  await service.stop();
});
const pages: Page[] = [];
afterEach(async () => {
  // Taking the pages out of the list while closing them leaves it empty for the next test.
  for (const page of pages.splice(0)) await page.close();
});

const film = { path: 'tests/media/frames-25.mp4', type: 'video', folder: 'Film' } as const;
const gif = { path: 'tests/media/three-colors.gif', type: 'image', folder: 'Stills' } as const;

/** Opens a new link; `file` is one of its three. */
async function open({ file = '', viewport = { width: 1360, height: 900 } } = {}): Promise<Page> {
  // The order counts: the film is #1, the picture #2 and the note #3 in the address. A new review
  // each time keeps the comments of one test out of the next.
  link = await publishReview(mara, [film, gif, 'The shoulder is the signature.']);
  const page = await browser.newPage({ viewport });
  page.on('pageerror', (error) => console.error(error));
  pages.push(page);
  await page.goto(link.url + file);
  return page;
}

/**
 * Asks the service as the member who published, not the page, so it shows what was really stored.
 */
const threads = async () => (await ask(mara, reviewRoutes.comments, { review: link.id })).comments;
/** Steps so many frames on, and waits until the last of them shows: its time is where the next comment goes. */
async function stepOn(page: Page, steps: number): Promise<void> {
  for (let step = 0; step < steps; step++) await page.keyboard.press('ArrowRight');
  // The film has 25 frames a second, so 30 steps end at 1.2 seconds. The comparison allows 0.005,
  // far less than the 0.04 of one frame.
  await expect.poll(async () => Number(await page.inputValue('#position'))).toBeCloseTo(steps / 25);
}

async function post(page: Page, text: string): Promise<void> {
  await page.fill('#text', text);
  await page.fill('#name', 'Odile Brandt');
  await page.click('#post');
  // Returning only once the comment shows lets callers ask the service for it right away.
  await page.locator('.comment', { hasText: text }).waitFor();
}

test('a guest goes through a video frame by frame and comments on the one that shows', async () => {
  const page = await open();
  // The length shows only once the browser has read it from the video, so stepping starts with a
  // film that is ready.
  await expect.poll(() => page.locator('#length').textContent()).toBe('0:02');
  await stepOn(page, 30);
  await post(page, 'This edge.');
  const [thread] = await threads();
  expect(thread).toMatchObject({ author: 'Odile Brandt', text: 'This edge.', end_time: null, origin: 'guest' });
  expect(thread!.time).toBeCloseTo(30 / 25);
  // Wherever the playhead goes, the mark leads back.
  await page.locator('#position').press('ArrowLeft');
  // One step back has moved the playhead off the comment; the mark has to choose it again.
  await page.locator('.review-mark').click();
  await expect.poll(() => page.locator('.comment.active').count()).toBe(1);
});

async function openFilm(film: Parameters<typeof countedFilm>[0]): Promise<Page> {
  const path = join(await mkdtemp(join(tmpdir(), 'film-')), 'film.mp4');
  await writeFile(path, countedFilm(film));
  link = await publishReview(mara, [{ path, type: 'video' }]);
  const page = await browser.newPage({ viewport: { width: 1360, height: 900 } });
  pages.push(page);
  await page.goto(link.url);
  // The label reads 0:00 while the length is unknown, so this waits until the film can be moved
  // through.
  await expect.poll(() => page.locator('#length').textContent()).not.toBe('0:00');
  return page;
}

test.each([
  ['23.976', { rate: [24_000, 1001], frames: 150 }],
  ['50, beginning late', { rate: [50_000, 1000], frames: 300, late: 0.013 }],
  ['59.94, in pieces', { rate: [60_000, 1001], frames: 300, fragmented: true }],
] as const)('at %s frames a second, he steps from frame to frame without having played', async (_, film) => {
  const page = await openFilm(film);
  const { x, y, width, height } = (await page.locator('#position').boundingBox())!;
  // Clicking at 40 % of the timeline seeks without playing, so the steps begin in the middle of
  // the film and with no frame length seen in playback.
  await page.mouse.click(x + width * 0.4, y + height / 2);
  await expect.poll(() => shownNumber(page)).not.toBe(0);
  const from = await shownNumber(page);
  await page.evaluate(() => {
    const video = document.querySelector('video')!;
    const times: number[] = [];
    // A request for a frame callback is good for one frame, so each call asks for the next. That
    // way the time of every frame reported after the click is kept.
    const next: VideoFrameRequestCallback = (_, { mediaTime }) => {
      times.push(mediaTime);
      video.requestVideoFrameCallback(next);
    };
    video.requestVideoFrameCallback(next);
    Object.assign(globalThis, { times });
  });
  for (let step = 1; step < 5; step++) {
    await page.keyboard.press('ArrowRight');
    // The number painted into the picture starts again at countedFrames, so the expected one has
    // to wrap too. Waiting after each key makes a skipped or repeated frame fail at its own step.
    await expect.poll(() => shownNumber(page)).toBe((from + step) % countedFrames);
  }
  // The picture never goes back, also not to see how long a frame is.
  const seen = await page.evaluate(() => times);
  // Compared with a sorted copy: any time smaller than the one before it would make the two
  // differ.
  expect(seen).toEqual(seen.toSorted((a, b) => a - b));
  await post(page, 'This edge.');
  const [{ time } = { time: 0 }] = await threads();
  // Turns the stored time back into a frame number: at 24000/1001 a second, 2.5025 seconds are
  // frame 60. After four steps it has to be the fourth frame from where they began.
  expect(Math.round((time * film.rate[0]) / film.rate[1]) % countedFrames).toBe((from + 4) % countedFrames);
});

test.each([
  ['that come off the beat', { rate: [25_000, 1000], frames: 150, off: 0.0015 }],
  ['at 29.98 a second', { rate: [29_980, 1000], frames: 150 }],
] as const)('of frames %s, he sees each, and drawings where their marks lead', async (_, film) => {
  const page = await openFilm(film);
  const drawn: number[] = [];
  // Each stroke that shows is one path, and each comment here gets one stroke, so this counts the
  // drawings in view.
  const strokes = () => page.locator('.ink path').count();
  for (let frame = 0; frame < 30; frame++) {
    await expect.poll(() => shownNumber(page)).toBe(frame);
    // Draws on frames 2, 5, 8 and so on up to 29, which makes the ten that are visited below.
    if (frame % 3 === 2) {
      await page.click('#draw');
      const { x, y, width, height } = (await page.locator('#picture').boundingBox())!;
      await page.mouse.move(x + width * 0.3, y + height * 0.5);
      await page.mouse.down();
      await page.mouse.move(x + width * 0.5, y + height * 0.4);
      await page.mouse.up();
      await page.click('#pen-done');
      // The exclamation mark ends the number. Without it, looking for "Frame 2" would also find
      // the comments on 20, 23, 26 and 29.
      await post(page, `Frame ${frame}!`);
      drawn.push(frame);
      // Arrow keys are left alone in a text field, so the focus has to leave the form before the
      // next step.
      await page.locator('#stage').focus();
    }
    await page.keyboard.press('ArrowRight');
  }
  // From here on the drawings come from the service and no longer from what the page remembers.
  await page.reload();
  // With all comments in view.
  await page.setViewportSize({ width: 1360, height: 2400 });
  // Goes back and forth by turns, so that a seek in either direction has to land on the exact
  // frame.
  for (const at of [9, 0, 5, 1, 8, 2, 7, 3, 6, 4]) {
    await page
      .locator('.comment', { hasText: `Frame ${drawn[at]}!` })
      .locator('.at')
      .click();
    const frame = drawn[at]!;
    // Each lasts a second.
    const seen = drawn.filter((other) => other <= frame && ((frame - other) * film.rate[1]) / film.rate[0] < 0.97);
    // Both are read in one poll, since picture and drawings may arrive at different times.
    await expect.poll(async () => [await shownNumber(page), await strokes()]).toEqual([frame, seen.length]);
  }
});

test('he comments on a stretch, draws on a frame, and replies', async () => {
  const page = await open();
  await expect.poll(() => page.locator('#length').textContent()).toBe('0:02');
  await page.click('#stretch');
  // 26 steps are 1.04 seconds, which the label shows as 0:01 and the thread keeps as its end.
  await stepOn(page, 26);
  expect(await page.textContent('#place')).toBe('0:00 – 0:01');
  await page.click('#draw');
  const box = (await page.locator('#picture').boundingBox())!;
  await page.mouse.move(box.x + box.width * 0.25, box.y + box.height * 0.5);
  await page.mouse.down();
  // Moves in between give the stroke points along its way, not just its two ends.
  await page.mouse.move(box.x + box.width * 0.5, box.y + box.height * 0.25, { steps: 5 });
  await page.mouse.up();
  await page.click('#pen-done');
  await post(page, 'Hold on it.');
  await page.locator('.comment').getByRole('button', { name: 'Reply' }).click();
  await page.locator('.answer textarea').fill('One second longer.');
  await page.locator('.answer').getByRole('button', { name: 'Reply' }).click();
  await page.locator('.reply', { hasText: 'One second longer.' }).waitFor();
  const [thread] = await threads();
  expect(thread).toMatchObject({ time: 0, replies: [{ author: 'Odile Brandt', text: 'One second longer.' }] });
  expect(thread!.end_time).toBeCloseTo(26 / 25);
  // The strokes are stored as text: a list of strokes, each a list of points. This takes the first
  // stroke apart into its first point and the others.
  const [[first, ...rest]] = JSON.parse(thread!.strokes);
  // Points are shares of the picture's width and height from its top left corner, so they match
  // the pointer's places above; one digit allows a difference of 0.05.
  expect(first).toEqual([expect.closeTo(0.25, 1), expect.closeTo(0.5, 1)]);
  expect(rest.at(-1)).toEqual([expect.closeTo(0.5, 1), expect.closeTo(0.25, 1)]);
});

test('what could not be sent stays, also with another file and after a reload', async () => {
  const page = await open({ file: '#2' });
  // Fails just the requests to this address, so the rest of the page goes on working.
  await page.route('**/threads', (route) => route.abort());
  await page.fill('#text', 'In the blue glaze?');
  await page.fill('#name', 'Henrik');
  await page.click('#post');
  await page.getByText('Not sent, the connection is gone. Your comment is still here.').waitFor();
  await page.locator('#files a').first().click();
  // What is written belongs to its file: the first has nothing, and going back to the second
  // brings the words again.
  await expect.poll(() => page.inputValue('#text')).toBe('');
  await page.locator('#files a').nth(1).click();
  await expect.poll(() => page.inputValue('#text')).toBe('In the blue glaze?');
  await page.unroute('**/threads');
  await page.reload();
  await expect.poll(() => page.inputValue('#text')).toBe('In the blue glaze?');
  await page.click('#post');
  await page.locator('.comment', { hasText: 'In the blue glaze?' }).waitFor();
  // The one entry also shows that the failed attempt and the later one didn't make two comments.
  // The second file is item1, as these ids count from zero.
  expect((await threads()).map(({ source_id }) => source_id)).toEqual(['item1']);
});

test('what is written while a comment is on its way stays, and then takes its place', async () => {
  const page = await open({ file: '#3' });
  let goOn = (): void => {};
  // Holds the request back until goOn is called, which gives the test time to write on while the
  // comment is under way.
  const mayGoOn = new Promise<void>((resolve) => (goOn = resolve));
  await page.route('**/threads', async (route) => {
    await mayGoOn;
    await route.continue();
  });
  await page.fill('#name', 'Henrik');
  await page.fill('#text', 'Softer');
  // Listening starts along with the click, as a request sent before anybody waits for it would be
  // missed.
  await Promise.all([page.waitForRequest('**/threads'), page.click('#post')]);
  await page.fill('#text', 'Softer, and warmer.');
  goOn();
  await page.locator('.comment', { hasText: 'Softer' }).waitFor();
  expect(await page.inputValue('#text')).toBe('Softer, and warmer.');
  await page.click('#post');
  await page.locator('.comment', { hasText: 'Softer, and warmer.' }).waitFor();
  // The list has to match in length too, so the second text has replaced the first and not joined
  // it.
  expect(await threads()).toMatchObject([{ text: 'Softer, and warmer.' }]);
});

test('a reply that was begun is there after a reload, and takes the focus from nobody', async () => {
  const page = await open();
  await post(page, 'Softer');
  const reply = page.locator('.answer textarea');
  await page.locator('.comment').getByRole('button', { name: 'Reply' }).click();
  await expect.poll(() => reply.evaluate((box) => box === document.activeElement)).toBe(true);
  await reply.fill('On which');
  await page.reload();
  await expect.poll(() => reply.inputValue()).toBe('On which');
  await page.focus('#text');
  const [{ id: thread } = { id: '' }] = await threads();
  // Replies as another guest straight through the service, then lets the page believe that it was
  // looked at again, which makes it ask for news.
  const answer = (text: string) =>
    page.evaluate(
      async (words) => {
        await fetch(`${location.pathname}/threads`, { method: 'POST', body: JSON.stringify(words) });
        document.dispatchEvent(new Event('visibilitychange'));
      },
      { id: `other-${text.length}`, thread, author: 'Ilse', text },
    );
  await answer('I agree.');
  await page.locator('.reply', { hasText: 'I agree.' }).waitFor();
  expect(await page.evaluate(() => document.activeElement?.id)).toBe('text');
  expect(await reply.inputValue()).toBe('On which');

  // Nor does it end what somebody is composing, which only the field knows.
  const devtools = await page.context().newCDPSession(page);
  await reply.focus();
  await page.keyboard.press('End');
  // Leaves a composition open, as an input method does before a word is settled. Typing or filling
  // in text would never get into this state.
  await devtools.send('Input.imeSetComposition', { text: 'に', selectionStart: 1, selectionEnd: 1 });
  // Begun before the answer is sent, so that the page's request for news can't slip by unseen.
  const heard = page.waitForResponse((response) => response.request().method() === 'GET');
  await answer('So do I.');
  await (await heard).finished();
  // Gives the page time to act on the news while the composition is still open; a redraw of the
  // field now would break the text checked below.
  await page.evaluate(() => new Promise((done) => setTimeout(done, 100)));
  await devtools.send('Input.imeSetComposition', { text: 'にほ', selectionStart: 2, selectionEnd: 2 });
  await devtools.send('Input.insertText', { text: '日本' });
  await page.locator('.reply', { hasText: 'So do I.' }).waitFor();
  expect(await reply.inputValue()).toBe('On which日本');
});

test('a comment that is deleted while he answers it takes none of his words along', async () => {
  const page = await open();
  await post(page, 'Softer');
  await page.locator('.comment').getByRole('button', { name: 'Reply' }).click();
  await page.locator('.answer textarea').fill('On which');
  // The change has to name the version that it is based on, so the thread is read first.
  const [{ id, version }] = (await threads()) as [Thread];
  const operation = { kind: 'update', id, version, clientId: 'gone', fields: { deleted: true } } as const;
  await ask(mara, reviewRoutes.changeThreads, { review: link.id, body: { operations: [operation] } });
  const look = () => page.evaluate(() => void document.dispatchEvent(new Event('visibilitychange')));
  const heard = page.waitForResponse((response) => response.request().method() === 'GET');
  await look();
  // The page has to know of the deletion before the reply is sent, and the field with its words
  // must still be there then.
  await (await heard).finished();
  await page.locator('.answer').getByRole('button', { name: 'Reply' }).click();
  await page.getByText('This comment is not there any more.').waitFor();
  expect(await page.inputValue('.answer textarea')).toBe('On which');
  // Once the field is empty there is nothing left to keep, and the next look takes the comment
  // away.
  await page.fill('.answer textarea', '');
  await look();
  await expect.poll(() => page.locator('.comment').count()).toBe(0);
});

test('on a phone, the files, one file and writing are views of their own', async () => {
  const page = await open({ viewport: { width: 390, height: 800 } });
  const isSeen = (id: string) => page.locator(id).isVisible();
  // Without anything after the address, a phone starts with the list alone; a wide window would
  // show the first file.
  expect(await Promise.all(['#files', '#stage', '#write'].map(isSeen))).toEqual([true, false, false]);
  await page.locator('#files').getByText('frames-25.mp4').click();
  await expect.poll(() => Promise.all(['#files', '#stage', '#write'].map(isSeen))).toEqual([false, true, false]);
  await page.click('#begin');
  await expect.poll(() => Promise.all(['#picture', '#write'].map(isSeen))).toEqual([true, true]);
  await post(page, 'From the train.');
  await page.click('#leave');
  await expect.poll(() => isSeen('#files')).toBe(true);
  await page.getByText('1 comment', { exact: true }).waitFor();
});

test('scripts in names and comments stay words', async () => {
  const page = await open();
  // Either script would change the title if it ran, so an unchanged title after the reload shows
  // that neither did.
  await post(page, '<img src=x onerror="document.title=1"><script>document.title=2</script>');
  await page.reload();
  await page.locator('.comment', { hasText: 'onerror' }).waitFor();
  // The studio's name is read from the header, so the check holds whatever name the test service
  // uses.
  expect(await page.title()).toBe(
    'Salt & Clay film, second cut · Northlight Studio'.replace(
      'Northlight Studio',
      (await page.locator('header b').textContent()) ?? '',
    ),
  );
});

test('a film without a picture says so, and can still be heard and commented on', async () => {
  link = await publishReview(mara, [{ path: 'tests/media/no-picture.mp4', type: 'video' }]);
  const page = await browser.newPage({ viewport: { width: 1360, height: 900 } });
  pages.push(page);
  await page.goto(link.url);
  await page.getByText('This video can’t be shown here.').waitFor();
  await post(page, 'Louder.');
});
