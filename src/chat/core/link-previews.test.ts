/*
 * Tries the cards of links without a network. The first test runs the preview on a small table of
 * pages, where an address that isn't listed fails like a page that can't be had, and compares the
 * records. The second gives the queue a load whose promises the test ends by hand, so it can count
 * how many run at once and what is remembered after a cancel. Its steps build on each other: the
 * count of loads carries on from one to the next.
 */
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import { soon } from '../../../tests/soon.ts';
import { publicURL } from '../../core/public-fetch.ts';
import { classify } from '../link-kinds.ts';
import type { LinkPreview } from '../link-preview.ts';
import { linkPreviews, preview, type Read } from './link-previews.ts';

/**
 * A real picture, as its bytes go through the same check and conversion as any thumbnail. The
 * first test expects them back unchanged in a data address.
 */
const chair = await sharp({ create: { width: 8, height: 6, channels: 3, background: '#8a5a2b' } })
  .png()
  .toBuffer();
/**
 * The keys are whole addresses and have to match to the letter, the query of the oEmbed one
 * included. Both YouTube links in the test lead to that one entry.
 */
const pages: Record<string, [type: string, content: string | Buffer]> = {
  'https://site.example/chairs': [
    'text/html',
    `<title>x</title><meta property=og:title content="Chairs &amp; more"><meta name='description' content='All of them.'>
     <meta property="og:image" content="/chair.png"><meta property="og:site_name" content="Northlight">`,
  ],
  'https://site.example/chair.png': ['image/png', chair],
  'https://site.example/list.pdf': ['application/pdf', '…'],
  'https://www.youtube.com/oembed?format=json&url=https%3A%2F%2Fwww.youtube.com%2Fwatch%3Fv%3Dabcdefghijk': [
    'application/json',
    '{"title":"A film","author_name":"Mara","thumbnail_url":"https://10.0.0.1/x.png"}',
  ],
};
const read: Read = async (url) => {
  const [type, content = ''] = pages[publicURL(url).href] ?? [];
  if (!type) throw new Error('Preview unavailable.');
  return { url: new URL(url), type, charset: '', bytes: Buffer.from(content as string) };
};
const record = (url: string) =>
  preview(
    url,
    new AbortController().signal,
    { video: { remote: () => 'vqchat://token/video' }, site: 'https://boards.example' },
    read,
  );

test('fills a card with what there is', async () => {
  // The og:title wins over the title "x", and "/chair.png" is found relative to the page.
  expect(await record('https://site.example/chairs')).toEqual({
    ...{ url: 'https://site.example/chairs', kind: 'link', provider: 'Northlight', title: 'Chairs & more' },
    ...{ description: 'All of them.', thumbnail: `data:image/png;base64,${chair.toString('base64')}`, available: true },
  });
  // Neither a PDF nor a missing page has a title to give, so the last part of the path stays.
  expect(await record('https://site.example/list.pdf')).toMatchObject({ title: 'list.pdf', available: false });
  expect(await record('https://site.example/gone')).toMatchObject({ title: 'gone', available: false });
  // This film isn't in the table: its card is filled without reading the link.
  expect(await record('https://site.example/take.mp4')).toMatchObject({ kind: 'video', media: 'vqchat://token/video' });
  for (const link of ['https://youtu.be/abcdefghijk', 'https://www.youtube.com/watch?v=abcdefghijk'])
    expect(await record(link)).toMatchObject({
      ...{ title: 'A film', author: 'Mara', available: true },
      embed: 'https://www.youtube-nocookie.com/embed/abcdefghijk?autoplay=0&origin=https%3A%2F%2Fboards.example',
    });
  // All five paths lead to film 76979871. The last two also carry a hash, from the path or from
  // "h", and "%26" has to stay escaped or it would begin another parameter.
  const film = 'https://player.vimeo.com/video/76979871?autoplay=0&dnt=1';
  const links = [
    '76979871',
    'video/76979871/',
    'channels/staffpicks/76979871',
    '76979871/8272103f6e',
    '76979871?h=a%26b',
  ];
  expect(links.map((path) => classify(new URL(`https://vimeo.com/${path}`), '').embed)).toEqual([
    ...[film, film, film, `${film}&h=8272103f6e`, `${film}&h=a%26b`],
  ]);
});

test('looks at three pages at a time, and forgets those whose cards have gone', async () => {
  const open: ((found: LinkPreview) => void)[] = [];
  const load = vi.fn(() => new Promise<LinkPreview>((resolve) => open.push(resolve)));
  const previews = linkPreviews(load);
  // Each call is entered as pending before the next one starts, so 64 fill the list and the last,
  // at index 64, gets nothing at once.
  const asked = Array.from({ length: 65 }, (_, at) => previews.get('window', String(at), `https://site.example/${at}`));
  expect(await asked[64]).toBeUndefined();
  expect(load).toHaveBeenCalledTimes(3);
  previews.cancel('window');
  expect(await Promise.all(asked)).toEqual(asked.map(() => undefined));
  // These three loads pay no heed to the cancel and hold their places until they end here. The 61
  // behind them then return without loading, so the next load is the fourth.
  for (const end of open) end({ available: true } as LinkPreview);
  // Those that were cancelled are not looked at any more, nor remembered.
  const again = previews.get('window', 'again', 'https://site.example/0');
  await soon(() => expect(load).toHaveBeenCalledTimes(4));
  const found = { available: true, title: 'Here' } as LinkPreview;
  open.at(-1)!(found);
  expect(await again).toBe(found);
  // Another window and another card get the very same record, as it is kept by link.
  expect(await previews.get('other', 'card', 'https://site.example/0')).toBe(found);
  expect(load).toHaveBeenCalledTimes(4);
});
