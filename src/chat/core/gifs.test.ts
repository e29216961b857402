/*
 * Checks the search for GIFs and the fetching of single pictures against a replaced `fetch`, so
 * nothing goes over the network. Each call gets its client as the last argument, and the tests
 * look at the address that client was given and at what becomes of its answer or failure.
 */
import { expect, test, vi } from 'vitest';
import { findGifs, gifPicture } from './gifs.ts';

/**
 * Builds a new `Response` for each call, since the body of one can be read only once.
 */
const answering = (body: BodyInit | null, init?: ResponseInit) =>
  vi.fn<typeof fetch>(async () => new Response(body, init));

test('a search goes to GIPHY with the key, and without a query asks for what is popular', async () => {
  const client = answering('{"data":[]}');
  await findGifs({ key: 'k', query: 'two cats', offset: 12 }, client);
  await findGifs({ key: 'k', query: '', offset: 0 }, client);
  const [search, trending] = client.mock.calls.map(([address]) => String(address));
  expect(search).toBe('https://api.giphy.com/v1/gifs/search?api_key=k&limit=12&offset=12&rating=pg&q=two+cats&lang=en');
  expect(trending).toBe('https://api.giphy.com/v1/gifs/trending?api_key=k&limit=12&offset=0&rating=pg');
});

test('the user learns why nothing was found', async () => {
  const search = { key: 'k', query: '', offset: 0 };
  await expect(findGifs(search, answering('', { status: 429 }))).rejects.toThrow('allowance is used up');
  await expect(findGifs(search, answering('', { status: 401 }))).rejects.toThrow('Check the integration key');
  await expect(findGifs(search, vi.fn().mockRejectedValue(new Error('fetch failed')))).rejects.toThrow('connection');
});

test('only pictures of GIPHY’s own hosts are fetched, and only pictures are answered', async () => {
  const ask = (address: string, client: typeof fetch) =>
    gifPicture({ method: 'GET', url: `vqchat://gif/${encodeURIComponent(address)}` }, client);
  const picture = answering('GIF89a', { headers: { 'content-type': 'image/gif' } });
  const page = answering('<html>', { headers: { 'content-type': 'text/html' } });
  // The address has a query of its own. It must come out of the encoded path whole, with `&b=2`
  // still part of it.
  const address = 'https://media1.giphy.com/a.gif?cid=1&b=2';
  expect(await ask(address, picture)).toMatchObject({ status: 200, headers: { 'Content-Type': 'image/gif' } });
  expect(picture.mock.calls[0]![0]).toBe(address);
  expect(await ask(address, page)).toMatchObject({ status: 502 });
  expect(await ask('https://example.com/a.gif', picture)).toMatchObject({ status: 403 });
  // Still the one call from the first request: the foreign host was refused before anything was
  // fetched.
  expect(picture).toHaveBeenCalledTimes(1);
});
