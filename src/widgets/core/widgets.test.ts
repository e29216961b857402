/*
 * Drives the widget service through its actions, as a page would, against a fake host and window.
 * Before each test a new service is set up on a temporary profile, and the shared variables are
 * filled again: the actions, the page loader, the window's news and the picture it gives. A test
 * changes what the window shows by assigning a new picture function. Files and image work are
 * real, so the tests check actual JPEGs and what is left on disk.
 */
import { mkdtemp, readdir, readFile, rm, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { beforeEach, expect, test } from 'vitest';
import { asPage } from '../../../tests/as-page.ts';
import type { Host, HostWindow, SchemeRequest, WindowNews } from '../../platform/host.ts';
import { setup } from './widgets.ts';

const code = { version: 1, html: '<p>Hello</p>', css: '', js: '' };
/** A window of 1000 × 800, at twice as many pixels. */
const screen = await sharp({ create: { width: 2000, height: 1600, channels: 3, background: 'red' } })
  .png()
  .toBuffer();
let profile: string;
let ask: ReturnType<typeof asPage>;
let load: (url: string) => Promise<{ status: number; body?: unknown }>;
let tell: (news: WindowNews) => void;
let picture: () => Promise<Uint8Array>;

beforeEach(async () => {
  profile = await mkdtemp(join(tmpdir(), 'widgets-'));
  // Keeps the handler that the service registers, so that a test can load a widget's address
  // without a browser.
  const serve: Host['serve'] = (_, handler) => {
    load = (url) => handler({ method: 'GET', url } satisfies SchemeRequest);
  };
  const widgets = setup({ serve }, profile);
  ask = asPage(widgets.actions);
  const listeners = new Map<WindowNews, () => void>();
  tell = (news) => listeners.get(news)?.();
  picture = async () => screen;
  widgets.attach({
    // Map.set returns the map, which is truthy, so the expression yields the empty function that
    // stands for unsubscribing.
    on: (news, listener) => listeners.set(news, listener) && (() => {}),
    // Answers whatever script is asked with the window's size. Against the 2000 pixels of the
    // screen this gives a scale of 2.
    evaluate: async () => [1000, 800],
    // Called through an arrow so that a picture function assigned later in a test is the one used.
    capture: () => picture(),
  } as Partial<HostWindow> as HostWindow);
  // Vitest runs the returned function after each test.
  return () => rm(profile, { recursive: true });
});

const start = () => ask('start', code) as Promise<{ id: string; url: string }>;
const snap = (previewId: string, x = 0, key = 'item', width = 100, height = 80) =>
  ask('takeSnapshot', { key, previewId, rect: { x, y: 0, width, height } });
const sizeOf = async (dataUrl: unknown) => {
  const { width, height } = await sharp(Buffer.from(String(dataUrl).split(',')[1]!, 'base64')).metadata();
  return [width, height];
};

test('a widget has a page while it runs, and ten may run', async () => {
  const { id, url } = await start();
  expect(await load(url)).toMatchObject({ status: 200, body: expect.stringContaining('<p>Hello</p>') });
  await ask('stop', id);
  expect(await load(url)).toEqual({ status: 404, headers: {}, body: 'Preview stopped' });
  // The first widget has been stopped, so ten fit and the eleventh is refused. The crash then
  // empties the list and makes room again.
  for (let i = 0; i < 10; i++) await start();
  await expect(start()).rejects.toThrow('Stop another widget first (ten previews at a time).');
  tell('crashed');
  await start();
});

test('a picture has nothing of what is around its widget', async () => {
  const { id } = await start();
  const frame = { create: { width: 400, height: 200, channels: 3, background: 'white' } } as const;
  // The white area covers pixel columns 201 to 600 and rows 101 to 300, with red all around.
  const around = sharp(screen).composite([{ input: await sharp(frame).png().toBuffer(), left: 201, top: 101 }]);
  picture = () => around.png().toBuffer();
  // At scale 2 the left edge is 200.6, rounded up to 201, and the right edge 601.2, rounded down
  // to 601, which is exactly the white area. Rounding the other way would take in a red line.
  const rect = { x: 100.3, y: 50.3, width: 200.3, height: 100.3 };
  const taken = await ask('takeSnapshot', { key: 'item', previewId: id, rect });
  const { channels } = await sharp(Buffer.from(String(taken).split(',')[1]!, 'base64')).stats();
  // Red has no green or blue, so a single red pixel would pull those minimums below 255.
  expect(channels.map(({ min }) => min)).toEqual([255, 255, 255]);
});

test('a widget is pictured only while it runs and shows', async () => {
  const { id } = await start();
  // 900 and a width of 100 end exactly at the window's edge of 1000, which is allowed; 901 below
  // is one too far.
  const taken = await snap(id, 900);
  expect([await sizeOf(taken), await ask('readSnapshot', { key: 'item' })]).toEqual([[100, 80], taken]);
  // 960 wide is cut down to the 480 that pictures may have, and the height follows from 480 to
  // 240.
  expect(await sizeOf(await snap(id, 0, 'large', 960, 480))).toEqual([480, 240]);
  await expect(snap(id, 901)).rejects.toThrow('Widget is outside the visible board.');
  await expect(snap(id, 0, '')).rejects.toThrow('Invalid widget thumbnail.');
  // Stops the widget while the window is being captured, so the check before the capture passes
  // and only the one after it can refuse.
  picture = async () => {
    await ask('stop', id);
    return screen;
  };
  await expect(snap(id)).rejects.toThrow('Widget is stopped.');
  await ask('clearSnapshots', { key: 'item' });
  expect(await ask('readSnapshot', { key: 'item' })).toBeNull();
});

test('widgets that ask at the same time share one look at the window', async () => {
  const { id } = await start();
  let looks = 0;
  picture = async () => {
    looks++;
    return screen;
  };
  // The three requests meet in the short wait before the capture and get the same promise.
  await Promise.all(['a', 'b', 'c'].map((key) => snap(id, 0, key)));
  expect(looks).toBe(1);
});

test('the folder of pictures keeps the newest within its limits', async () => {
  const { id } = await start();
  const folder = join(profile, 'widget-snapshots');
  await snap(id);
  // The names look like those of the store, so prune counts them. Their times lie far in the past
  // and rise with i, which makes the five files of 4 MB the oldest.
  for (let i = 0; i < 70; i++) {
    const old = join(folder, `${String(i).padStart(64, '0')}.jpg`);
    await writeFile(old, Buffer.alloc(i < 5 ? 4 * 1024 * 1024 : 1));
    await utimes(old, 1000 + i, 1000 + i);
  }
  // Now there are 72 files: the two real pictures and 62 of the old ones stay, numbers 8 to 69.
  await snap(id, 0, 'new');
  const left = await readdir(folder);
  expect(left).toHaveLength(64);
  expect(left).toContain(`${'69'.padStart(64, '0')}.jpg`);
  // Makes the kept pictures older than the 12 MB file written next. The picture saved after that
  // is the newest, and with the 12 MB the sum passes the limit, so all but that one go.
  for (const name of left) if (name > '0'.repeat(62)) await utimes(join(folder, name), 2, 2);
  await writeFile(join(folder, `${'f'.repeat(64)}.jpg`), Buffer.alloc(12 * 1024 * 1024));
  await snap(id);
  expect(await readdir(folder)).toHaveLength(1);
});

test('the library keeps widgets in the order and groups the user gives them', async () => {
  // Saved at the same time on purpose: without the queue, one write would lose another's widget.
  // The blank name becomes "Widget".
  await Promise.all(['One', ' ', 'Three'].map((name) => ask('saveToLibrary', { name, code })));
  const list = async () => (await ask('library')) as { id: string; name: string; group: string }[];
  const [one, two, three] = await list();
  expect([one!.name, two!.name, three!.name]).toEqual(['One', 'Widget', 'Three']);
  // Names two of the three widgets, so it is refused until the third is deleted. The spaces around
  // the group are trimmed when it is stored.
  const order = [three, one].map((widget) => ({ id: widget!.id, group: ' Charts ' }));
  await expect(ask('organizeLibrary', order)).rejects.toThrow('Library changed.');
  await ask('deleteFromLibrary', two!.id);
  await ask('organizeLibrary', order);
  expect((await list()).map(({ name, group }) => `${name} in ${group}`)).toEqual(['Three in Charts', 'One in Charts']);
  // The ids are still right, so only the length of the group can be the reason for the refusal.
  const long = order.map((place) => ({ ...place, group: 'x'.repeat(81) }));
  await expect(ask('organizeLibrary', long)).rejects.toThrow('Invalid library organization.');
});

test('a library that cannot be read is refused and left as it is', async () => {
  const file = join(profile, 'widget-library.json');
  // Broken JSON must stop a save too. The unchanged file shows that nothing was written over it.
  await writeFile(file, '[{');
  await expect(ask('library')).rejects.toThrow('Widget library could not be read.');
  await expect(ask('saveToLibrary', { code })).rejects.toThrow('Widget library could not be read.');
  expect(await readFile(file, 'utf8')).toBe('[{');
  await writeFile(
    file,
    JSON.stringify(Array.from({ length: 100 }, (_, i) => ({ id: `${i}`, name: 'A', group: '', code }))),
  );
  await expect(ask('saveToLibrary', { code })).rejects.toThrow('Your widget library is full (100 widgets).');
});
