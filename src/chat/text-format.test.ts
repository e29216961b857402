import { expect, test } from 'vitest';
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

test('a long text without any end to its marks takes no time', () => {
  const text = '**a_b~~c`d++'.repeat(1000);
  const start = performance.now();
  formatted(text);
  expect(performance.now() - start).toBeLessThan(1000);
});
