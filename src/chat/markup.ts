// The light markup that messages carry in their plain text, such as "**soft** now", and the way between it and the
// styled text of the composer. Nothing is ever escaped: signs that somebody types go out as they are, and what looks
// like markup is markup.

import { pieces as styledPieces } from '../text/pieces.ts';
import { formatRange, type Runs } from '../text/runs.ts';

export type Mark = 'bold' | 'italic' | 'underline' | 'strike';

export type Piece =
  | string
  | { kind: Mark; inside: Piece[] }
  /** `text` is the address as it was written. */
  | { kind: 'link'; text: string; url: string }
  | { kind: 'code'; text: string }
  /** A block of code. `source` is what stands for it in the message. */
  | { kind: 'block'; text: string; source: string }
  | { kind: 'break' };

const fence = /^```[\w+-]*\s*$/;

export function readMarkup(text: string): Piece[] {
  if (/^`[^`]*\n[^`]*`$/.test(text)) return [{ kind: 'block', text: text.slice(1, -1), source: text }];
  const found: Piece[] = [];
  let block: string[] | undefined;
  const close = (lines: string[]): void => {
    const isClosed = lines.length > 1 && fence.test(lines.at(-1)!);
    found.push({ kind: 'block', text: lines.slice(1, isClosed ? -1 : undefined).join('\n'), source: lines.join('\n') });
    block = undefined;
  };
  for (const line of text.split('\n')) {
    const isFence = fence.test(line);
    if (block) {
      block.push(line);
      if (isFence) close(block);
    } else if (isFence) block = [line];
    else {
      if (found.length) found.push({ kind: 'break' });
      found.push(...readLine(line));
    }
  }
  if (block) close(block);
  return found;
}

/** At one place they are tried in this order. */
const marks: readonly { pattern: string; kind: 'link' | 'code' | Mark }[] = [
  { pattern: 'https?://[^\\s<>]+', kind: 'link' },
  { pattern: '\\*\\*([^*]+)\\*\\*', kind: 'bold' },
  { pattern: '_([^_]+)_', kind: 'italic' },
  { pattern: '~~([^~]+)~~', kind: 'strike' },
  { pattern: '`([^`]+)`', kind: 'code' },
  { pattern: '\\+\\+([^+]+)\\+\\+', kind: 'underline' },
];
const anyMark = new RegExp(marks.map(({ pattern }) => pattern).join('|'), 'g');

function readLine(line: string): Piece[] {
  const found: Piece[] = [];
  let at = 0;
  for (const match of line.matchAll(anyMark)) {
    if (match.index > at) found.push(line.slice(at, match.index));
    at = match.index + match[0].length;
    // The link has no group of its own.
    const group = match.findIndex((inside, i) => i > 0 && inside !== undefined);
    if (group < 0) {
      found.push(...readLink(match[0]));
      continue;
    }
    const { kind } = marks[group]!;
    if (kind === 'code') found.push({ kind, text: match[group]! });
    else found.push({ kind: kind as Mark, inside: readLine(match[group]!) });
  }
  if (at < line.length) found.push(line.slice(at));
  return found;
}

/** The signs that end a sentence aren't part of its last address. */
function readLink(source: string): Piece[] {
  const text = source.replace(/[.,;!?)\]]+$/, '');
  if (!URL.canParse(text)) return [source];
  const rest = source.slice(text.length);
  return [{ kind: 'link', text, url: new URL(text).href }, ...(rest ? [rest] : [])];
}

/** A text with styles over stretches of it, as the editor has it. */
export type Draft = { text: string; textRuns: Runs };

/** Code keeps the signs around it: the editor has no look for it. */
export function composeModel(text: string): Draft {
  let written = '';
  let textRuns: Runs = [];
  const write = (all: readonly Piece[]): void => {
    for (const piece of all) {
      if (typeof piece === 'string') written += piece;
      else if ('inside' in piece) {
        const start = written.length;
        write(piece.inside);
        textRuns = formatRange(textRuns, start, written.length, piece.kind, true);
      } else if (piece.kind === 'break') written += '\n';
      else if (piece.kind === 'code') written += `\`${piece.text}\``;
      else if (piece.kind === 'block') written += `${written && !written.endsWith('\n') ? '\n' : ''}${piece.source}`;
      else written += piece.text;
    }
  };
  write(readMarkup(text));
  return { text: written, textRuns };
}

const signs: Readonly<Record<Mark, string>> = { bold: '**', italic: '_', strike: '~~', underline: '++' };
/** The outermost first. */
const order: readonly Mark[] = ['bold', 'italic', 'underline', 'strike'];

/** Marks end with their line, and begin again on the next. */
export function composeText(draft: { readonly text?: string; readonly textRuns?: Runs }): string {
  let written = '';
  let open: readonly Mark[] = [];
  const change = (wanted: readonly Mark[]): void => {
    const kept = open.findIndex((mark, i) => mark !== wanted[i]);
    const common = kept < 0 ? open.length : kept;
    for (const mark of open.slice(common).reverse()) written += signs[mark];
    for (const mark of wanted.slice(common)) written += signs[mark];
    open = wanted;
  };
  for (const { text, look } of styledPieces(draft as object))
    for (const part of text.split(/(\n+)/)) {
      if (!part) continue;
      change(part.startsWith('\n') ? [] : order.filter((mark) => look[mark]));
      written += part;
    }
  change([]);
  return written;
}
