/*
 * Holds the reader of pages to a time that doesn't explode on broken tags, and to its choice among
 * names.
 */
import { expect, test } from 'vitest';
import { metadata } from './link-metadata.ts';

test('reads a page in a moment, however it was made', () => {
  const traps = ['<meta ', '<meta x', '<meta a=', `<meta ${'a '.repeat(4000)}>`, '<title', '<meta name=a content="'];
  for (const trap of traps) {
    // A reader that looks twice takes minutes for these, and longer than a test may.
    expect(metadata(trap.repeat((512 * 1024) / trap.length)).title).toBe('');
  }
});

test('takes the first name that says something', () => {
  const page = `<TITLE lang="en">Chairs &#x26; &#116;ables&nbsp;</TITLE>
    <meta content='' property='og:title'><meta name="Description" content="a > b"><meta property=og:description content=''>`;
  // Empty values are passed over, so the title element and the plain description win. "&nbsp;"
  // stays, as it isn't among the named signs that are decoded.
  expect(metadata(page)).toEqual({ title: 'Chairs & tables&nbsp;', description: 'a > b', image: '', site: '' });
});
