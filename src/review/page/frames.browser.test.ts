// Reviewing real videos frame by frame. Each frame of the clips shows its own number in eight bars, black for 0 and
// white for 1, the lowest bit on the left:
//   ffmpeg -f lavfi -i "color=gray:s=128x64:r=30000/1001:d=2,geq=lum='if(mod(floor(N/pow(2,floor(X/16))),2),235,16)'"

import { expect, test } from 'vitest';
import { pressAtOnce } from '../../../tests/at-once.ts';
import { openBoard } from '../../../tests/board.ts';
import { countedFilm, countedFrames, shownNumber } from '../../../tests/counted-film.ts';
import { serveMedia } from '../../../tests/media.ts';
import { prepare } from '../../../tests/page.ts';
import { drawing, item } from '../../../tests/small-scene.ts';
import type { Item } from '../../model/scene.ts';

declare const boardScene: typeof import('../../canvas/page/board/scene.ts');
declare const review: typeof import('./review.ts');
declare const player: typeof import('./player.ts');
/**
 * The tests put this and `frames` on the page's `globalThis` from inside `evaluate`. Nothing is
 * declared at run time.
 */
declare let hasRested: boolean;
/** Those that have shown since playback began. */
declare const frames: number[];

const rates = [23.976, 25, 29.97, 60];
const board = await openBoard({ review: '../src/review/page/review.ts', player: '../src/review/page/player.ts' });
/** As cameras, recorders and converters leave them. */
const films = {
  late: { rate: [25_000, 1000], frames: 150, late: 0.021 },
  later: { rate: [60_000, 1001], frames: 350, late: 0.15 },
  fragmented: { rate: [30_000, 1001], frames: 150, fragmented: true },
  long: { rate: [24_000, 1001], frames: 172_650 },
  slow: { rate: [24_000, 1001], frames: 400, room: 2 ** 25 },
  off: { rate: [25_000, 1000], frames: 150, off: 0.0015 },
  drifts: { rate: [29_980, 1000], frames: 150 },
  thirty: { rate: [30_000, 1000], frames: 150 },
} as const;
type FilmName = keyof typeof films;
/**
 * In the order in which they are written above, which matters: one test takes the first four,
 * `late` to `long`.
 */
const filmNames = Object.keys(films) as FilmName[];
// The made films go by the same pattern of names as the clips that are named by their rate, so
// `clip` and `open` treat both alike.
await serveMedia(
  board.page,
  Object.fromEntries(filmNames.map((name) => [`frames-${name}.mp4`, countedFilm(films[name])])),
);
await prepare(
  board.page,
  (all) => {
    // An item names its film only by `assetId`, so each film needs an entry in the page's assets
    // before an item can show it.
    for (const film of all) {
      const name = `frames-${film}.mp4`;
      boardScene.assets.set(name, { id: name, name, type: 'video', url: `pelmedia://asset/${name}` });
    }
  },
  [...rates, ...filmNames],
);

/**
 * The id follows from the film, as in `v29.97`, which is what drawings on it have as their
 * `parent`.
 */
const clip = (film: number | FilmName, fields: Partial<Item> = {}): Item =>
  item(`v${film}`, {
    ...{ type: 'video', assetId: `frames-${film}.mp4`, thumbnailVersion: 2, x: 200, y: 150, w: 640, h: 320 },
    ...fields,
  });

/**
 * Leaves the review with its picture loaded and its counter in frames. The rate is the film's own
 * unless a test sets another beat. It has to equal the value of an option, so `rateOf` rounds to
 * three places: 30,000 / 1001 is 29.97002…, and the list has 29.97.
 */
async function open(film: number | FilmName, fields?: Partial<Item>, rate = rateOf(film)): Promise<void> {
  await board.show({ items: [clip(film, fields)] });
  await board.page.evaluate(() => review.openReview(boardScene.scene.items[0]!));
  await board.page.selectOption('#review-format', 'frames');
  await board.page.selectOption('#review-fps', String(rate));
  // Above 1, `readyState` means that there is data for the current picture.
  await board.page.waitForFunction(() => player.reviewVideo()!.readyState > 1 && !player.reviewVideo()!.seeking);
}

/** As the user chooses it. */
const rateOf = (film: number | FilmName): number =>
  typeof film === 'number' ? film : Math.round((films[film].rate[0] / films[film].rate[1]) * 1000) / 1000;

/** The number of the frame that shows, once the player has come to rest. */
const shownFrame = async (): Promise<number> => {
  // Before that, the picture may be one that the player is about to leave.
  await board.page.waitForFunction(() => !player.underWay());
  return shownNumber(board.page);
};

/**
 * Waits a frame after the key, so that what the page puts off until then has been drawn.
 */
const press = async (key: string) => {
  await board.page.keyboard.press(key);
  await board.frame();
};
/**
 * With the format set to frames, the text begins with the number. While it begins with a word, as
 * in `Loading… 0`, this gives NaN, which equals no frame, and a poll goes on.
 */
const label = async () => Number((await board.page.textContent('#review-time'))!.split(' ')[0]);
/**
 * On a video the comments lie in this field, while the tests of pictures read `reviewComments`.
 */
const comments = async () => (await board.scene()).items[0]!.videoComments ?? [];

/**
 * Escape leaves the field, so that the keys that follow reach the player and are not typed.
 */
async function comment(text: string): Promise<void> {
  await board.page.click('#review-text');
  await board.page.keyboard.type(text);
  await press('Enter');
  await press('Escape');
}

test.each(rates)('at %d frames a second, steps land on each frame', async (rate) => {
  await open(rate);
  // Looks first and steps afterwards, so the loop ends on frame 30, and one step back shows 29.
  for (let frame = 0; frame < 30; frame++) {
    await expect.poll(shownFrame).toBe(frame);
    await expect.poll(label).toBe(frame);
    await press('ArrowRight');
  }
  await press('ArrowLeft');
  await expect.poll(shownFrame).toBe(29);
  expect(board.faults).toEqual([]);
});

test.each(filmNames.slice(0, 4))('%s: picture, counter, comment and drawing tell the same frame', async (film) => {
  const rate = rateOf(film);
  const playback = { time: 1.2, muted: true, loop: false, paused: true, volume: 1 };
  await open(film, { playback });
  /** What both tell; the counter waits for the picture, which may be on its way. */
  const told = async (): Promise<number | undefined> => {
    // The picture is read first, as waiting for it to rest gives the counter time to follow.
    const [frame, counter] = [await shownFrame(), await label()];
    // The bars start again from 0 after `countedFrames`, and `long` has far more frames than that,
    // so only the remainder can be compared. If the two disagree there is no answer, and the
    // counter's number is not passed on.
    return counter % countedFrames === frame ? counter : undefined;
  };
  const { x, y, width, height } = (await board.page.locator('#review-scrub').boundingBox())!;
  for (const share of [0.731, 0.377, 0.0203, 0.915]) {
    await board.page.mouse.click(x + width * share, y + height / 2);
    // The player may not be on its way yet, and the slider's knob has a width.
    const about = share * films[film].frames;
    // Two frames and a fiftieth of the film to either side: 5 frames for `late` with its 150,
    // 3,455 for `long` with its 172,650. This only checks that the click went roughly there. The
    // steps below are exact.
    const isThere = async () => Math.abs(((await told()) ?? -1) - about) < 2 + films[film].frames / 50;
    await expect.poll(isThere).toBe(true);
    const frame = await label();
    // Two on and one back come to one on, so a step that is lost or counted twice in either
    // direction shows.
    await press('ArrowRight');
    await press('ArrowRight');
    await press('ArrowLeft');
    await expect.poll(told).toBe(frame + 1);
  }
  // The last frame is one that exists.
  await board.page.focus('#review-scrub');
  await press('End');
  // Frames count from 0: of 150, the last is 149.
  const last = films[film].frames - 1;
  await expect.poll(told).toBe(last);
  await comment('The end');
  // Comments are stored in seconds. Frame 149 at 25 a second starts at 5.96 s, and times the rate
  // that is 149 again.
  expect(Math.round((await comments()).at(-1)!.start * rate)).toBe(last);
  await board.page.focus('#review-scrub');
  await press('Home');
  await expect.poll(told).toBe(0);
  // `b` takes up the pen and `v` puts it down. Drawn on the first picture, the line has to start
  // at 0 even where the film's first picture comes late.
  await press('b');
  await board.drag({ x: 300, y: 250 }, 100, 40);
  expect((await board.scene()).annotations.at(-1)!.videoStart).toBe(0);
  await press('v');
  await board.page.click('.review-comment .review-chip');
  await expect.poll(told).toBe(last);
});

test.each(rates)('at %d frames a second, a comment on a paused frame leads back to that frame', async (rate) => {
  for (let time = 0; time < 3; time++) {
    // From the beginning each time: on a busy computer the video would come to its end.
    await open(rate);
    await press('Space');
    // 170, 230 and 290 ms, to stop at different points within a frame. Where the video stops can't
    // be known beforehand, so the number is read from the picture.
    await board.page.waitForTimeout(170 + 60 * time);
    await press('Space');
    const frame = await shownFrame();
    await comment(`Frame ${frame}!`);
    await expect.poll(label).toBe(frame);
    // Compared without rounding: what is stored is the start of the frame, not the moment within
    // it at which the player happened to stop.
    expect((await comments()).at(-1)!.start).toBe(frame / rate);
    // Moves off the frame first, as the chip would otherwise have nothing to do.
    await press('ArrowRight');
    await expect.poll(shownFrame).toBe(frame + 1);
    await board.page.click(`.review-comment:has-text("Frame ${frame}!") .review-chip`);
    await expect.poll(shownFrame).toBe(frame);
  }
});

test('a review begins at the moment asked for, wherever the video stood when it was put to rest', async () => {
  const playback = { time: 1.2, muted: true, loop: false, paused: true, volume: 1 };
  // On a board of so many, what is out of view has no player.
  const others = Array.from({ length: 24 }, (_, i) => item(`n${i}`));
  await board.show({ items: [clip(25, { x: 20_000, playback }), ...others] });
  await board.page.evaluate(() => {
    // The jump is asked for in the same breath as the review, before the picture is loaded. 0.4 s
    // at 25 frames a second is frame 10, while the stored 1.2 s would be frame 30.
    review.openReview(boardScene.scene.items[0]!);
    review.jumpReview(0.4);
  });
  await board.page.waitForFunction(() => player.reviewVideo()!.readyState > 1);
  await expect.poll(shownFrame).toBe(10);
});

test('playback rests on the Out point, begins again at In, and stays between them in a loop', async () => {
  await open(25);
  // Five steps set In on frame 5, and ten more set Out on 15. The playhead is then already on Out,
  // so Space has to go back to In first.
  for (let step = 0; step < 5; step++) await press('ArrowRight');
  await press('i');
  for (let step = 0; step < 10; step++) await press('ArrowRight');
  await press('o');
  await board.page.evaluate(() => {
    Object.assign(globalThis, { hasRested: false });
    // Listens before Space is pressed, or a short playback could have ended unheard.
    player.reviewVideo()!.addEventListener('pause', () => (hasRested = true), { once: true });
  });
  await press('Space');
  await board.page.waitForFunction(() => hasRested);
  await expect.poll(shownFrame).toBe(15);
  await expect.poll(label).toBe(15);

  await board.page.click('#review-loop');
  await board.page.evaluate(() => {
    Object.assign(globalThis, { frames: [] });
    const video = player.reviewVideo()!;
    const next: VideoFrameRequestCallback = (_, { mediaTime }) => {
      // `mediaTime` is the time of the picture that is shown, in seconds: 0.2 s times 25 is frame
      // 5. Rounding takes care of inexact fractions.
      frames.push(Math.round(mediaTime * 25));
      video.requestVideoFrameCallback(next);
    };
    video.requestVideoFrameCallback(next);
  });
  await press('Space');
  // A number smaller than the one before it means that the loop went back. Three such returns are
  // waited for. The first entry has none before it, and a comparison with `undefined` is false.
  await board.page.waitForFunction(() => frames.filter((frame, at) => frame < frames[at - 1]!).length > 2);
  await press('Space');
  const seen = await board.page.evaluate(() => frames);
  // The bound at In is strict, as going back must not land before it. Out on 15 leaves some room,
  // yet a video that ran on to its end would show 49.
  expect(Math.min(...seen)).toBeGreaterThanOrEqual(5);
  // A page that is held up goes back some frames late. The clip itself has 50.
  expect(Math.max(...seen)).toBeLessThan(25);
});

test('a list that was chosen from leaves the keys to the player', async () => {
  await open(25);
  for (const key of ['i', 'Space', 'ArrowRight']) {
    // The list gets the focus before `i` and Space but not before the arrow. If it still had it
    // then, the arrow would choose another rate, and the value below would not be 25.
    if (key !== 'ArrowRight') await board.page.focus('#review-fps');
    await press(key);
  }
  await board.page.waitForSelector('#review-in');
  expect(await board.page.inputValue('#review-fps')).toBe('25');
  await expect.poll(label).toBeGreaterThan(0);
});

test('a drawing that is begun while the video plays lies on the frame that was seen', async () => {
  // Starts drawing after 140, 170, 200 and 230 ms, so that the pen comes down at different points
  // within a frame.
  for (let time = 0; time < 4; time++) {
    await open(60);
    await press('b');
    await press('Space');
    await board.page.waitForTimeout(140 + 30 * time);
    await board.drag({ x: 300, y: 250 }, 100, 40);
    const frame = await shownFrame();
    // The pen has stopped the video by now. The number in the picture and the start of the drawing
    // must be the same frame, without any tolerance.
    expect((await board.scene()).annotations.at(-1)!.videoStart).toBe(frame / 60);
    expect(await board.page.locator('.item-annotations .stroke').count()).toBe(1);
  }
});

test('while a video plays, the counter and the playhead follow each frame that is shown', async () => {
  await open(25);
  const [frames, times, places] = await board.page.evaluate(async () => {
    const video = player.reviewVideo()!;
    const counter = document.getElementById('review-time')!;
    const slider = document.getElementById('review-scrub') as HTMLInputElement;
    const [times, places] = [new Set(), new Set()];
    let frames = 0;
    const next = (): void => {
      frames++;
      // Reads the counter and the slider one animation frame after the picture, when the page has
      // had its chance to follow.
      requestAnimationFrame(() => {
        times.add(counter.textContent);
        places.add(slider.value);
      });
      video.requestVideoFrameCallback(next);
    };
    video.requestVideoFrameCallback(next);
    await video.play();
    // Plays to the end, so that each set holds as many entries as there were different values.
    await new Promise((ended) => video.addEventListener('ended', ended));
    return [frames, times.size, places.size];
  });
  // Each picture should bring a new value. A fifth may be missed on a busy computer: for 50
  // pictures, more than 40 values are needed.
  for (const followed of [times!, places!]) expect(followed).toBeGreaterThan(frames! * 0.8);
});

test('a drawing shows on its frame alone, and faintly beside it as an onion skin', async () => {
  await open(29.97);
  for (let step = 0; step < 7; step++) await press('ArrowRight');
  await press('b');
  await board.drag({ x: 300, y: 250 }, 100, 40);
  await press('v');
  const [drawing] = (await board.scene()).annotations;
  // The drawing lasts from the start of frame 7 to the start of frame 8, which is one frame.
  expect(drawing).toMatchObject({ parent: 'v29.97', videoStart: 7 / 29.97, videoEnd: 8 / 29.97 });
  const strokes = () => board.page.locator('.item-annotations .stroke').count();
  const steps: number[] = [];
  // From frame 7 to 6, back to 7 and on to 8. Only the middle one may show the line.
  for (const key of ['ArrowLeft', 'ArrowRight', 'ArrowRight']) {
    await press(key);
    await shownFrame();
    await board.frame();
    steps.push(await strokes());
  }
  expect(steps).toEqual([0, 1, 0]);
  // The playhead is on frame 8, so the line of frame 7 shows only as an onion skin.
  await board.page.evaluate(() => document.getElementById('review-onion')!.click());
  await board.frame();
  expect(await strokes()).toBe(1);
  await press('e');
  // The first stroke of the eraser, on frame 8, meets only the onion skin and must leave the
  // drawing. After one step back the same stroke is on frame 7 and removes it.
  for (const left of [1, 0]) {
    await board.drag({ x: 340, y: 250 }, 20, 40);
    expect((await board.scene()).annotations.length).toBe(left);
    await press('ArrowLeft');
    await shownFrame();
  }
  // Switches the onion skins off again, as the tests that follow count strokes on the same page.
  await board.page.evaluate(() => document.getElementById('review-onion')!.click());
  expect(board.faults).toEqual([]);
});

test('a text that belongs to another frame is not in the way of the next one', async () => {
  await open(25);
  // Writes at the same point each time. If the first text still caught the click on the next
  // frame, `Second` would go into it and there would be one text, not two.
  const write = async (text: string) => {
    await press('t');
    const { x, y } = await board.at(400, 300);
    await board.page.mouse.click(x, y);
    await board.page.keyboard.type(text);
    await board.page.click('#toolbox [data-tool=select]');
  };
  await write('First');
  await press('ArrowRight');
  await shownFrame();
  await write('Second');
  const texts = (await board.scene()).annotations.map(({ text, videoStart }) => [text, videoStart]);
  expect(texts).toEqual([
    ['First', 0],
    ['Second', 1 / 25],
  ]);
});

test('a list that was chosen from with the pointer leaves the arrows to the player, too', async () => {
  await open(60);
  // The first is chosen by pressing on an option, the second with the keys in the list that a
  // press has opened, going down from 59.94 to 60.
  const choices = [
    ['59.94', () => board.page.click('#review-fps option:nth-of-type(7)')],
    ['60', () => press('ArrowDown').then(() => press('Enter'))],
  ] as const;
  for (const [at, [rate, choose]] of choices.entries()) {
    await board.page.click('#review-fps');
    await choose();
    await press('ArrowRight');
    expect(await board.page.inputValue('#review-fps')).toBe(rate);
    // Each arrow afterwards moves the film by one frame, so the counter stands at 1 and then at 2,
    // while the rate stays as chosen.
    await expect.poll(label).toBe(at + 1);
  }
});

test('Space pressed twice right after a jump leaves the video where it is', async () => {
  await open(29.97);
  await board.page.evaluate(() => {
    player.seek(25 / 29.97);
    // Neither call is awaited, so the second comes while the first is still starting playback.
    for (const _ of 'ab') void player.toggle();
  });
  // Time enough for a video that plays by mistake to leave frame 25.
  await board.page.waitForTimeout(300);
  expect(await board.page.evaluate(() => player.reviewVideo()!.paused)).toBe(true);
  await expect.poll(label).toBe(25);
});

test('on a slow line the clock waits with the picture, and says so', async () => {
  await open('slow');
  // Only a stand-by until the promise puts its own `resolve` here, which it does at once.
  let goOn = (): void => {};
  const mayGoOn = new Promise<void>((resolve) => (goOn = resolve));
  await board.page.route('**/frames-slow.mp4', async (route) => {
    // The range header begins with the byte asked for, so the first digits are where the request
    // starts. Without the header this is `undefined`, the comparison below is false, and the
    // request goes through.
    const [from] = /\d+/.exec(route.request().headers()['range'] ?? '') ?? [];
    // Whatever starts beyond 16 MiB waits for `goOn`, while the beginning of the film loads as
    // usual.
    if (Number(from) > 2 ** 24) await mayGoOn;
    await route.fallback();
  });
  await board.page.evaluate(() => player.seek(15));
  for (let step = 0; step < 3; step++) await press('ArrowRight');
  // The picture is still the first one, so the counter stays on 0 with it, although the player was
  // sent elsewhere.
  await expect.poll(() => board.page.textContent('#review-time')).toMatch(/^Loading… 0 /);
  await comment('Here');
  // It no longer waits for the first picture, only to leave it again.
  await board.page.waitForFunction(() => player.reviewVideo()!.currentTime > 15.05);
  goOn();
  // 15 times 23.976 is 359.64, so the jump lands in frame 359, and with three steps on that makes
  // 362. The comment was written while 0 was showing and still has to lie there.
  const frame = Math.floor(15 * 23.976) + 3;
  await expect.poll(label).toBe(frame);
  expect(Math.round((await comments())[0]!.start * 23.976)).toBe(frame);
  // The board is shared, so the film is let through again for other tests.
  await board.page.unroute('**/frames-slow.mp4');
});

test('a film that has sound and no picture says so, and what helps', async () => {
  await board.page.evaluate(() => {
    const name = 'no-picture.mp4';
    boardScene.assets.set(name, { id: name, name, type: 'video', url: `pelmedia://asset/${name}` });
  });
  await board.show({ items: [clip(25, { assetId: 'no-picture.mp4' })] });
  await board.page.locator('.media-error', { hasText: 'This video can’t be shown here.' }).waitFor();
  await board.page.hover('.reference');
  // The missing picture doesn't take the player away: it still starts, for the sound.
  await board.page.getByLabel('Play video').click();
  await board.page.getByLabel('Pause video').waitFor();
});

test.each([
  ['long', '24'],
  [25, '24'],
  [60, '24'],
  [25, '60'],
] as const)('a film of %s can be stepped through at %s frames a second', async (film, fps) => {
  await open(film);
  await board.page.selectOption('#review-fps', fps);
  // Only `long`, which lasts about two hours, goes beyond 100 s. The short clips would have ended
  // before 12.9 s.
  await board.page.evaluate(() => player.seek(player.duration()! > 100 ? 12.9 : 0.4));
  const from = await shownFrame();
  for (let step = 0; step < 6; step++) await press('ArrowRight');
  // No exact number is asked for, as the beat isn't the film's own: six steps have to lead on by
  // at least two frames, and twelve back to before the start.
  await expect.poll(shownFrame).toBeGreaterThan(from + 1);
  for (let step = 0; step < 12; step++) await press('ArrowLeft');
  await expect.poll(shownFrame).toBeLessThan(from);
});

/** Films whose frames don't come on the beat that was chosen, and that beat. */
const offBeat = {
  'a recording': ['off', 25],
  '29.98 frames a second': ['drifts', 29.97],
  '25 frames at 24': [25, 24],
  '30 frames at 24': ['thirty', 24],
} as const;

test.each(Object.entries(offBeat))(
  '%s: each step shows the next frame, and each mark the drawing that it stands for',
  async (_, [film, fps]) => {
    await open(film, {}, fps);
    const strokes = () => board.page.locator('.item-annotations .stroke').count();
    const drawn: number[] = [];
    for (let frame = 0; frame < 30; frame++) {
      // Steps follow the film's pictures even if the beat chosen is another: 30 steps go through
      // frames 0 to 29 without leaving one out or showing one twice.
      await expect.poll(shownFrame).toBe(frame);
      // Draws on 1, 4, 7 and so on up to 28, ten drawings in all, with two empty frames between
      // them.
      if (frame % 3 === 1) {
        await press('b');
        await board.drag({ x: 300, y: 250 }, 100, 40);
        await press('v');
        drawn.push(frame);
      }
      // On the frames between, a line would mean that a drawing reaches into its neighbour.
      await expect.poll(strokes).toBe(frame % 3 === 1 ? 1 : 0);
      await press('ArrowRight');
    }
    for (let frame = 29; frame > 20; frame--) {
      await press('ArrowLeft');
      await expect.poll(shownFrame).toBe(frame);
    }
    // A colleague has seen nothing of the film yet.
    const { items, annotations } = await board.scene();
    // The same film under another id and address, so that nothing the page has kept about the
    // first can help. The marks have to lead to the right pictures from the stored times alone.
    await board.page.evaluate((name) => {
      const asset = boardScene.assets.get(name)!;
      boardScene.assets.set('theirs', { ...asset, id: 'theirs', url: `${asset.url}?theirs-${name}` });
    }, `frames-${film}.mp4`);
    for (const theirs of [false, true]) {
      if (theirs) {
        // Without `playback`, the review doesn't take up where the first one stood.
        await board.show({ items: [{ ...items[0]!, playback: undefined, assetId: 'theirs' }], annotations });
        await board.page.evaluate(() => review.openReview(boardScene.scene.items[0]!));
        await board.page.waitForFunction(() => player.reviewVideo()!.readyState > 1);
      }
      await board.page.locator('#review-drawings summary').click();
      // Jumps to and fro through all ten, so that no jump can be right merely by being the next
      // one. Place 9 is the drawing on frame 28, and place 0 the one on frame 1.
      for (const at of [9, 0, 5, 1, 8, 2, 7, 3, 6, 4]) {
        await board.page.locator('#review-drawings li > button:first-child').nth(at).click();
        await expect.poll(async () => [await shownFrame(), await strokes()]).toEqual([drawn[at], 1]);
      }
      await board.page.locator('#review-drawings summary').click();
    }
    expect(board.faults).toEqual([]);
  },
);

test.each(Object.entries(offBeat))(
  '%s: keys that come before the picture mean the frame that they lead to',
  async (_, [film, fps]) => {
    await open(film, {}, fps);
    // Doesn't wait for a picture between the keys, so each step has to count from where the last
    // one leads and not from what shows.
    await pressAtOnce(board.page, ...Array<string>(5).fill('ArrowRight'));
    await expect.poll(shownFrame).toBe(5);
    // From 5 one step leads to 6, where In is set, and three more lead to 9 for Out. Both are
    // pressed before those pictures are there.
    await pressAtOnce(board.page, 'ArrowRight', 'i', 'ArrowRight', 'ArrowRight', 'ArrowRight', 'o');
    await expect.poll(shownFrame).toBe(9);
    // On Out already, playback starts again at 6 and comes to rest on 9.
    await press('Space');
    await board.page.waitForFunction(() => player.reviewVideo()!.paused && !player.underWay());
    await expect.poll(shownFrame).toBe(9);
    await board.page.click('#review-clear-range');
  },
);

test.each(Object.entries(offBeat))(
  '%s: each key counts, also where every picture takes long',
  async (_, [film, fps]) => {
    await open(film, {}, fps);
    for (let frame = 1; frame < 9; frame++) {
      await press('ArrowRight');
      await expect.poll(shownFrame).toBe(frame);
    }
    await board.page.evaluate(() => {
      const video = player.reviewVideo()!;
      // Both properties live on the prototype. Their native versions are taken from there, as the
      // ones put on the element below would call themselves.
      const own = (name: 'currentTime' | 'seeking') =>
        Object.getOwnPropertyDescriptor(HTMLMediaElement.prototype, name)!;
      let isLate = false;
      // Each jump starts 120 ms late. Meanwhile `seeking` has to be true, as it would be for a
      // jump that is slow in earnest.
      const set = (time: number): void => {
        isLate = true;
        setTimeout(() => {
          own('currentTime').set!.call(video, time);
          isLate = false;
        }, 120);
      };
      // A property on the element itself hides the one of the prototype, so only this video
      // becomes slow. Reading still gives the real time.
      Object.defineProperty(video, 'currentTime', { get: () => own('currentTime').get!.call(video), set });
      Object.defineProperty(video, 'seeking', { get: () => isLate || own('seeking').get!.call(video) });
    });
    // Eight steps were made before and 28 come now, so that 36 shows if none is lost.
    await pressAtOnce(board.page, ...Array<string>(28).fill('ArrowRight'));
    await board.page.waitForFunction(() => !player.underWay());
    await expect.poll(shownFrame).toBe(36);
  },
);

test.each(Object.entries(offBeat))('%s: Play goes from In to Out, and again', async (_, [film, fps]) => {
  await open(film, {}, fps);
  for (const [key, frame] of [
    ['i', 7],
    ['o', 19],
  ] as const) {
    // Steps until the picture itself has the number and counts no keys.
    while ((await shownFrame()) < frame) await press('ArrowRight');
    await press(key);
  }
  // The film's true rate, not the beat chosen: `drifts` has 29.98 pictures a second but is played
  // at 29.97. Only the true one turns the time of a picture into its number.
  const exact = typeof film === 'number' ? film : films[film].rate[0] / films[film].rate[1];
  // The second round starts from rest on Out and has to begin at In again, just as the first.
  for (const _ of 'ab') {
    await board.page.evaluate((rate) => {
      Object.assign(globalThis, { hasRested: false, frames: [] });
      const video = player.reviewVideo()!;
      const next: VideoFrameRequestCallback = (_, { mediaTime }) => {
        frames.push(Math.round(mediaTime * rate));
        // Stops asking once the video rests, so that the callback of this round doesn't write into
        // the list of the next.
        if (!hasRested) video.requestVideoFrameCallback(next);
      };
      video.requestVideoFrameCallback(next);
      video.addEventListener('pause', () => (hasRested = true), { once: true });
    }, exact);
    await press('Space');
    await board.page.waitForFunction(() => hasRested);
    await expect.poll(shownFrame).toBe(19);
    const seen = await board.page.evaluate(() => frames);
    expect(seen[0]).toBe(7);
    // Equal to its sorted copy, so the pictures never went backwards between In and Out.
    expect(seen).toEqual(seen.toSorted((a, b) => a - b));
  }
});

test.each([25, 'thirty'] as const)(
  'film of %s: a drawing that was stored by the beat of 24 is seen where its mark leads',
  async (film) => {
    const rate = film === 25 ? 25 : 30;
    const annotations = [1, 4, 7, 11, 13, 20, 28].map((frame) => {
      // The last beat of 24 at or before the frame: frame 4 at 25 a second is at 0.16 s, 3.84
      // beats in, and is stored as beat 3, or 0.125 s. The tiny addition keeps whole beats whole:
      // frame 20 at 30 is beat 16 and must not fall to 15 through an inexact division.
      const videoStart = Math.floor((frame / rate) * 24 + 0.00001) / 24;
      return drawing(`d${frame}`, {
        parent: `v${film}`,
        videoStart,
        videoEnd: videoStart + 1 / 24,
        points: [
          { x: 0.2, y: 0.2 },
          { x: 0.6, y: 0.6 },
        ],
      });
    });
    await board.show({ items: [clip(film)], annotations });
    await board.page.evaluate(() => review.openReview(boardScene.scene.items[0]!));
    await board.page.waitForFunction(() => player.reviewVideo()!.readyState > 1);
    await board.page.locator('#review-drawings summary').click();
    // Out of order again, so that the jumps go both ways.
    for (const at of [3, 0, 5, 1, 6, 2, 4]) {
      await board.page.locator('#review-drawings li > button:first-child').nth(at).click();
      await board.page.waitForFunction(() => !player.underWay());
      await board.frame();
      // A stored start can lie before the frame that was drawn on, so this asks only that the line
      // shows where its mark leads, not which frame that is.
      expect(await board.page.locator('.item-annotations .stroke').count(), `drawing ${at}`).toBeGreaterThan(0);
    }
    await board.page.locator('#review-drawings summary').click();
  },
);

test('a video that still loads can be paused before it plays', async () => {
  // The handler neither answers nor passes the request on, so the film goes on loading for as long
  // as the test runs.
  await board.page.route('**/frames-25.mp4', () => {});
  await board.show({ items: [clip(25)] });
  await board.page.evaluate(() => review.openReview(boardScene.scene.items[0]!));
  // The first Space has to start playback, the second to stop it. `paused` turns false as soon as
  // playing is asked for, even without a picture.
  for (const isPaused of [false, true]) {
    await press('Space');
    await board.page.waitForFunction((paused) => player.reviewVideo()!.paused === paused, isPaused);
  }
  expect(board.faults).toEqual([]);
});
