/*
 * Checks which links linkToOpen passes on, in which form, and with which error it refuses the
 * rest.
 */
import { expect, test } from 'vitest';
import { linkToOpen } from './links.ts';

test('only web and email links are handed to the system', () => {
  expect(linkToOpen('https://example.com/a b')).toBe('https://example.com/a%20b');
  expect(linkToOpen('mailto:ilse@example.com')).toBe('mailto:ilse@example.com');
  // The last link has an allowed scheme: the URL parser would drop its line break, so only the
  // check of the raw text refuses it.
  for (const link of ['file:///etc/passwd', 'javascript:alert(1)', 'quillfen://board', 'https://example.com/\r\n-x'])
    expect(() => linkToOpen(link), link).toThrow('Use a web or email link.');
  expect(() => linkToOpen('example')).toThrow('Invalid URL');
});
