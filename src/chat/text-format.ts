// The light markup of chat messages, as a tree of pieces. What is typed stays text: nothing in a message is ever read as
// the markup of a page.

import { customCode } from './custom-emoji.ts';

export type Piece =
  | { type: 'text'; text: string }
  | { type: 'break' }
  | { type: 'link'; address: string }
  /** A few words within a line; "block" has lines of its own. */
  | { type: 'code' | 'block'; text: string }
  | { type: 'bold' | 'italic' | 'strike' | 'underline'; content: Piece[] };

/** Three backticks and perhaps the name of a language: such a line opens a block of code, or closes it. */
const fence = /^```[\w+-]*\s*$/;
/** Several lines between two backticks, without any other. */
const wholeCode = /^`([^`]*)`$/;

/** Lines, and words with marks. What follows stays as it was typed, or one message could stop the page of every reader. */
const mostParts = 1000;
/** No writing puts so many signs over one letter. */
const stacked = /(\p{M}{20})\p{M}+/gu;

export function formatted(text: unknown): Piece[] {
  const source = String(text ?? '').replace(stacked, '$1');
  const whole = wholeCode.exec(source)?.[1];
  if (whole?.includes('\n')) return [{ type: 'block', text: whole }];
  const pieces: Piece[] = [];
  const room = { left: mostParts };
  let code: string[] | undefined;
  const close = (): void => {
    if (code) pieces.push({ type: 'block', text: code.join('\n') });
    code = undefined;
  };
  const lines = source.split('\n');
  for (const [at, line] of lines.entries()) {
    if (room.left-- <= 0 && !code) {
      pieces.push({ type: 'text', text: `\n${lines.slice(at).join('\n')}` });
      break;
    }
    if (fence.test(line)) {
      if (code) close();
      else code = [];
    } else if (code) code.push(line);
    else {
      if (pieces.length) pieces.push({ type: 'break' });
      pieces.push(...inline(line, room));
    }
  }
  close();
  return pieces;
}

/** An address without the signs that end its sentence. */
export const withoutEnd = (address: string): string => address.replace(/(?<![.,;!?)\]])[.,;!?)\]]+$/, '');

/** The earliest match counts; of those at one place, the first in this order. The signs within an emoji's name are no marks. */
const marks = new RegExp(
  [
    `(?<emoji>${customCode})`,
    /(?<link>https?:\/\/[^\s<>]+)/.source,
    /\*\*(?<bold>[^*]+)\*\*/.source,
    `_(?<italic>(?:${customCode}|(?!${customCode})[^_])+)_`,
    /~~(?<strike>[^~]+)~~/.source,
    /`(?<code>[^`]+)`/.source,
    /\+\+(?<underline>[^+]+)\+\+/.source,
  ].join('|'),
  'g',
);

function inline(line: string, room: { left: number }): Piece[] {
  const pieces: Piece[] = [];
  const add = (text: string): void => {
    if (text) pieces.push({ type: 'text', text });
  };
  let end = 0;
  for (const { 0: match, index, groups } of line.matchAll(marks)) {
    if (--room.left < 0) break;
    add(line.slice(end, index));
    end = index + match.length;
    const [type, inner] = Object.entries(groups!).find(([, found]) => found !== undefined)!;
    if (type === 'emoji') add(inner);
    else if (type === 'code') pieces.push({ type, text: inner });
    else if (type !== 'link') pieces.push({ type: type as 'bold', content: inline(inner, room) });
    else {
      const address = withoutEnd(inner);
      const isAddress = URL.canParse(address);
      if (isAddress) pieces.push({ type, address });
      add(isAddress ? inner.slice(address.length) : inner);
    }
  }
  add(line.slice(end));
  return pieces;
}
