/*
 * Runs the still store on real picture files, most of them made by sharp in one temporary folder,
 * and reads what comes back with sharp again. Each test gives its store a subfolder of its own, so
 * no test finds a still that another one left. The folder is made before the first test and
 * deleted with everything in it after the last.
 */
import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { stillStore } from './stills.ts';

let folder = '';
beforeAll(async () => void (folder = await mkdtemp(join(tmpdir(), 'quillfen-'))));
afterAll(() => rm(folder, { recursive: true }));

const picture = async (name: string, width: number, height: number, alpha = 1): Promise<string> => {
  const file = join(folder, name);
  const background = { r: 200, g: 30, b: 30, alpha };
  // Orientation 6 is only a note in the file: 3000 by 2000 stored pixels are to be seen as 2000 by
  // 3000. The name alone decides which pictures get it.
  await sharp({ create: { width, height, channels: alpha < 1 ? 4 : 3, background } })
    .withMetadata({ orientation: name.startsWith('turned') ? 6 : 1 })
    .toFile(file);
  return file;
};

test('a still fits what was asked for, upright and as clear as the picture, or there is none', async () => {
  const drawing = join(folder, 'drawing.svg');
  await writeFile(drawing, '<svg xmlns="http://www.w3.org/2000/svg" width="4000" height="4000"/>');
  const damaged = join(folder, 'damaged.png');
  await writeFile(damaged, 'not a picture');
  // Expected are format, width, height and alpha. The photo's 2000 rows become 2000 * 512 / 3000 =
  // 341. A picture of 300 by 500 already fits into 512 and gets none, but the GIF of 8 by 6 does,
  // as it has several frames.
  const cases: [file: string, fit: number, still: unknown[] | undefined][] = [
    [await picture('photo.jpg', 3000, 2000), 512, ['jpeg', 512, 341, false]],
    [await picture('turned.jpg', 3000, 2000), 320, ['jpeg', 213, 320, false]],
    [await picture('cut-out.png', 2000, 2000, 0.4), 1280, ['webp', 1280, 1280, true]],
    [await picture('small.png', 300, 500), 512, undefined],
    [await picture('middle.png', 900, 500), 512, ['jpeg', 512, 284, false]],
    [fileURLToPath(new URL('../../../tests/media/three-colors.gif', import.meta.url)), 512, ['webp', 8, 6, false]],
    [drawing, 512, undefined],
    [damaged, 512, undefined],
    [join(folder, 'gone.png'), 512, undefined],
    [join(folder, 'photo.jpg'), 5000, undefined],
    [join(folder, 'photo.jpg'), Number.NaN, undefined],
  ];
  const stills = stillStore(join(folder, 'stills'));
  for (const [file, fit, expected] of cases) {
    const still = await stills.of(file, fit);
    // Metadata gives the sides as stored, so 213 by 320 for the turned photo proves that its
    // pixels were really turned.
    const made = still && (await sharp(still).metadata());
    expect(made && [made.format, made.width, made.height, made.hasAlpha], `${file} ${fit}`).toEqual(expected);
  }
});

test('of a moving picture it is the frame that shows at that time', async () => {
  const stills = stillStore(join(folder, 'frames'));
  const gif = fileURLToPath(new URL('../../../tests/media/three-colors.gif', import.meta.url));
  const colors = [];
  for (const time of [0, 400, 600, 1100]) {
    // A time within the first frame gives frame 0, which is answered by the same still as no time
    // at all.
    const { channels } = await sharp(await stills.of(gif, 200, time)).stats();
    // Each channel becomes 1 if its mean is above half of 255, so "100" is red and "010" green,
    // even after lossy compression.
    colors.push(
      channels
        .slice(0, 3)
        .map(({ mean }) => Math.round(mean / 255))
        .join(''),
    );
  }
  expect(colors).toEqual(['100', '100', '010', '100']);
});

test('a still is made once, also for the same picture in another place, and small ones without a large one', async () => {
  const kept = join(folder, 'once');
  const stills = stillStore(kept);
  const files = [await picture('a.jpg', 2000, 1000), await picture('b.jpg', 2000, 1000)];
  // All four ask at once, and equal contents give equal keys, so they share one promise for each
  // size.
  const made = await Promise.all([...files, ...files].map((file) => stills.of(file, 100)));
  expect(new Set(made).size).toBe(1);
  // Cuts off the key. The 100 is made from the 200, and no 1280 appears. A temporary file left
  // behind would show here too.
  expect((await readdir(kept)).map((name) => name.replace(/^.*-/, '')).sort()).toEqual(['100.jpg', '200.jpg']);
  // Nothing of them stays in memory.
  expect(sharp.cache().items.current).toBe(0);
});

test('a part of a picture is cut out of the upright one, whatever way the camera was held', async () => {
  // With noise, a cut that is shifted, mirrored or turned can't match by chance.
  const noise = { type: 'gaussian', mean: 128, sigma: 50 } as const;
  const pixels = sharp({ create: { width: 60, height: 40, channels: 3, background: 'white', noise } });
  const stills = stillStore(join(folder, 'parts'));
  const part = { x: 3, y: 5, w: 20, h: 12 };
  const area = { left: part.x, top: part.y, width: part.w, height: part.h };
  for (let orientation = 1; orientation <= 8; orientation++) {
    const file = join(folder, `held-${orientation}.png`);
    await pixels.clone().withMetadata({ orientation }).toFile(file);
    const upright = await sharp(file).autoOrient().png().toBuffer();
    // The part's longer side is 20, below 100, so nothing is scaled and the pixels can be compared
    // exactly.
    const cut = await stills.part(file, part, 100);
    expect(await sharp(cut).raw().toBuffer(), `${orientation}`).toEqual(
      await sharp(upright).extract(area).raw().toBuffer(),
    );
  }
  expect(await sharp(await stills.part(join(folder, 'held-6.png'), part, 10)).metadata()).toMatchObject({
    ...{ width: 10, height: 6 },
  });
  // Held this way, the upright picture is only 40 wide, so a part from 50 on lies outside.
  expect(await stills.part(join(folder, 'held-6.png'), { ...part, x: 50 }, 10)).toBeUndefined();
});

test('what must be read as a whole is read once for all of its parts', async () => {
  const file = join(folder, 'progressive.jpg');
  const create = { width: 4800, height: 4800, channels: 3, background: 'teal' } as const;
  await sharp({ create }).jpeg({ progressive: true, chromaSubsampling: '4:4:4' }).toFile(file);
  const stills = stillStore(join(folder, 'heavy'));
  const cut = await stills.part(file, { x: 4000, y: 4000, w: 800, h: 500 }, 1000);
  // Teal is 0, 128, 128; tenths leave room for rounding in the JPEG.
  expect((await sharp(cut).stats()).channels.map(({ mean }) => Math.round(mean / 10))).toEqual([0, 13, 13]);
  await rm(file);
  // The cut itself is never stored, so the copy is the one file there.
  const copy = join(folder, 'heavy', (await readdir(join(folder, 'heavy')))[0]!);
  expect(await sharp(copy).metadata()).toMatchObject({ width: 4800, isProgressive: false });
});
