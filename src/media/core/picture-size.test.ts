import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { pictureSize } from './picture-size.ts';

test('a picture is as large as it shows, and what only a browser can tell has no size', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'quillfen-'));
  const picture = sharp({ create: { width: 300, height: 200, channels: 3, background: 'teal' } });
  const files: [name: string, write: (file: string) => Promise<unknown>, size: unknown][] = [
    ['flat.png', (file) => picture.toFile(file), { w: 300, h: 200 }],
    ['turned.jpg', (file) => picture.withMetadata({ orientation: 6 }).toFile(file), { w: 200, h: 300 }],
    [
      'drawing.svg',
      (file) => writeFile(file, '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>'),
      undefined,
    ],
    ['scan.jpg', (file) => picture.tiff().toFile(file), undefined],
    ['damaged.png', (file) => writeFile(file, 'not a picture'), undefined],
  ];
  for (const [name, write, size] of files) {
    await write(join(folder, name));
    expect(await pictureSize(join(folder, name)), name).toEqual(size);
  }
  await rm(folder, { recursive: true });
});
