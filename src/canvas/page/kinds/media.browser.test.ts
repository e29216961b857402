/*
 * Drives a real board in a browser and checks how items that show a file open, play, fail, recover
 * and are saved. The tests share one page with its assets, access, budget and preferences, so a
 * test that changes one of these for its own ends puts it back where later tests depend on it.
 * Each shows its own items, acts through the page's modules, the media element or the pointer, and
 * then mostly polls, because files load in their own time. After each test the faults gathered by
 * the board are emptied and may hold nothing but failed loads.
 */
import { afterEach, expect, test } from 'vitest';
import { openBoard } from '../../../../tests/board.ts';
import { shownNumber } from '../../../../tests/counted-film.ts';
import { serveMedia } from '../../../../tests/media.ts';
import { prepare } from '../../../../tests/page.ts';
import { group, item } from '../../../../tests/small-scene.ts';
import type { Asset, Item, Playback } from '../../../model/scene.ts';
import { withResolvers } from '../../../platform/with-resolvers.ts';

/**
 * The page holds these modules under these names. Code outside a function evaluated there can use
 * their types but not their values.
 */
declare const boardAccess: typeof import('../board/access.ts');
declare const boardScene: typeof import('../board/scene.ts');
declare const boardCamera: typeof import('../board/camera.ts');
declare const boardEdits: typeof import('../board/edits.ts');
declare const boardHistory: typeof import('../board/history.ts');
declare const steps: typeof import('../board/steps.ts');
declare const awaited: typeof import('./awaited.ts');
declare const budgets: typeof import('./budget.ts');
declare const preferences: typeof import('../board/preferences.ts');

const board = await openBoard({
  boardAccess: '../src/canvas/page/board/access.ts',
  steps: '../src/canvas/page/board/steps.ts',
  awaited: '../src/canvas/page/kinds/awaited.ts',
  budgets: '../src/canvas/page/kinds/budget.ts',
  preferences: '../src/canvas/page/board/preferences.ts',
});
const { page } = board;
/**
 * The number of groups sets the length of the text, by which moving-drawings.ts chooses what to
 * stop first: 500 groups add 2000 characters, one adds 4. The set element is one of SVG's means of
 * animation.
 */
const drawing = (parts: number) =>
  Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" width="30" height="20"><set/>${'<g/>'.repeat(parts)}</svg>`);
await serveMedia(page, { 'long.svg': drawing(500), 'short.svg': drawing(1) });
await prepare(page, () => {
  // The id is the file's name unless another is given, which is why the tests refer to assets by
  // file name.
  const asset = (type: Asset['type'], file: string, id = file) =>
    boardScene.assets.set(id, { id, name: file, type, url: `pelmedia://asset/${file}` });
  asset('video', 'red-then-blue.mp4');
  asset('video', 'frames-25.mp4');
  asset('video', 'gone.mp4');
  asset('video', 'larger-than-said.webm');
  asset('image', 'gone.png');
  asset('image', 'long.svg');
  asset('image', 'short.svg');
  asset('image', 'gone.gif');
  asset('image', 'three-colors.gif');
  asset('pdf', 'three-pages.pdf');
  asset('pdf', 'endless-tiles.pdf');
});

/**
 * The asset's id also serves as the item's name. The given fields come last, so they win over the
 * default place and size.
 */
const medium = (id: string, type: Item['type'], assetId: string, fields: Partial<Item> = {}): Item =>
  item(id, { type, assetId, name: assetId, x: 300, y: 200, w: 320, h: 180, ...fields });
const clip = (fields: Partial<Item> = {}): Item => medium('a', 'video', 'red-then-blue.mp4', fields);
/**
 * Spread into a clip that is to start with a thumbnail; the tests of how a clip gets one leave it
 * out.
 */
const poster = { thumbnail: 'data:image/jpeg;base64,AA==', thumbnailVersion: 2 };
/**
 * Gives null where the item has no message. The label of a Retry button is part of the text.
 */
const says = (id: string): Promise<string | null> =>
  page.evaluate((id) => document.querySelector(`[data-id="${id}"] .media-error`)?.textContent ?? null, id);
/**
 * The function is sent as source text and called with the first video on the board, so it can't
 * use variables of the test, only its argument and what is global in the page.
 */
const player = <T>(read: (video: HTMLVideoElement) => T): Promise<T> =>
  page.evaluate(`(${read})(document.querySelector('#items video'))`);
const ready = () => page.waitForSelector('[data-media-ready=yes]');
const playback = () => page.evaluate(() => boardScene.scene.items[0]!.playback!);

/** The clip is red at first, and blue in its second half. */
const posterColor = () =>
  player(async ({ poster }) => {
    const picture = new Image();
    picture.src = poster;
    // It may just be on its way.
    if (
      !(await picture.decode().then(
        () => true,
        () => false,
      ))
    )
      return '';
    // Drawn onto a single pixel, the whole poster comes down to one colour, whose red and blue are
    // then compared.
    const context = new OffscreenCanvas(1, 1).getContext('2d')!;
    context.drawImage(picture, 0, 0, 1, 1);
    const [red = 0, , blue = 0] = context.getImageData(0, 0, 1, 1).data;
    return blue > red ? 'blue' : 'red';
  });
/**
 * With false, a video on a full board has its file put away; with true it gets it back. The
 * setting outlasts a test.
 */
const inFront = (is: boolean) => page.evaluate((active) => budgets.budget.setActive(active), is);

const missing = /Failed to load resource/;
// Taking all faults out of the list makes each count against the test in which it arose. Failed
// loads are let through because several tests ask for files that can't be had.
afterEach(() => expect(board.faults.splice(0).filter((fault) => !missing.test(fault))).toEqual([]));

test('a video opens as it was left, and how it stands is saved but never undone', async () => {
  const left: Playback = { time: 0.5, muted: false, loop: true, paused: true, volume: 0.4 };
  await board.show({ items: [clip({ playback: left, ...poster })] });
  await ready();
  expect(await player(({ currentTime, muted, loop, volume }) => [currentTime, muted, loop, volume])).toEqual([
    0.5,
    false,
    true,
    0.4,
  ]);
  // Moving to the stored time while opening isn't a change by the user, so the board must not
  // count as changed yet.
  expect(await page.evaluate(() => boardEdits.dirty)).toBe(false);
  await player((video) => void (video.currentTime = 0.7));
  await page.waitForFunction(() => boardEdits.dirty);
  expect(await playback()).toMatchObject({ time: 0.7, paused: true });
  // The new time has reached the record, yet no step was added, so undo has nothing to take back.
  expect(await page.evaluate(() => steps.past.length)).toBe(0);
});

test('muting and volume are one setting, and the volume comes back with the sound', async () => {
  // Each row has the stored record, muted and volume as the video opens, and the volume once it is
  // unmuted. A stored 0.3 under mute opens as 0 and returns as 0.3; a volume of 0 counts as muted
  // and returns as 1; a kept 0.004 is raised to 0.01.
  const cases: [stored: Partial<Playback> | undefined, starts: unknown[], unmuted: number][] = [
    [undefined, [true, 0], 1],
    [{ muted: true, volume: 0.3 }, [true, 0], 0.3],
    [{ muted: false, volume: 0 }, [true, 0], 1],
    [{ muted: true, volume: 0, unmutedVolume: 0.004 }, [true, 0], 0.01],
  ];
  for (const [stored, starts, unmuted] of cases) {
    // Without a stored record this stays undefined, so the first row tests a video that was never
    // played, not one with default values.
    const record = stored && { time: 0, paused: true, loop: false, muted: false, volume: 1, ...stored };
    await board.show({ items: [clip({ playback: record, ...poster })] });
    await ready();
    expect(await player(({ muted, volume }) => [muted, volume])).toEqual(starts);
    await player((video) => void (video.muted = false));
    await expect.poll(() => player(({ volume }) => volume)).toBe(unmuted);
  }
  // The other direction: a volume pulled down to 0 has to mute the video as well.
  await player((video) => void (video.volume = 0));
  await expect.poll(() => player(({ muted }) => muted)).toBe(true);
});

test('a video gets its poster once, even if the first try fails, and an undo leaves it playing', async () => {
  // Only the first request for the worker is refused, so the thumbnail awaited below can come only
  // from a later try.
  await page.route('**/still-worker.js', (route) => route.abort(), { times: 1 });
  // As it comes from others, who keep their picture.
  await board.show({ items: [clip({ thumbnailVersion: 2 })] });
  await page.waitForFunction(() => boardScene.scene.items[0]!.thumbnail);
  expect(await player(({ poster }) => poster.slice(0, 22))).toBe('data:image/jpeg;base64');
  // A busy computer mustn't come to its end.
  await player((video) => {
    video.loop = true;
    return video.play();
  });
  await board.drag('a', 40, 0);
  await page.evaluate(() => {
    // The element itself is kept in the page, because a new video in its place could look the same
    // and yet have lost its playback.
    Object.assign(globalThis, { before: document.querySelector('#items video') });
    boardHistory.undo();
  });
  expect(await page.evaluate('document.querySelector("#items video") === before && !before.paused')).toBe(true);
  // The drag took x from 300 to 340 and the undo brings it back, while the version of the
  // thumbnail stays as it was.
  expect((await board.scene()).items[0]).toMatchObject({ x: 300, thumbnailVersion: 2 });
});

test('a poster alone is nothing to save, nor is there anything for who merely looks at a team board', async () => {
  // Notes the value of boardEdits.now() at each load of a board; a different value later shows
  // that something has changed since.
  await page.evaluate(() =>
    boardScene.boardLoaded.hear(() => void Object.assign(globalThis, { opened: boardEdits.now() })),
  );
  const afterLook = async (access?: 'editor') => {
    await page.evaluate((access) => boardAccess.setAccess(access), access);
    await board.show({ items: [clip()] });
    await page.waitForFunction(() => boardScene.scene.items[0]!.thumbnail);
    // This text is evaluated in the page, where opened is the global set by the listener above and
    // not the constant on the next line.
    const state = () => page.evaluate('[boardEdits.dirty, boardEdits.hasUnsavedWork, boardEdits.now() !== opened]');
    const opened = await state();
    await page.evaluate(() => boardCamera.zoomAt(1.2));
    return [opened, await state()];
  };
  // The new thumbnail alone moves now() but leaves both flags false. Once the camera moves too,
  // there is something to save.
  expect(await afterLook()).toEqual([
    [false, false, true],
    [true, true, true],
  ]);
  const nothing = [false, false, false];
  // With access set to editor, neither the thumbnail nor the zoom leaves a trace in any of the
  // three.
  expect(await afterLook('editor')).toEqual([nothing, nothing]);
  await page.evaluate(() => boardAccess.setAccess(undefined));
});

test('a video in a folded group waits, and goes on when the group is opened', async () => {
  const playing = { time: 0, muted: true, loop: true, paused: false, volume: 1 };
  const items = [clip({ groupId: 'g', ...poster, playback: playing })];
  await board.show({ items, groups: [group('g')] });
  const fold = (collapsed: boolean) =>
    page.evaluate((folded) => boardEdits.edit(() => void (boardScene.scene.groups[0]!.collapsed = folded)), collapsed);
  // It begins open to show that the clip plays at all, since a clip that never started would pass
  // the folded step as well.
  for (const folded of [false, true, false]) {
    await fold(folded);
    await expect.poll(() => player(({ paused }) => paused)).toBe(folded);
  }
});

test('a video whose file is put away shows the same frame at the same time, and goes on from there', async () => {
  // The notes stand far to the right and serve to fill the board, which the test needs for the
  // file to be put away.
  const others = Array.from({ length: 24 }, (_, at) => item(`n${at}`, { type: 'note', x: 3000 + at }));
  await board.show({ items: [clip({ ...poster }), ...others] });
  await board.click('a');
  await ready();
  await player((video) => void (video.currentTime = 0.7));
  const kept = () => page.evaluate(() => boardScene.scene.items.find(({ id }) => id === 'a')!.playback?.time);
  // Waits until the record has the new time, so that the file isn't put away before it is stored.
  await expect.poll(kept).toBe(0.7);
  const length = await player(({ duration }) => duration);
  const bar = () => page.textContent('.vq-video-time');
  const said = await bar();
  await inFront(false);
  await expect.poll(() => player((video) => video.hasAttribute('src'))).toBe(false);
  // With no file behind it, the video still has to report the time at which it stood, and the bar
  // has to say the same as before.
  expect(await player(({ currentTime }) => currentTime)).toBeCloseTo(0.7);
  expect(await bar()).toBe(said);
  await expect.poll(posterColor).toBe('blue');
  // The length was read while the file was there. It shows that 0.7 lies inside the clip and isn't
  // merely its end.
  expect(length).toBeGreaterThan(0.7);
  await inFront(true);
  await ready();
  expect(await player(({ currentTime }) => currentTime)).toBeCloseTo(0.7);
});

test('a video shows the frame at which it was left as its board opens, also while its file is away', async () => {
  const others = Array.from({ length: 24 }, (_, at) => item(`n${at}`, { type: 'note', x: 3000 + at }));
  const left = { time: 0.05, muted: true, loop: false, paused: true, volume: 1 };
  // Has to come before the board is shown, so that the video opens without ever having its file.
  await inFront(false);
  await board.show({ items: [clip({ ...poster, playback: left }), ...others] });
  // 0.05 seconds lies in the red half, so the poster has to be made for that time.
  await expect.poll(posterColor).toBe('red');
  expect(await player((video) => video.hasAttribute('src'))).toBe(false);
  await inFront(true);
});

test('a video that was paused opens with the frame that showed, though its clock stood in the next', async () => {
  const film = { assetId: 'frames-25.mp4', ...poster };
  await board.show({ items: [clip(film)] });
  await ready();
  await player((video) => video.play());
  await expect.poll(() => player(({ currentTime }) => currentTime)).toBeGreaterThan(0.2);
  await player((video) => video.pause());
  const shown = await shownNumber(page);
  // Puts the clock into the frame after the one that shows. At 25 frames a second, frame 5 lasts
  // from 0.20 to 0.24, and (5 + 1.3) / 25 = 0.252 falls into frame 6. The property set on the
  // element hides the real clock.
  const left = await page.evaluate(
    (clock) => {
      Object.defineProperty(document.querySelector('#items video'), 'currentTime', { value: clock });
      boardEdits.edit(() => {});
      return boardScene.scene.items[0]!.playback;
    },
    (shown + 1.3) / 25,
  );
  await board.show({ items: [clip({ ...film, playback: left })] });
  await ready();
  // Going by the stored clock alone would open the video one frame too late.
  expect(await shownNumber(page)).toBe(shown);
});

test('small videos can be taken by their middle, below which their playback bar shows', async () => {
  // All three are about 16:9, from one barely larger than a button to one of middling size.
  for (const [w, h] of [
    [50, 28],
    [110, 62],
    [170, 96],
  ]) {
    await board.show({ items: [clip({ w, h, ...poster })] });
    await ready();
    // For the smallest this is 325, 214. Resting there first lets the bar appear, so the drag
    // begins with the bar in place.
    await page.mouse.move(300 + w! / 2, 200 + h! / 2);
    await board.frame();
    await board.drag('a', 100, 0);
    // 300 + 100: a press that went to the bar instead would have left the item at 300.
    expect((await board.scene()).items[0]!.x).toBe(400);
  }
});

test('what is missing is said on that item alone, and a video can be tried again', async () => {
  // Two ways of missing are mixed: gone files have an asset whose address fails, while unknown has
  // no asset at all. The GIF is in order and must stay without a message beside them.
  await board.show({
    items: [
      medium('a', 'video', 'gone.mp4', { ...poster }),
      medium('b', 'image', 'gone.png', { x: 700 }),
      medium('c', 'image', 'unknown', { y: 500 }),
      medium('d', 'pdf', 'unknown', { x: 700, y: 500 }),
      medium('e', 'image', 'three-colors.gif', { x: 1030 }),
      medium('f', 'video', 'unknown', { x: 1030, y: 500 }),
    ],
  });
  await expect.poll(() => says('a')).toBe('Video could not load. Retry');
  expect(await says('f')).toBe('Video could not load. Retry');
  expect(await page.getByText('Select video to load').isVisible()).toBe(false);
  await expect.poll(() => says('b')).toBe('This image could not be loaded.');
  expect(await says('c')).toBe('This image could not be loaded.');
  await expect.poll(() => says('d')).toBe('Could not display this PDF.\nPDF media is missing.');
  expect(await says('e')).toBeNull();
  await page.evaluate(() => {
    // Changes the address in the page's own record, so the retry finds a file where the first try
    // found none.
    boardScene.assets.get('gone.mp4')!.url = 'pelmedia://asset/red-then-blue.mp4';
  });
  await page.click('[data-id=a] .media-error button');
  await ready();
  expect(await says('a')).toBeNull();
});

test('a film whose pictures are far larger than it says is closed, and stays so', async () => {
  await board.show({ items: [medium('a', 'video', 'larger-than-said.webm')] });
  await expect.poll(() => says('a')).toBe('Video could not load. Retry');
  // A refresh of the budget hands out files anew, and the film that was closed must not get its
  // own back.
  await page.evaluate(() => budgets.budget.refresh());
  expect(await player((video) => video.hasAttribute('src'))).toBe(false);
});

test('a GIF that comes after all takes its message away', async () => {
  await board.show({ items: [medium('a', 'image', 'gone.gif')] });
  await expect.poll(() => says('a')).toBe('This image could not be loaded.');
  await page.evaluate(() => {
    // Gives the same element another source, so the message has to go when that one loads, without
    // the item being shown again.
    const image = document.querySelector<HTMLImageElement>('#items img')!;
    image.src = image.src.replace('gone', 'three-colors');
  });
  await expect.poll(() => says('a')).toBeNull();
});

test('a PDF shows its pages one by one, the last one if the stored page is beyond it', async () => {
  // Page 9 of a file with three is taken as the last one, so the controls say 3 / 3 and there is
  // no next page.
  await board.show({ items: [medium('a', 'pdf', 'three-pages.pdf', { page: 9 })] });
  const place = () => page.textContent('.pdf-controls span');
  await expect.poll(place).toBe('3 / 3');
  await page.hover('[data-type=pdf]');
  expect(await page.isDisabled('[title="Next page"]')).toBe(true);
  await page.click('[title="Previous page"]');
  await expect.poll(place).toBe('2 / 3');
  // The page turned to is stored in the item, but as with playback it makes no step to undo.
  expect(await page.evaluate(() => [boardScene.scene.items[0]!.page, steps.past.length])).toEqual([2, 0]);
});

test('a PDF whose tiles would fill the memory ends with a sentence', async () => {
  await board.show({ items: [medium('a', 'pdf', 'endless-tiles.pdf')] });
  // The file is read until a limit stops it, which may take far longer than a usual poll waits.
  await expect.poll(() => says('a'), { timeout: 60_000 }).toBe('Could not display this PDF.\nIts file is damaged.');
});

test('a PDF is drawn in the size in which it is seen, and has a name', async () => {
  await board.show({ items: [medium('a', 'pdf', 'three-pages.pdf', { w: 200, h: 283 })] });
  const surface = page.getByRole('img', { name: 'three-pages.pdf' });
  const size = () => surface.evaluate(({ width, height }: HTMLCanvasElement) => [width, height]);
  /** To the pixel, more or less. */
  const isAbout = (wanted: number[]) => (seen: number[]) => seen.every((side, at) => Math.abs(side - wanted[at]!) <= 1);
  // At zoom 1 the canvas has the item's own size. At 1.7 it needs 200 · 1.7 = 340 by 283 · 1.7 =
  // 481.1, hence the leeway of one pixel.
  await expect.poll(size).toSatisfy(isAbout([200, 283]));
  await page.evaluate(() => boardCamera.zoomAt(1.7));
  await expect.poll(size).toSatisfy(isAbout([340, 481]));
});

test('a PDF that has not been read yet keeps its page when a key would turn it', async () => {
  const { promise: mayLoad, resolve: load } = withResolvers<void>();
  // Holds the file back until load is called, then passes the request on to the handler that was
  // set up before.
  await page.route('**/three-pages.pdf', (route) => mayLoad.then(() => route.fallback()));
  await board.show({ items: [medium('a', 'pdf', 'three-pages.pdf', { page: 2 })] });
  // Clicks from within the page, since page.click would wait for the button to be enabled and so
  // for the file.
  await page.evaluate(() => document.querySelector<HTMLElement>('[title="Next page"]')!.click());
  expect(await page.evaluate(() => boardScene.scene.items[0]!.page)).toBe(2);
  load();
  await expect.poll(() => page.textContent('.pdf-controls span')).toBe('2 / 3');
  expect(await page.isEnabled('[title="Next page"]')).toBe(true);
});

test('a file that is on its way shows how it fares, and then itself', async () => {
  // The id stays the same in each version, so every update is news of one asset and not a new one.
  const asset = (availability: Asset['availability'], error?: string): Asset => ({
    ...{ id: 'late', name: 'Late.gif', type: 'image', url: 'pelmedia://asset/three-colors.gif', availability },
    ...(error && { error }),
  });
  const update = (...list: Asset[]) => page.evaluate((media) => awaited.updateMedia(media), list);
  const card = () => page.textContent('[data-id=a]');
  await update(asset('loading'));
  const folded = [group('g', { collapsed: true })];
  await board.show({
    items: [medium('a', 'image', 'late'), medium('b', 'image', 'late', { groupId: 'g' })],
    groups: folded,
  });
  // The folded group has a picture in it, but its tile shows none until the file has arrived.
  expect(await page.locator('.group-tile img').count()).toBe(0);
  expect(await card()).toBe('lateDownloading original…');
  // The share is cut, not rounded: 34.7 percent is shown as 34%.
  await update({ ...asset('loading'), progress: 0.347 });
  expect(await card()).toBe('lateDownloading original… 34%');
  await update(asset('failed', 'The file is gone.'));
  expect(await card()).toBe('lateThe file is gone.Retry download');
  // Takes the part of what fetches the files: a retry fails with a sentence, and the ids looked at
  // are written to the body, where the test can read them.
  await page.evaluate(() => {
    const retry = () => Promise.reject(new Error('You are offline.'));
    awaited.downloads.add({ retry, look: (ids) => (document.body.dataset['looked'] = ids.join()) });
  });
  // At 9000 the items are out of view and at 0 they are back. Going round twice shows that both
  // coming into view and leaving it are reported each time.
  for (const [x, seen] of [
    [9000, ''],
    [0, 'late'],
    [9000, ''],
    [0, 'late'],
  ] as const) {
    await page.evaluate((x) => boardCamera.moveCamera({ x, y: 0, z: 1 }), x);
    // Whoever has looked at nothing before isn't told of that again.
    await expect.poll(() => page.evaluate(() => document.body.dataset['looked'] ?? '')).toBe(seen);
    await page.waitForTimeout(250);
  }
  await page.click('[data-id=a] button');
  // The sentence of the failed retry replaces the earlier one, and the button can be used again.
  await expect.poll(card).toBe('lateYou are offline.Retry download');
  expect(await page.isEnabled('[data-id=a] button')).toBe(true);
  await update(asset('ready'));
  await page.waitForFunction(() => document.querySelector<HTMLImageElement>('[data-id=a] img')?.naturalWidth);
  await page.waitForFunction(() => document.querySelector<HTMLImageElement>('.group-tile img')?.naturalWidth);
  const shown = await page.$('[data-id=a]');
  // An asset without any availability counts as one that is there, so the item has to keep its
  // element instead of being made anew.
  await update(asset(undefined));
  expect(await shown!.evaluate((element) => element.isConnected)).toBe(true);
});

test('file names show where the user wants them', async () => {
  await board.show({ items: [clip({ ...poster }), medium('b', 'image', 'three-colors.gif', { y: 500 })] });
  // Labels are drawn in the next frame, hence the wait. Once made they stay in the page, so only
  // the visible ones say what the setting does.
  const named = async (names: string): Promise<string[]> => {
    await page.evaluate((value) => preferences.storePreferences({ names: value as 'off' }), names);
    await board.frame();
    return page.locator('.asset-label:visible').allTextContents();
  };
  await board.click('a');
  // The click selected the video, and this point lies within the GIF below it, which covers 300 to
  // 620 by 500 to 680. Selected and hover thus name different items.
  await page.mouse.move(400, 600);
  expect(await named('always')).toEqual(['VIDEOred-then-blue.mp4', 'GIFthree-colors.gif']);
  expect(await named('selected')).toEqual(['VIDEOred-then-blue.mp4']);
  expect(await named('hover')).toEqual(['GIFthree-colors.gif']);
  expect(await named('off')).toEqual([]);
});

test('a drawing that slows the board stands still from then on, but none does for a busy computer', async () => {
  await page.evaluate(() => {
    const next = requestAnimationFrame;
    // Frames are late as long as the long drawing isn't standing still, or whenever isBusy has
    // been set, whatever stands still.
    const isSlow = (): boolean => !document.querySelector('[data-id=long] img[src*=stands]') || 'isBusy' in globalThis;
    // Each frame then comes at least 50 ms after the last, above the 20 at which
    // moving-drawings.ts takes action. It looks the function up at each call, so it gets this one.
    // Nothing puts the old one back, so later tests would run slowly too.
    globalThis.requestAnimationFrame = (done) =>
      next(() => setTimeout(() => done(performance.now()), isSlow() ? 50 : 0));
  });
  const items = ['long', 'short'].map((id, at) => medium(id, 'image', `${id}.svg`, { x: at * 400 }));
  const still = () =>
    page.evaluate(() =>
      [...document.querySelectorAll<HTMLElement>('.reference:has(img[src*=stands])')].map((item) => item.dataset['id']),
    );
  await board.show({ items });
  // The longer half of two drawings is one, so the long one is stopped first. That brings the pace
  // back, and the short one goes on moving.
  await expect.poll(still, { timeout: 30_000 }).toEqual(['long']);
  await page.evaluate(() => Object.assign(globalThis, { isBusy: true }));
  // The short one is now tried as well, but the frames stay late. It stands still for the twenty
  // frames of the measurement, over a second, which is long enough for the poll to see.
  await expect.poll(still, { timeout: 30_000 }).toEqual(['long', 'short']);
  // As stopping it didn't help, the short one gets its source back, while the long one keeps its
  // still from before.
  await expect.poll(still, { timeout: 30_000 }).toEqual(['long']);
});
