// Bulleted and numbered lines in plain text: their marker is part of the text.

import type { Edit } from './edits.ts';

const marker = /^(?:(\d+)\. |• )/;

const lineStart = (text: string, at: number): number => text.slice(0, at).lastIndexOf('\n') + 1;
const lineEnd = (text: string, at: number): number => (text.indexOf('\n', at) + 1 || text.length + 1) - 1;

/** What Enter does to [start, end): a plain line break, the next item of a list, or the end of the list. */
export function lineBreak(text: string, start: number, end: number): Edit {
  const line = lineStart(text, start);
  const item = marker.exec(text.slice(line, start));
  if (!item) return { start, end, text: '\n' };
  const isEmpty = line + item[0].length === start && !text.slice(end, lineEnd(text, end)).trim();
  if (isEmpty) return { start: line, end, text: '' };
  return { start, end, text: `\n${item[1] ? `${Number(item[1]) + 1}. ` : '• '}` };
}

/** Gives each line that [start, end) touches a marker, in place of the one it may have. The lines are [from, to). */
export function listLines(
  text: string,
  start: number,
  end: number,
  numbered: boolean,
): { from: number; to: number; edits: Edit[] } {
  const from = lineStart(text, start);
  // A selection that ends right behind a line break doesn't reach into the next line.
  const to = lineEnd(text, end > start && text[end - 1] === '\n' ? end - 1 : end);
  let at = from;
  const edits = text
    .slice(from, to)
    .split('\n')
    .map((line, i): Edit => {
      const start = at;
      at += line.length + 1;
      return { start, end: start + (marker.exec(line)?.[0].length ?? 0), text: numbered ? `${i + 1}. ` : '• ' };
    });
  return { from, to, edits };
}
