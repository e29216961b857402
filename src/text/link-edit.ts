// Giving a stretch of a text an address: what the link dialog starts from, and what it makes of the text.

import type { Range } from './history.ts';
import { findLinks, storableLink } from './links.ts';
import { formatRange, type StyledText, typeOver } from './runs.ts';

/** The stretch, the address it has, and the text to show. A caret inside a link means all of it. */
export function linkAt(record: StyledText, range: Range): Range & { url: string; label: string } {
  const text = record.text ?? '';
  const links = (record.textRuns ?? []).filter((run) => run.key === 'href');
  const around = links.findLast((run) => run.start <= range.start && run.end >= range.end);
  const { start, end } = around && range.start === range.end ? around : range;
  const stretch = text.slice(start, end);
  const [first] = findLinks(stretch);
  const isWhole = first?.markdown && first.source === stretch;
  return {
    start,
    end,
    url: around ? String(around.value) : (first?.url ?? ''),
    label: isWhole ? first.label : stretch,
  };
}

/** What a link may be called: brackets and line breaks would break it where it is written as Markdown. */
export const linkLabel = (label: string, url: string): string => (label.trim() || url).replace(/[[\]\r\n]/g, ' ');

/** Puts a link in place of [start, end). */
export function putLink(record: StyledText, { start, end }: Range, label: string, url: string): void {
  const href = storableLink(url);
  if (!href) return;
  const text = record.text ?? '';
  const runs = typeOver(record.textRuns, { start, end, length: label.length });
  record.text = text.slice(0, start) + label + text.slice(end);
  record.textRuns = formatRange(runs, start, start + label.length, 'href', href);
}
