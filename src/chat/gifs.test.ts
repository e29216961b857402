/*
 * Checks which addresses count as pictures at GIPHY and what of a search answer survives as a GIF.
 * The table runs giphyMedia over single addresses. The second test gives readGifs an answer of
 * mixed quality, then passes the result through validGif.
 */
import { expect, test } from 'vitest';
import { giphyMedia, readGifs, validGif } from './gifs.ts';

test.each([
  ['https://media.giphy.com/a.gif', true],
  ['https://media4.giphy.com/a.gif?cid=1', true],
  ['https://i.giphy.com/a.gif', true],
  ['http://media.giphy.com/a.gif', false],
  ['https://media.giphy.com.evil.example/a.gif', false],
  ['https://evil.example/media.giphy.com', false],
  ['https://me@media.giphy.com/a.gif', false],
  ['https://media.giphy.com:8443/a.gif', false],
  ['https://mediax.giphy.com/a.gif', false],
  [`https://media.giphy.com/${'a'.repeat(2500)}`, false],
])('%s is at GIPHY: %s', (address, is) => {
  expect(giphyMedia(address)).toBe(is);
});

/**
 * The sides are text, which readGifs turns into numbers before they are checked.
 */
const image = (name: string, width: unknown = '200') => ({
  url: `https://media.giphy.com/${name}.gif`,
  width,
  height: '150',
});

test('a search keeps what is sound, each with its best picture for a message and for the picker', () => {
  // Two entries are sound. The others each break one rule: a dash in the id, a width of 0, a width
  // one above 4096, another host, no object at all.
  const data = [
    {
      id: 'abc1',
      title: '',
      images: { fixed_width: image('wide'), fixed_width_small: image('small'), original: image('o') },
    },
    { id: 'abc2', title: 'x'.repeat(300), images: { downsized: image('down') } },
    { id: 'a-b', title: 'dash', images: { original: image('o') } },
    { id: 'abc3', images: { original: image('o', '0') } },
    { id: 'abc4', images: { original: image('o', '4097') } },
    { id: 'abc5', images: { original: { ...image('o'), url: 'https://elsewhere.example/o.gif' } } },
    null,
  ];
  const gifs = readGifs({ data });
  // An empty title becomes "GIF", hence 3, and 300 signs are cut to 200. The second entry has no
  // small picture, so its preview falls back to the one shown.
  expect(gifs.map(({ id, title, url, preview }) => [id, title.length, url, preview])).toEqual([
    ['abc1', 3, 'https://media.giphy.com/wide.gif', 'https://media.giphy.com/small.gif'],
    ['abc2', 200, 'https://media.giphy.com/down.gif', 'https://media.giphy.com/down.gif'],
  ]);
  expect(gifs.every(validGif)).toBe(true);
  expect(readGifs('<html>')).toEqual([]);
});
