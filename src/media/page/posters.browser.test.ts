/*
 * Calls the poster functions in a real browser page and checks the data URLs that come back. The
 * tests share one page, and with it the module's queue, its remembered posters and its worker. So
 * their order counts, and a film whose poster was already made needs a new address, such as one
 * ending in `?late`, to be decoded again.
 */
import { expect, test } from 'vitest';
import { serveMedia } from '../../../tests/media.ts';
import { openPage } from '../../../tests/page.ts';

declare const posters: typeof import('./posters.ts');

const page = await openPage(import.meta.url, { posters: './posters.ts' });
await serveMedia(page);
const clip = 'pelmedia://asset/red-then-blue.mp4';

/** What a poster shows: its size and its colour. */
const look = (still?: string) =>
  page.evaluate(async (src) => {
    if (!src) return undefined;
    const image = Object.assign(new Image(), { src });
    await image.decode();
    // The picture shrinks to one pixel, and red is only compared with blue, because JPEG doesn't
    // keep colours exactly.
    const context = new OffscreenCanvas(1, 1).getContext('2d')!;
    context.drawImage(image, 0, 0, 1, 1);
    const [red = 0, , blue = 0] = context.getImageData(0, 0, 1, 1).data;
    return [image.naturalWidth, image.naturalHeight, red > blue ? 'red' : 'blue'];
  }, still);

test('a picture whose worker fails is refused, and the next one is made', async () => {
  // Must come before any other picture is made: `frameStill` keeps a running worker and wouldn't
  // load the script again. Only one request is aborted, so the second picture gets a new worker.
  await page.route('**/still-worker.js', (route) => route.abort(), { times: 1 });
  const stills = await page.evaluate(async () => {
    const frame = Object.assign(new OffscreenCanvas(8, 8), { videoWidth: 8, videoHeight: 8 });
    frame.getContext('2d');
    const still = () => posters.frameStill(frame as unknown as HTMLVideoElement).catch((error) => error.message);
    return [await still(), await still()];
  });
  expect(stills).toEqual(['The picture could not be made. Try again.', expect.stringMatching(/^data:image/)]);
});

test('a poster is small and shows what comes after the opening', async () => {
  // Without a time, `videoThumbnail` goes to a quarter of the length; red would mean that it took
  // the opening.
  const still = await page.evaluate((address) => posters.videoThumbnail(address), clip);
  expect(still).toMatch(/^data:image\/jpeg;base64,/);
  expect(await look(still)).toEqual([1280, 720, 'blue']);
});

test('a recording that does not say how long it is has a poster, too', async () => {
  const still = await page.evaluate(() => posters.videoThumbnail('pelmedia://asset/no-length.webm'));
  expect(await look(still)).toEqual([160, 90, 'blue']);
});

test('a frame that comes after the video has arrived is waited for', async () => {
  const still = await page.evaluate((address) => {
    const { VideoFrame } = globalThis;
    const late = () => {
      // Puts the real class back before it throws, so only the first try of `frameOf` fails.
      Object.assign(globalThis, { VideoFrame });
      throw new DOMException('Invalid source state', 'InvalidStateError');
    };
    Object.assign(globalThis, { VideoFrame: new Proxy(VideoFrame, { construct: late }) });
    return posters.videoThumbnail(address);
  }, `${clip}?late`);
  expect(still).toBeTruthy();
});

test('a file that is no video has no poster, and the next one is made', async () => {
  // One is decoded at a time, so the third shows that two failures before it don't block the
  // queue.
  const asked = ['pelmedia://asset/missing.mp4', 'pelmedia://asset/three-colors.gif', `${clip}?again`];
  const stills = await page.evaluate(
    (all) => Promise.all(all.map((address) => posters.videoThumbnail(address))),
    asked,
  );
  expect(stills.map(Boolean)).toEqual([false, false, true]);
});

test('the 65th video that waits gets nothing now, and a poster later', async () => {
  const [stills, later] = await page.evaluate(async (address) => {
    // Addresses that fail at once, so that the queue is short in time.
    const all = Array.from({ length: 64 }, (_, i) => posters.videoThumbnail(`${address}${i}`));
    // The calls above have already raised the count of waiting videos to 64, so this one is
    // refused at once and not remembered. That is why the same address can succeed below, when the
    // count is back at 0.
    const last = await posters.videoThumbnail('pelmedia://asset/red-then-blue.mp4?65');
    await Promise.all(all);
    return [last, await posters.videoThumbnail('pelmedia://asset/red-then-blue.mp4?65')];
  }, 'pelmedia://asset/missing');
  expect(stills).toBeUndefined();
  expect(later).toBeTruthy();
});

test('a frame full of detail is made smaller until it can be saved', async () => {
  const still = await page.evaluate(() => {
    const frame = Object.assign(new OffscreenCanvas(1920, 1080), { videoWidth: 1920, videoHeight: 1080 });
    const context = frame.getContext('2d')!;
    const noise = context.createImageData(1920, 1080);
    // `getRandomValues` takes at most 65,536 bytes a call, and the picture has 1920 × 1080 × 4 =
    // 8,294,400.
    for (let i = 0; i < noise.data.length; i += 65_536) crypto.getRandomValues(noise.data.subarray(i, i + 65_536));
    context.putImageData(noise, 0, 0);
    return posters.frameStill(frame as unknown as HTMLVideoElement);
  });
  expect(still!.length).toBeLessThanOrEqual(150_000);
  // The first scale, 1280 / 1920, gives a width of 1280; less shows that it was shrunk again.
  expect((await look(still))![0]).toBeLessThan(1280);
});
