/*
 * Plays two files from a server that answers with the whole file whatever range is asked for, once
 * with its length told and once without. The server sends the first half and holds the response
 * open until the test ends it, which shows which reads can be answered early.
 */
import type { ServerResponse } from 'node:http';
import { expect, onTestFinished, test } from 'vitest';
import { startSharedSites } from '../../../tests/shared-sites.ts';
import { sharedFile } from './shared-file.ts';

test('a server that knows no parts is asked once, and each part is there as soon as it has come', async () => {
  const sites = await startSharedSites();
  onTestFinished(() => sites.stop());
  // The pattern repeats every 251 bytes, so a part cut at a wrong round offset doesn't match by
  // chance.
  const bytes = Buffer.from(Array.from({ length: 200_000 }, (_, at) => at % 251));
  const waiting: ServerResponse[] = [];
  const parts = { start: bytes.subarray(0, 100_000), end: bytes.subarray(100_000) };
  for (const [path, length] of Object.entries({ told: { 'Content-Length': bytes.length }, untold: {} }))
    sites.answer(`films.example/${path}`, (_, response) => {
      response.writeHead(200, { 'Content-Type': 'video/mp4', ...length }).write(parts.start);
      waiting.push(response);
    });

  const told = sharedFile('https://films.example/told', sites.network);
  // Bytes 500 to 999 lie in the first half and come while the response is still open.
  const found = await told(500, 999);
  expect(found).toMatchObject({ type: 'video/mp4', size: bytes.length });
  expect(Buffer.from(found.bytes).equals(bytes.subarray(500, 1000))).toBe(true);
  // The end lies beyond the file, so this waits for its last byte, 199,999, and gets ten bytes.
  const last = told(199_990, 300_000);
  waiting[0]!.end(parts.end);
  expect([...(await last).bytes]).toEqual([...bytes.subarray(199_990)]);

  // Where it isn't known how much there is, that has to be waited for.
  const untold = sharedFile('https://films.example/untold', sites.network)(0, 9);
  await expect.poll(() => waiting.length).toBe(2);
  waiting[1]!.end(parts.end);
  expect(await untold).toMatchObject({ size: bytes.length });
  // Two reads of the first file made one request.
  expect(sites.requests).toEqual(['films.example/told', 'films.example/untold']);
});
