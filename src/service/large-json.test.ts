import { PassThrough } from 'node:stream';
import { gunzipSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { largeJson } from './large-json.ts';
import type { Reply } from './reply.ts';

async function sent({ write }: Reply): Promise<Buffer> {
  const parts: Buffer[] = [];
  const response = new PassThrough();
  response.on('data', (part: Buffer) => parts.push(part));
  const ended = new Promise((resolve) => response.once('end', resolve));
  await write(response as never);
  await ended;
  return Buffer.concat(parts);
}

const record = (at: number) => ({ id: `r${at}`, text: 'Ü, wie “grün”? '.repeat(5), at });

test('a large answer is the same JSON, compressed or not, also after records have changed, come and gone', async () => {
  let list = Array.from({ length: 5000 }, (_, at) => record(at));
  for (const change of [
    () => list,
    () => list.with(2500, record(-1)),
    () => list.toSpliced(0, 1),
    () => list.toSpliced(1000, 3, record(-2)),
    () => [],
  ]) {
    list = change();
    const value = { before: [1, undefined], list: Object.freeze(list), none: undefined, after: record(7) };
    const packed = await largeJson(value, { headers: { 'accept-encoding': 'gzip, deflate' } });
    const bytes = await sent(packed);
    expect((packed.headers['Content-Encoding'] ? gunzipSync(bytes) : bytes).toString()).toBe(JSON.stringify(value));
    expect(packed.headers['Content-Length']).toBe(bytes.length);
    expect((await sent(await largeJson(value, { headers: {} }))).toString()).toBe(JSON.stringify(value));
  }
});
