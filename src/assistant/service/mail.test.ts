/*
 * Checks that `mailFrom` cuts text and links off at their limits, and that a short mail of plain
 * and HTML parts comes through whole.
 */
import { expect, test } from 'vitest';
import { mailFrom, readPart } from './mail.ts';

const part = (mimeType: string, text: string) => ({
  mimeType,
  body: { data: Buffer.from(text).toString('base64url') },
});

test('of a mail that somebody made to be endless the beginning is read, and what is short whole', () => {
  // About 1.19 million characters, so the first part alone uses up the limit and the other four
  // add nothing.
  const links = Array.from({ length: 50_000 }, (_, at) => `https://a.example/${at} `).join('');
  const read = (parts: object[]) => {
    const payload = { mimeType: 'multipart/mixed', parts };
    const { text, links } = mailFrom({ id: 'a', payload }, readPart(payload), 'mara@example.com');
    return [text.length, links.length];
  };
  expect(read(Array(5).fill(part('text/plain', links)))).toEqual([1_000_000, 100]);
  expect(read([part('text/plain', 'Oak?'), part('text/html', '<p>See <a href="https://a.example">this</a>')])).toEqual([
    'Oak?\n\nSee this'.length,
    1,
  ]);
});
