/*
 * Checks how reply text is split into blocks and written as HTML, both when it is finished and
 * while it still comes. The table goes through `htmlOf`, which reads a text as complete; the two
 * later tests read growing beginnings of one shared sample as unfinished.
 */
import { expect, test } from 'vitest';
import { blocksAfter, blocksOf, htmlOf } from './reply.ts';

test.each([
  ['# Lamps', '<h3>Lamps</h3>'],
  ['#### Lamps', '<p>#### Lamps</p>'],
  ['## Lamps\nBrass.\n\nOak', '<h3>Lamps</h3><p>Brass.</p><p>Oak</p>'],
  ['- a\n* b', '<ul><li>a</li><li>b</li></ul>'],
  ['- a\nb', '<p>- a<br>b</p>'],
  ['```js\nif (a < b)\n```\nSo.', '<pre><code>if (a &lt; b)</code></pre><p>So.</p>'],
  ['Run ```npm start``` now', '<p>Run</p><pre><code>npm start</code></pre><p> now</p>'],
  ['```js\nhalf', '<p>```js<br>half</p>'],
  ['**12 `mm`** and `**`', '<p><strong>12 <code>mm</code></strong> and <code>**</code></p>'],
  ['[Her "note"](https://a.example/?b=1&c)', '<p><a href="https://a.example/?b=1&amp;c">Her &quot;note&quot;</a></p>'],
  ['[x](javascript:alert(1)) [y](//a.example)', '<p>[x](javascript:alert(1)) [y](//a.example)</p>'],
  ['<img src=x onerror="alert(1)">', '<p>&lt;img src=x onerror=&quot;alert(1)&quot;&gt;</p>'],
])('%s', (text, html) => expect(htmlOf(text)).toBe(html));

/**
 * The empty line inside the code must not split it, and the list follows the closing fence
 * directly.
 */
const whole =
  '# Lamps\nHere:\n\n```js\nif (a) {\n\n  b();\n}\n```\n- one\n- two\n\n\n## Next\n## So\n\nThat `is` ```all```';

test('while a reply comes, code that has begun is code already', () => {
  const kinds = (length: number) => blocksOf(whole.slice(0, length), true).map(({ kind }) => kind);
  for (let length = whole.indexOf('js'); length <= whole.indexOf('- one') - 1; length++)
    expect(kinds(length)).toEqual(['heading', 'paragraph', 'code']);
});

// Each result is fed into the next call, so a wrong `start` would carry on; `toEqual` compares the
// offsets too.
test('read piece by piece, a reply has the blocks that it has as a whole', () => {
  for (const step of [1, 2, 3, 7]) {
    let blocks = blocksOf('', true);
    for (let length = step; length <= whole.length; length += step) {
      blocks = blocksAfter(blocks, whole.slice(0, length));
      expect(blocks).toEqual(blocksOf(whole.slice(0, length), true));
    }
  }
});
