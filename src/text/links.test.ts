/*
 * Checks how addresses are found in texts, bare or as Markdown, and how normalizeLinks turns
 * Markdown links into labels with href runs. Fixed cases cover safeLink and linkParts, a timed one
 * the cost of long rows of brackets, and a random one that a second conversion changes nothing.
 * normalizeLinks writes into the record it is given, so the tests look at the record afterwards.
 */
import fc from 'fast-check';
import { describe, expect, test } from 'vitest';
import { findLinks, linkParts, normalizeLinks, safeLink } from './links.ts';
import type { StyledText } from './runs.ts';

test('only absolute http and https addresses are links', () => {
  const cases: [unknown, string | null][] = [
    ['HTTP://Example.com', 'http://example.com/'],
    ['https://example.com/a b', 'https://example.com/a%20b'],
    ['javascript:alert(1)', null],
    ['file:///etc/passwd', null],
    ['example.com', null],
    ['', null],
    [undefined, null],
  ];
  // The second argument of expect names the value when a case fails.
  for (const [value, link] of cases) expect(safeLink(value), String(value)).toBe(link);
});

describe('the parts of a text', () => {
  const a = 'https://a.b/';
  // A url of null marks a link whose address can't be used; plain parts have no url at all. A line
  // break in a label rules out the Markdown form, so the address is found as a bare one, and that
  // takes the closing bracket along.
  const cases: [string, { text: string; url?: string | null }[]][] = [
    ['', [{ text: '' }]],
    [`see [it](${a}).`, [{ text: 'see ' }, { text: 'it', url: a }, { text: '.' }]],
    [`<${a}>`, [{ text: '<' }, { text: a, url: a }, { text: '>' }]],
    [`[a\nb](${a})`, [{ text: '[a\nb](' }, { text: `${a})`, url: `${a})` }, { text: '' }]],
    [`[x [y](${a})`, [{ text: 'x [y', url: a }, { text: '' }]],
    ['[x](http://%)', [{ text: 'x', url: null }, { text: '' }]],
  ];
  for (const [text, parts] of cases) test(JSON.stringify(text), () => expect(linkParts(text)).toEqual(parts));

  test('a hundred thousand brackets are read in a moment', () => {
    const start = performance.now();
    // Labels that never close, addresses that never end, and labels without an address: findLinks
    // would be slow here if it searched the rest of the text again for each bracket.
    for (const text of ['['.repeat(100_000), '[a](http://x'.repeat(100_000), '[a]('.repeat(30_000)]) linkParts(text);
    expect(performance.now() - start).toBeLessThan(1000);
  });
});

describe('Markdown links', () => {
  const changed = (record: StyledText): StyledText => {
    normalizeLinks(record);
    return record;
  };

  test('become their labels, with the address as a run, and other styles follow', () => {
    const text = 'a [one](https://a.b/) bold [two](https://c.d/)';
    // The first link shrinks from 19 characters to 3, so the bold run moves from 22 to 6. Runs
    // that were there come first, then those of the links.
    expect(changed({ text, textRuns: [{ start: 22, end: 26, key: 'bold', value: true }] })).toEqual({
      text: 'a one bold two',
      textRuns: [
        { start: 6, end: 10, key: 'bold', value: true },
        { start: 2, end: 5, key: 'href', value: 'https://a.b/' },
        { start: 11, end: 14, key: 'href', value: 'https://c.d/' },
      ],
    });
  });

  test('stay as they were written when no run can hold their address', () => {
    // In turn: an address too long for a run, a label that would end beyond the last offset a run
    // may have, and an address that doesn't parse.
    for (const text of [
      `[far](https://a.b/${'c'.repeat(4000)})`,
      `${' '.repeat(100_000)}[far](https://a.b/)`,
      '[x](http://%)',
    ])
      expect(changed({ text })).toEqual({ text });
  });

  test('two thousand and more leave a valid list of runs', () => {
    const record = changed({ text: '[a](https://b.c/) '.repeat(2500) });
    // When the list of runs is full, the remaining links keep their Markdown: 2500 links give 2000
    // runs and 500 links still written out.
    expect(record.textRuns).toHaveLength(2000);
    expect([...findLinks(record.text!)]).toHaveLength(500);
  });

  test('a text without them is left alone, bare addresses included', () => {
    const record = { text: 'see https://a.b/' };
    // Without any Markdown link normalizeLinks returns before it writes, so the bare address gets
    // no run either.
    expect(changed(record)).toEqual({ text: 'see https://a.b/' });
  });

  test('converting twice is converting once, and every offset finds its letter again', () => {
    const piece = fc.constantFrom('[a](https://b.c/)', 'https://d.e/ ', 'f', ' ', '[', ']', '(', '\n', '[g](http://%)');
    fc.assert(
      fc.property(fc.array(piece, { maxLength: 12 }), (pieces) => {
        const text = pieces.join('');
        const record: StyledText = { text };
        const moved = normalizeLinks(record);
        const once = structuredClone(record);
        normalizeLinks(record);
        expect(record).toEqual(once);
        // The letters a, f and g stand only in labels and plain text, never in an address, so they
        // survive whether or not a link is converted.
        for (const [i, letter] of [...text].entries())
          if (/[afg]/.test(letter)) expect(record.text![moved(i)]).toBe(letter);
      }),
    );
  });
});
