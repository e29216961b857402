import { expect, test } from 'vitest';
import { blocksOf, htmlOf } from './reply.ts';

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

test('while a reply comes, code that has begun is code already, and what stands above it stays the same', () => {
  const text = 'Here:\n\n```js\nif (a) {\n\n  b();\n}\n```\n\nThat is all.';
  const kinds = (length: number) => blocksOf(text.slice(0, length), true).map(({ kind }) => kind);
  for (let length = 'Here:\n\n```'.length; length <= text.indexOf('That') - 2; length++)
    expect(kinds(length)).toEqual(['paragraph', 'code']);
});
