// What a web page offers to download. A stranger has written it, so each part of it is read once, whatever it looks like.

import { isPlainHttps } from '../imports/project-links.ts';
import { mediaExtensions } from '../media/media-types.ts';

export const mostLinks = 100;

const others = [
  ...['zip', '7z', 'rar', 'doc', 'docx', 'xls', 'xlsx', 'ppt', 'pptx', 'psd', 'ai', 'aep', 'c4d', 'blend'],
  ...['txt', 'csv', 'rtf'],
];
/**
 * Tested against the path alone, so a query after the name doesn't matter.
 */
const file = new RegExp(`\\.(${[...mediaExtensions.filter((name) => name !== 'bin'), ...others].join('|')})$`, 'i');
/**
 * Download must be a whole part of the path: "/download/12" counts, "/downloads" doesn't.
 */
const download = /\/download(\/|$)/i;

/** The addresses in their order, each once. `address` is the page's own. */
export function downloadLinks(page: string, address: string): string[] {
  const found = new Set<string>();
  for (const [tag, attributes] of tagsOf(page)) {
    // Of the meta tags only those naming a video matter; their address is in content.
    const isFilm = /og:video|video:src/i.test(attributes.get('property') || attributes.get('name') || '');
    if (tag === 'meta' && !isFilm) continue;
    const given = attributes.get('href') || attributes.get('src') || attributes.get('content');
    const link = given?.replaceAll('&amp;', '&');
    // Relative links are resolved against the page's address, and unreadable ones are skipped.
    if (!link || !URL.canParse(link, address)) continue;
    const url = new URL(link, address);
    const isOffered =
      tag === 'meta' || attributes.has('download') || file.test(url.pathname) || download.test(url.pathname);
    if (isOffered && isPlainHttps(url)) found.add(url.href);
    // Reached with the 101st different address; repeated ones don't count.
    if (found.size > mostLinks)
      throw new Error(
        'This page contains more than100 download links; split the import instead of silently skipping files.',
      );
  }
  return [...found];
}

function* tagsOf(page: string): Generator<[tag: string, attributes: Map<string, string>]> {
  // The lookahead keeps "<a" from matching the start of "<abbr".
  const tag = /<(a|source|video|meta)(?=[\s/>])/gi;
  // Sticky, so each attribute must begin right where the last one ended. The value may be in
  // either kind of quotes, bare or absent.
  const attribute = /[\s/]*([\w:-]+)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>]+)))?/y;
  for (let start = tag.exec(page); start; start = tag.exec(page)) {
    const attributes = new Map<string, string>();
    attribute.lastIndex = tag.lastIndex;
    for (let next = attribute.exec(page); next; next = attribute.exec(page)) {
      const [, name = '', ...values] = next;
      attributes.set(name.toLowerCase(), values.find((value) => value !== undefined) ?? '');
      // Moves the search for tags past what was read, so a "<a " inside a quoted value isn't taken
      // for a tag. It is done after each match because a failed one sets attribute.lastIndex back
      // to 0.
      tag.lastIndex = attribute.lastIndex;
    }
    yield [start[1]!.toLowerCase(), attributes];
  }
}
