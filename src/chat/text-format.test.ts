import { expect, test } from 'vitest';
import { sharedLinks } from './shared-links.ts';
import { formatted, type Piece } from './text-format.ts';

/** Reads like a page: [bold …], [link …], and "/" for a new line. */
const shown = (pieces: Piece[]): string =>
  pieces
    .map((piece) => {
      if (piece.type === 'text') return piece.text;
      if (piece.type === 'break') return '/';
      if (piece.type === 'link') return `[link ${piece.address}]`;
      return `[${piece.type} ${'text' in piece ? piece.text : shown(piece.content)}]`;
    })
    .join('');

test.each([
  ['**soft _now_** ++so++ ~~no~~', '[bold soft [italic now]] [underline so] [strike no]'],
  ['****', '****'],
  ['a_b_c', 'a[italic b]c'],
  ['See https://x.example/a_b_c.', 'See [link https://x.example/a_b_c].'],
  [':custom_stool: and :custom_tall_stool:', ':custom_stool: and :custom_tall_stool:'],
  ['_so :custom_tall_stool:_ :custom_stool:', '[italic so :custom_tall_stool:] :custom_stool:'],
  ['(https://x.example/a) https://.', '([link https://x.example/a]) https://.'],
  ['`**as typed**`', '[code **as typed**]'],
  ['`one\ntwo`', '[block one\ntwo]'],
  ['`one`\n`two`', '[code one]/[code two]'],
  ['Log:\n```ts\n**a**\n\n```  \nso', 'Log:[block **a**\n]/so'],
  ['```\nnever closed', '[block never closed]'],
  ['``` no fence', '``` no fence'],
  ['<img src=x onerror=alert(1)>', '<img src=x onerror=alert(1)>'],
  [undefined, ''],
])('%j', (text, expected) => expect(shown(formatted(text))).toBe(expected));

test.each([
  ['marks without an end', '**a_b~~c`d++'.repeat(1000)],
  ['emoji in a sentence without an end', `_${':custom_a_b:'.repeat(3300)}`],
  ['lines after a backtick', `\`${'\n'.repeat(39_999)}`],
  ['the end of an address', `https://x.example/${')'.repeat(39_900)}x`],
])('%s take no time, however many', (_, text) => {
  const start = performance.now();
  formatted(text);
  sharedLinks(text);
  // Before, a second and more: every reader's page stood still.
  expect(performance.now() - start).toBeLessThan(500);
});

test.each([
  ['words', '_a_ ', 10_000],
  ['lines', 'a\n', 20_000],
])('a text of endless marked %s stays whole, in few pieces', (_, part, times) => {
  const pieces = formatted(part.repeat(times));
  expect(pieces.length).toBeLessThan(3000);
  expect(shown(pieces).replaceAll('italic', '').match(/a/g)).toHaveLength(times);
});

test('signs over a letter have an end', () => {
  expect(shown(formatted(`Cafe\u0301 ${'o'.padEnd(30_000, '\u0301')}!`))).toBe(`Cafe\u0301 o${'\u0301'.repeat(20)}!`);
});
