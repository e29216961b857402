import { expect, test } from 'vitest';
import { metadata } from './link-metadata.ts';

test('reads a page in a moment, however it was made', () => {
  const traps = ['<meta ', '<meta x', '<meta a=', `<meta ${'a '.repeat(4000)}>`, '<title', '<meta name=a content="'];
  for (const trap of traps) {
    const page = trap.repeat((512 * 1024) / trap.length);
    const start = performance.now();
    metadata(page);
    // A slow reader takes minutes for these.
    expect(performance.now() - start).toBeLessThan(3000);
  }
});

test('takes the first name that says something', () => {
  const page = `<TITLE lang="en">Chairs &#x26; &#116;ables&nbsp;</TITLE>
    <meta content='' property='og:title'><meta name="Description" content="a > b"><meta property=og:description content=''>`;
  expect(metadata(page)).toEqual({ title: 'Chairs & tables&nbsp;', description: 'a > b', image: '', site: '' });
});
