import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import type { Api } from './api.ts';
import { uploadFile } from './upload-file.ts';

const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
const path = join(folder, 'film.mp4');
afterAll(() => rmSync(folder, { recursive: true }));

/** A service with parts of four bytes; its answers fail in the order of `failures`. */
function service(failures: readonly (string | undefined)[] = [], before: () => void = () => {}) {
  const calls: string[] = [];
  const left = [...failures];
  const api: Api = async (route, { method, body } = {}) => {
    const sent = body instanceof Uint8Array ? ` ${Buffer.from(body)}` : '';
    calls.push(`${method} ${route.replace('/api/media-uploads', '')}${sent}`);
    if (method === 'PUT') before();
    const failure = method === 'DELETE' ? undefined : left.shift();
    if (failure) throw Object.assign(new Error(failure), { status: 500 });
    return Response.json(route.endsWith('complete') ? { revision: 7 } : { id: 'u', partSize: 4 });
  };
  return { calls, api };
}
const upload = (api: Api, progress?: (sent: number, size: number) => void) =>
  uploadFile(api, path, { kind: 'canvas', target: 'film' }, progress);

const cases = [
  ['', []],
  ['oaks', ['PUT /u/1 oaks']],
  ['beech', ['PUT /u/1 beec', 'PUT /u/2 h']],
] as const;
for (const [content, parts] of cases)
  test(`a file of ${content.length} bytes goes in ${parts.length} parts`, async () => {
    writeFileSync(path, content);
    const { api, calls } = service();
    const progress: number[] = [];
    expect(await upload(api, (sent) => progress.push(sent))).toEqual({ revision: 7 });
    expect(calls).toEqual(['POST ', ...parts, 'POST /u/complete']);
    expect(progress.at(-1) ?? 0).toBe(content.length);
  });

test('a part may fail twice; what fails for good leaves nothing behind', async () => {
  writeFileSync(path, 'oaks');
  const twice = service([undefined, 'a', 'b']);
  await upload(twice.api);
  expect(twice.calls.filter((call) => call.startsWith('PUT'))).toHaveLength(3);

  const thrice = service([undefined, 'a', 'b', 'c']);
  await expect(upload(thrice.api)).rejects.toThrow('c');
  expect(thrice.calls.at(-1)).toBe('DELETE /u');
});

test('a file that gets shorter meanwhile is not taken for the whole', async () => {
  writeFileSync(path, 'oaks and beeches');
  const { api, calls } = service([], () => truncateSync(path, 4));
  await expect(upload(api)).rejects.toThrow('Media changed while uploading.');
  expect(calls.at(-1)).toBe('DELETE /u');
});

test('a piece that is lost goes again, as a small one: the next line may be slower', async () => {
  writeFileSync(path, Buffer.alloc(300_000));
  const pieces: [from: number, size: number][] = [];
  const api: Api = async (route, { method, body } = {}) => {
    const [, from] = /^\/api\/media-uploads\/u\/1\/(\d+)$/.exec(route) ?? [];
    if (method === 'PUT') pieces.push([Number(from), (body as unknown as Uint8Array).length]);
    if (pieces.length === 4 && method === 'PUT') throw new Error('The line has broken.');
    return Response.json({ id: 'u', partSize: 1e6, inPieces: true });
  };
  await upload(api);
  const [lost, next] = pieces.slice(3);
  expect([lost![1] > 100_000, next]).toEqual([true, [lost![0], 16 * 1024]]);
  expect(pieces.at(-1)![0] + pieces.at(-1)![1]).toBe(300_000);
});
