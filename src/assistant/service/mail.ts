// A message as Gmail hands it out, made into what the assistant reads: its text, its files and the links in it. Anybody can
// have written it: reading one takes no longer than it is long.

import { publicLink } from '../../imports/project-links.ts';
import { type Fields, fields, isList, isText } from '../../model/reading.ts';
import { findLinks } from '../../text/links.ts';
import type { Mail } from '../routes.ts';

type Part = {
  partId: string;
  type: string;
  name: string;
  size: number;
  /** Where it doesn't come along, in place of `data`. */
  attachmentId: string | undefined;
  data: Buffer | undefined;
  charset: string;
  parts: Part[];
};

export function readPart(value: unknown): Part {
  const { partId, mimeType, filename, headers, body, parts } = fields(value);
  const { size, data, attachmentId } = fields(body);
  const type = headerOf(headers, 'content-type');
  return {
    partId: isText(partId) ? partId : '',
    type: isText(mimeType) ? mimeType : '',
    name: isText(filename) ? filename : '',
    size: Number(size) || 0,
    attachmentId: isText(attachmentId) ? attachmentId : undefined,
    data: isText(data) ? Buffer.from(data, 'base64url') : undefined,
    charset: /charset="?([\w.:-]+)/i.exec(type)?.[1] ?? 'utf-8',
    parts: isList(parts) ? parts.map(readPart) : [],
  };
}

const headersOf = (headers: unknown): { name: string; value: string }[] =>
  (isList(headers) ? headers : []).map((header) => {
    const { name, value } = fields(header);
    return { name: String(name ?? ''), value: String(value ?? '') };
  });

const headerOf = (headers: unknown, wanted: string): string =>
  headersOf(headers).find(({ name }) => name.toLowerCase() === wanted)?.value ?? '';

export const allParts = (part: Part): Part[] => [part, ...part.parts.flatMap(allParts)];

/** Is it something to read, and no file? */
export const isWritten = ({ type, name }: Part): boolean => !name && /^text\/(plain|html)$/i.test(type);

const shownHeaders = ['from', 'to', 'cc', 'date', 'subject'];
/** Each gets an id of its own, of which there are only so many. Most of what else looks like one leads to no public site. */
const mostLinks = 100;
const mostLookedAt = 2000;

export function mailFrom(message: Fields, body: Part, owner: string): Mail {
  const { id, threadId, payload } = message as { id: string; threadId: string; payload: unknown };
  const parts = allParts(body);
  const texts = textsOf(parts.filter(isWritten));
  return {
    ...{ id, threadId },
    url: `https://mail.google.com/mail/?authuser=${encodeURIComponent(owner)}#all/${id}`,
    headers: headersOf(fields(payload)['headers']).filter(({ name }) => shownHeaders.includes(name.toLowerCase())),
    text: textOf(body, texts),
    attachments: parts
      .filter(({ name }) => name)
      .map(({ partId, name, size, type }) => ({ partId, name, size, mimeType: type })),
    links: linksIn(texts),
  };
}

/** Of several forms of the same words, the plainest that says anything. */
function textOf(part: Part, texts: Texts): string {
  const text = texts.get(part);
  if (text !== undefined) return isPage(part) ? textOfPage(text) : text.trim();
  const inside: string[] = [];
  for (const each of part.parts) {
    const found = textOf(each, texts);
    if (found && /alternative/i.test(part.type)) return found;
    if (found) inside.push(found);
  }
  return inside.join('\n\n');
}

/** In characters, of all parts together. Others wait while one is read. */
const longestText = 1_000_000;

type Texts = ReadonlyMap<Part, string>;

function textsOf(written: readonly Part[]): Texts {
  let left = longestText;
  const texts = new Map<Part, string>();
  for (const part of written) {
    const text = left ? decoded(part).slice(0, left) : '';
    left -= text.length;
    texts.set(part, text);
  }
  return texts;
}

const isPage = ({ type }: Part): boolean => /html/i.test(type);

/** Mostly it is in UTF-8 already, whatever the message says. */
function decoded({ data = Buffer.alloc(0), charset }: Part): string {
  for (const encoding of ['utf-8', charset])
    try {
      return new TextDecoder(encoding, { fatal: true }).decode(data);
    } catch {
      // The next one may fit.
    }
  return data.toString('latin1');
}

function linksIn(texts: Texts): string[] {
  const links = new Set<string>();
  let left = mostLookedAt;
  for (const [part, text] of texts)
    for (const link of isPage(part) ? linksOfPage(text) : linksOfText(text)) {
      const found = publicLink(plain(link).trim());
      if (found) links.add(found);
      if (links.size === mostLinks || !--left) return [...links];
    }
  return [...links];
}

function* linksOfText(text: string): Generator<string> {
  for (const { url } of findLinks(text)) yield withoutEnd(url ?? '');
}

function* linksOfPage(page: string): Generator<string> {
  for (const { tag } of tagsIn(page)) {
    const [, ...forms] = /^a\s(?:.*\s)?href\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s>]+))/is.exec(tag) ?? [];
    const link = forms.find(Boolean);
    if (link) yield link;
  }
}

/** Signs at the end belong to the sentence around a link. */
function withoutEnd(link: string): string {
  let end = link.length;
  while (').,;:!?\'"]'.includes(link.charAt(end - 1)) && end > 0) end--;
  return link.slice(0, end);
}

/** Each tag with the text after it. */
function tagsIn(page: string): { tag: string; text: string }[] {
  return page.split('<').map((piece, at) => {
    const end = at ? piece.indexOf('>') : -1;
    return { tag: piece.slice(0, Math.max(0, end)), text: piece.slice(end + 1) };
  });
}

const signs: Readonly<Record<string, string>> = {
  ...{ amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ', ndash: '–', mdash: '—', hellip: '…', bull: '•' },
  ...{ lsquo: '‘', rsquo: '’', ldquo: '“', rdquo: '”', bdquo: '„', laquo: '«', raquo: '»', euro: '€', pound: '£' },
  ...{ auml: 'ä', ouml: 'ö', uuml: 'ü', Auml: 'Ä', Ouml: 'Ö', Uuml: 'Ü', szlig: 'ß', eacute: 'é', egrave: 'è' },
  ...{ agrave: 'à', ccedil: 'ç', copy: '©', reg: '®', trade: '™', times: '×', middot: '·', deg: '°', zwnj: '' },
};

const plain = (text: string): string =>
  text.replace(/&(?:#(x?)([\da-f]{1,6})|([a-z]{2,6}));/gi, (whole, isHex, code, name) => {
    if (name) return signs[name] ?? whole;
    const point = Number.parseInt(code, isHex ? 16 : 10);
    return point > 0 && point <= 0x10ffff ? String.fromCodePoint(point) : '';
  });

const unseen = /^(style|script|title|head)\b/i;

function textOfPage(page: string): string {
  let text = '';
  let hidden = '';
  for (const { tag, text: words } of tagsIn(page)) {
    if (hidden) {
      if (!tag.toLowerCase().startsWith(`/${hidden}`)) continue;
      hidden = '';
    } else if (unseen.test(tag)) {
      hidden = unseen.exec(tag)![1]!.toLowerCase();
      continue;
    }
    if (/^li\b/i.test(tag)) text += '\n- ';
    else if (/^(br|\/?(p|div|tr|table|ul|ol|h\d|blockquote|hr))\b/i.test(tag)) text += '\n';
    else if (/^\/t[dh]\b/i.test(tag)) text += ' ';
    text += plain(words.replace(/\s+/g, ' '));
  }
  return text
    .replace(/[^\S\n]+/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}
