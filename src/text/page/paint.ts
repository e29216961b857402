// Texts as page content. What shows is the record's text to the letter: the editor reads it back from there.

import { announcement } from '../../page/announcement.ts';
import { call, run } from '../../page/results.ts';
import { fontStack } from '../fonts.ts';
import { linkParts, normalizeLinks } from '../links.ts';
import { linesByPiece, type Piece, pieces } from '../pieces.ts';
import type { StyledText } from '../runs.ts';

export type PaintOptions = {
  /** Markdown links stay as they are written, for texts that are sent as Markdown. */
  markdown?: boolean;
};

/** A text at rest that may name somebody has been written anew. */
export const textPainted = announcement<HTMLElement>();

/** Fills an element with the record's text and styles. Markdown links in the record become labels first. */
export function paintRich(node: HTMLElement, record: StyledText, options: PaintOptions = {}): void {
  if (!options.markdown) normalizeLinks(record);
  node.style.whiteSpace = 'pre-wrap';
  node.replaceChildren(...pieces(record).map((piece) => draw(piece, record)));
  if (isEditable(node)) {
    if (needsTail(record.text)) node.append(caretTail());
  } else if (record.text?.includes('@')) textPainted.tell(node);
}

/** Does the element still show what the record says, after the browser has written in it? */
export function showsRich(node: HTMLElement, record: StyledText): boolean {
  const shown = [...node.childNodes];
  if (shown.at(-1) instanceof HTMLBRElement) shown.pop();
  else if (needsTail(record.text)) return false;
  const wanted = pieces(record);
  return (
    shown.length === wanted.length &&
    shown.every((child, i) => {
      const asPainted = child instanceof Text ? '' : child.firstChild === child.lastChild && looks.get(child);
      return asPainted === look(wanted[i]!, record) && child.textContent === wanted[i]!.text;
    })
  );
}

/** What each styled piece was given. */
const looks = new WeakMap<Node, string>();

function draw(piece: Piece, record: StyledText): Node {
  const is = look(piece, record);
  if (!is) return document.createTextNode(piece.text);
  const element = piece.url
    ? link(piece.text, piece.url, piece.bare ? clickToOpen(piece.url) : piece.url)
    : Object.assign(document.createElement('span'), { textContent: piece.text });
  for (const [property, value] of styles(piece, record)) element.style.setProperty(property, value);
  looks.set(element, is);
  return element;
}

/** Empty for plain text. */
function look(piece: Piece, record: StyledText): string {
  const all = styles(piece, record);
  return all.length || piece.url ? JSON.stringify([all, piece.url, piece.bare]) : '';
}

function styles({ look, url }: Piece, record: StyledText): [string, string][] {
  const all: [string, string][] = [];
  if (look.bold !== undefined) all.push(['font-weight', look.bold ? '700' : '400']);
  if (look.italic !== undefined) all.push(['font-style', look.italic ? 'italic' : 'normal']);
  if (linesByPiece(record))
    all.push(['text-decoration-line', lines({ ...record, ...look, ...(url && { underline: true }) })]);
  if (look.fontFamily) all.push(['font-family', fontStack(look.fontFamily)]);
  // A text on a picture grows with it: its element says by how much.
  if (look.fontSize) all.push(['font-size', `calc(${look.fontSize}px * var(--text-scale, 1))`]);
  if (look.color) all.push(['color', look.color]);
  return all;
}

const lines = ({ underline, strike }: StyledText): string =>
  [underline && 'underline', strike && 'line-through'].filter(Boolean).join(' ') || 'none';

/** Gives an element the looks of the text as a whole, but for its colour. */
export function styleText({ style }: HTMLElement, record: StyledText, fontSize: number): void {
  style.fontSize = `${fontSize}px`;
  style.fontFamily = fontStack(record.fontFamily);
  style.fontWeight = record.bold ? '700' : '400';
  style.fontStyle = record.italic ? 'italic' : 'normal';
  style.textAlign = record.textAlign ?? 'left';
  // A part can't take off a line of the whole: when parts differ, each draws its own.
  style.textDecorationLine = linesByPiece(record) ? 'none' : lines(record);
}

const isEditable = (node: HTMLElement): boolean => node.contentEditable === 'true';

/** The caret can only stand on an empty last line if there is something on it. */
const needsTail = (text = ''): boolean => !text || text.endsWith('\n');

function caretTail(): HTMLBRElement {
  const tail = document.createElement('br');
  tail.dataset['caretTail'] = '';
  return tail;
}

const clickToOpen = (url: string): string => `${url} - Click to open`;

/** Fills an element with plain text whose links are live. */
export function renderLinks(node: HTMLElement, text: string): void {
  node.replaceChildren(
    ...linkParts(text).map((part) => (part.url ? link(part.text, part.url, clickToOpen(part.url)) : part.text)),
  );
}

function link(text: string, url: string, title: string): HTMLAnchorElement {
  const element = document.createElement('a');
  Object.assign(element, { className: 'text-link', textContent: text, href: url, title, draggable: false });
  element.addEventListener('click', (event) => {
    event.preventDefault();
    event.stopPropagation();
    open(url);
  });
  // Or the click would drag or edit what the text stands on.
  element.addEventListener('pointerdown', (event) => {
    if (event.button === 0) event.stopPropagation();
  });
  return element;
}

const open = run((url: string) => call(board.openLink(url)));
