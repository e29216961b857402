// The links of a message that get a card: public ones alone, and not too many.

import { withoutEnd } from './text-format.ts';

const most = 4;

export function sharedLinks(text: string): string[] {
  const found = new Set<string>();
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they end an address.
  for (const [match] of text.matchAll(/https:\/\/[^\s<>"\x00-\x1f\x7f]+/g)) {
    const address = withoutEnd(match);
    if (!URL.canParse(address)) continue;
    const { username, password, href } = new URL(address);
    if (!username && !password) found.add(href);
    if (found.size === most) break;
  }
  return [...found];
}
