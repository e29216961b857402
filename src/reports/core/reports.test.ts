/*
 * Runs the report actions against a test service, as the member Mara, to check both halves of a
 * report. The first test holds the picture step to its bounds on sides and file size. The second
 * sends reports through the core and reads back the files the service kept, so it covers the
 * refusals of both sides.
 */
import { readFile } from 'node:fs/promises';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { asPage } from '../../../tests/as-page.ts';
import { startTestService } from '../../../tests/service.ts';
import type { HostWindow } from '../../platform/host.ts';
import { reportActions } from './reports.ts';

const service = await startTestService();
const api = service.member('Mara');
const ask = asPage(
  reportActions({
    api,
    dialogs: { open: async () => null, save: async () => null },
    // An empty object will do, because no action asked for here captures the window or opens a
    // file dialog.
    canvas: () => ({}) as HostWindow,
  }),
);

const png = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: '#456' } })
    .png()
    .toBuffer();
const base64 = (bytes: Buffer) => bytes.toString('base64');

test('pictures become PNGs of bounded size; what is none is refused', async () => {
  const sizeOf = async (width: number, height: number) => {
    const address = String(await ask('image', { bytes: base64(await png(width, height)) }));
    const made = await sharp(Buffer.from(address.slice('data:image/png;base64,'.length), 'base64')).metadata();
    return [made.format, made.width, made.height];
  };
  // 4000 × 1000 shrinks by 1600/4000 to 1600 × 400, while 1000 × 800 already fits and isn't
  // enlarged.
  expect([await sizeOf(4000, 1000), await sizeOf(1000, 800)]).toEqual([
    ['png', 1600, 400],
    ['png', 1000, 800],
  ]);
  // The text is valid base64, so it passes the first check and fails only in decoding.
  await expect(ask('image', { bytes: base64(Buffer.from('no picture')) })).rejects.toThrow('Choose an image for');
  // Noise hardly compresses, so this picture exceeds 2 MiB as a PNG although its sides are within
  // bounds.
  const noise = { type: 'gaussian', mean: 128, sigma: 90 } as const;
  const loud = await sharp({ create: { width: 1600, height: 1200, channels: 3, background: '#000', noise } })
    .png()
    .toBuffer();
  await expect(ask('image', { bytes: base64(loud) })).rejects.toThrow('Screenshot is too large.');
});

test('a report is kept once, however often it is sent; the service takes nothing else', async () => {
  const id = crypto.randomUUID();
  const screenshot = `data:image/png;base64,${base64(await png(20, 10))}`;
  // The second round has the same id and other words; the first words must survive it.
  for (const description of ['  [Bug] It blinks. ', 'Sent again']) await ask('submit', { id, description, screenshot });
  const kept = (ending: string) => readFile(service.service.files.path('reports', `${id}${ending}`));
  expect(JSON.parse(String(await kept('.json')))).toMatchObject({
    description: '[Bug] It blinks.',
    from: { name: 'Mara' },
  });
  expect((await sharp(await kept('.png')).metadata()).width).toBe(20);

  await expect(ask('submit', { id, description: ' ', screenshot })).rejects.toThrow('Describe what happened');
  await expect(ask('submit', { id, description: 'x', screenshot: 'data:text/html,x' })).rejects.toThrow(
    'Screenshot is',
  );
  // The core doesn't check ids, so this refusal comes from the service.
  await expect(ask('submit', { id: '../../etc', description: 'x' })).rejects.toThrow('no valid id');
});
