/*
 * Runs the registry, the PNG transparency check and the `pelmedia` answerer against real files in
 * a temporary folder. The first test registers media, asks for them by URL and compares status,
 * headers and streamed bytes with a table. The others look at what registering reveals to pages
 * and at hand-built PNG chunks. The registry lives in its module and isn't emptied between tests,
 * so ids and file names have to stay distinct.
 */
import assert from 'node:assert/strict';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import { publicAssets, registerAsset } from './assets.ts';
import { pngHasAlpha } from './assets-alpha.ts';
import { pelmedia } from './media.ts';

let folder = '';
beforeAll(async () => void (folder = await mkdtemp(join(tmpdir(), 'quillfen-'))));
afterAll(() => rm(folder, { recursive: true }));

/**
 * Writing a name a second time replaces the earlier file, and records that point to its path then
 * have an outdated version.
 */
async function file(name: string, content: string | Buffer): Promise<string> {
  await writeFile(join(folder, name), content);
  return join(folder, name);
}

async function made(name: string): Promise<string> {
  await mkdir(join(folder, name));
  return join(folder, name);
}

test('a page reads registered files in ranges and never more than it may', async () => {
  // Makes just the first 24 bytes of a PNG: 8 of signature, 4 of chunk length, 4 of `IHDR`, then
  // width at offset 16 and height at 20. The file can claim a vast picture while it holds no
  // pixels.
  const sized = (side: number): Buffer => {
    const head = Buffer.from('\x89PNG\r\n\x1a\n\0\0\0\x0dIHDR\0\0\0\0\0\0\0\0', 'latin1');
    head.writeUInt32BE(side, 16);
    head.writeUInt32BE(side, 20);
    return head;
  };
  // Registering goes by the ending, so a missing `c.png` and a folder named `d.png` both get a URL
  // and fail only when they are asked for. For the sized files the claimed pixels count: with
  // `fit=2560` the bound is 2560² = 6,553,600, which 2000² = 4,000,000 stays under and 8000² =
  // 64,000,000 exceeds.
  const media: Record<string, string> = {
    text: (await registerAsset(await file('a.MP4', '0123456789'))).url,
    empty: (await registerAsset(await file('b.png', ''))).url,
    gone: (await registerAsset(join(folder, 'c.png'))).url,
    folder: (await registerAsset(await made('d.png'))).url,
    elsewhere: 'pelmedia://files/etc/passwd',
    stillOfSmall: `${(await registerAsset(await file('e.png', '0123456789'))).url}?fit=512`,
    // It needs none.
    stillOfPlain: `${(await registerAsset(await file('g.png', sized(2000)))).url}?fit=2560`,
    stillOfEmpty: `${(await registerAsset(await file('h.png', sized(8000)))).url}?fit=2560`,
    stillOfVast: `${(await registerAsset(await file('f.png', sized(65_280)))).url}?fit=512`,
  };
  // An empty range means that no range is sent. A suffix counts from the end: `-3` of ten bytes is
  // 7 to 9, and `-50` is cut to the whole file. `gone` is asked for with POST because the file is
  // looked up before the method is judged, so 404 wins over 405.
  const cases: [medium: string, range: string, status: number, range: string, body: string, method?: string][] = [
    ['text', '', 200, '', '0123456789'],
    ['text', 'bytes=0-', 206, 'bytes 0-9/10', '0123456789'],
    ['text', 'bytes=5-100', 206, 'bytes 5-9/10', '56789'],
    ['text', 'bytes=2-3', 206, 'bytes 2-3/10', '23'],
    ['text', 'bytes=-3', 206, 'bytes 7-9/10', '789'],
    ['text', 'bytes=-50', 206, 'bytes 0-9/10', '0123456789'],
    ...['-0', '-', '10-', '3-2', '0-1,3-4', ' 1-2', 'x'].map((range): [string, string, number, string, string] => [
      'text',
      `bytes=${range}`,
      416,
      'bytes */10',
      '',
    ]),
    ['text', 'bytes=1-2', 206, 'bytes 1-2/10', '', 'HEAD'],
    ['text', '', 405, '', '', 'POST'],
    ['empty', '', 200, '', ''],
    ['empty', 'bytes=0-', 416, 'bytes */0', ''],
    ['gone', '', 404, '', 'Media not found', 'POST'],
    ['folder', '', 404, '', 'Media not found'],
    ['elsewhere', '', 404, '', 'Missing media'],
    ['stillOfSmall', '', 200, '', '0123456789'],
    ['stillOfPlain', '', 200, '', String(sized(2000))],
    ['stillOfEmpty', '', 404, '', 'No still'],
    ['stillOfVast', '', 404, '', 'No still'],
  ];
  for (const [medium, range, status, answered, body, method = 'GET'] of cases) {
    // Neither function has a still to give, so requests with `fit` reach the check that decides
    // between the original file and "No still".
    const answer = await pelmedia(
      { of: async () => undefined, part: async () => undefined },
      async () => 'whole',
    )({
      method,
      url: media[medium]!,
      ...(range && { range }),
    });
    // Refusals carry their body as a string, files as a stream of parts, and a HEAD or an empty
    // file has none.
    let text = typeof answer.body === 'string' ? answer.body : '';
    if (answer.body && typeof answer.body !== 'string')
      for await (const part of answer.body as AsyncIterable<Uint8Array>) text += Buffer.from(part);
    const got = [medium, range, answer.status, answer.headers['Content-Range'] ?? '', text];
    assert.deepEqual(got, [medium, range, status, answered, body]);
    // The one HEAD case asks for bytes 1 to 2, hence the 2. Elsewhere characters can stand for
    // bytes: in the 24-byte PNG each undecodable byte becomes one replacement character.
    if (status < 300) assert.equal(answer.headers['Content-Length'], String(method === 'HEAD' ? 2 : text.length));
  }
});

test('registering answers what pages may know, and only for files that a board can show', async () => {
  const asset = await registerAsset(await file('Photo.JPG', ''), undefined, 'mine');
  assert.deepEqual(asset, { id: 'mine', name: 'Photo.JPG', type: 'image', url: 'pelmedia://asset/mine' });
  // The same id again replaces the record instead of adding one, so the list below holds a single
  // entry with the new name.
  await registerAsset(join(folder, 'Photo.JPG'), 'Coast', 'mine');
  assert.deepEqual(
    publicAssets().filter(({ id }) => id === 'mine'),
    [{ ...asset, name: 'Coast' }],
  );
  // The ending is judged before the disk is touched, so the path needn't exist.
  await assert.rejects(registerAsset('/x/notes.txt'), { message: 'Unsupported file: notes.txt' });
});

test('a PNG file tells by its header and chunks whether it can be transparent', async () => {
  // A chunk is 4 bytes of length, 4 of type, the data and 4 of checksum, hence 12 more than its
  // data. The checksum stays zero, so the check has to work without it.
  const chunk = (type: string, length: number) => {
    const bytes = Buffer.alloc(12 + length);
    bytes.writeUInt32BE(length);
    bytes.write(type, 4);
    return bytes;
  };
  const png = (colour: number, ...chunks: Buffer[]) => {
    const header = chunk('IHDR', 13);
    // The colour type is the tenth byte of the header's data: 8 bytes of length and type, then 9
    // of width, height and bit depth.
    header[17] = colour;
    return Buffer.concat([Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'), header, ...chunks]);
  };
  const [pixels, clear] = [chunk('IDAT', 9), chunk('tRNS', 2)];
  // Types 6 and 4 have an alpha channel; others need a filled `tRNS` before the pixels. After
  // `IDAT`, or behind 256 other chunks, it no longer counts. Signature and header take 8 + 25 = 33
  // bytes, so the cut to 32 leaves the header incomplete.
  const cases: [Buffer, boolean][] = [
    [png(6), true],
    [png(4), true],
    [png(5), false],
    [png(3, chunk('PLTE', 6), clear, pixels), true],
    [png(3, pixels, clear), false],
    [png(2, chunk('tRNS', 0), clear), false],
    [png(2, chunk('tEXt', 0x80).subarray(0, 40)), false],
    [png(2, ...Array(256).fill(chunk('tEXt', 0)), clear), false],
    [png(6).subarray(0, 32), false],
    [Buffer.from('GIF89a'.repeat(9)), false],
  ];
  for (const [i, [bytes, expected]] of cases.entries())
    assert.equal(await pngHasAlpha(await file(`${i}.png`, bytes)), expected, `case ${i}`);
  // A missing file answers false instead of throwing, which lets `registerAsset` take a PNG that
  // has gone.
  assert.equal(await pngHasAlpha(join(folder, 'none.png')), false);
});
