// What a page says of itself, for the cards of links. Pages may be made to do harm: reading one takes no longer than it is
// long.

import { startOf } from '../model/start-of.ts';

export type Metadata = { title: string; description: string; image: string; site: string };

const named: Readonly<Record<string, string>> = { amp: '&', quot: '"', apos: "'", lt: '<', gt: '>' };

const decoded = (text: string): string =>
  text
    .replace(/&(?:(amp|quot|apos|lt|gt)|#x([\da-f]{1,8})|#(\d{1,8}));/gi, (_, name, hex, decimal) => {
      if (name) return named[name.toLowerCase()]!;
      const code = hex ? Number.parseInt(hex, 16) : Number(decimal);
      return code >= 1 && code <= 0x10ffff ? String.fromCodePoint(code) : '';
    })
    .replace(/\s+/g, ' ')
    .trim();

const longestTag = 8192;

export function metadata(html: string): Metadata {
  const values = new Map<string, string>();
  const tags = /<meta(?=[\s/])/gi;
  while (tags.exec(html)) {
    const { found, length } = attributes(html.slice(tags.lastIndex, tags.lastIndex + longestTag));
    // What has been read isn't read again, even if it was no tag.
    tags.lastIndex += length;
    const { property, name, content = '' } = found;
    const key = (property || name || '').toLowerCase();
    if (key && content && !values.has(key)) values.set(key, content);
  }
  const first = (...keys: string[]): string => keys.map((key) => values.get(key)).find(Boolean) ?? '';
  return {
    title: startOf(first('og:title', 'twitter:title') || titleOf(html), 300),
    description: startOf(first('og:description', 'description'), 500),
    image: first('og:image', 'twitter:image'),
    site: startOf(first('og:site_name'), 100),
  };
}

/** Up to the end of the tag, which has nothing in it when it doesn't end. */
function attributes(text: string): { found: Readonly<Record<string, string>>; length: number } {
  const found: Record<string, string> = {};
  const parts = />|([^\s"'>/=]+)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>]+)))?/g;
  for (const { 0: part, 1: name, 2: double, 3: single, 4: bare, index } of text.matchAll(parts)) {
    if (part === '>') return { found, length: index };
    found[name!.toLowerCase()] ??= decoded(double ?? single ?? bare ?? '');
  }
  return { found: {}, length: text.length };
}

function titleOf(html: string): string {
  const start = html.search(/<title[\s>]/i);
  const begin = start < 0 ? -1 : html.indexOf('>', start) + 1;
  if (begin < 1) return '';
  const length = html.slice(begin).search(/<\/title/i);
  return length < 0 ? '' : decoded(html.slice(begin, begin + Math.min(length, longestTag)));
}
