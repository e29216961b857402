// Addresses in texts, bare or written as Markdown links. Only http and https ever become a link.

import { limits, type TextRun } from '../model/scene.ts';
import { type Edit, editText } from './edits.ts';
import type { StyledText } from './runs.ts';

/** The normalised address, or null for anything but an absolute http or https one. */
export function safeLink(value: unknown): string | null {
  if (typeof value !== 'string' || !URL.canParse(value)) return null;
  const { protocol, href } = new URL(value);
  return protocol === 'http:' || protocol === 'https:' ? href : null;
}

/** An address that a run can hold. */
export function storableLink(value: unknown): string | null {
  const url = safeLink(value);
  return url && url.length <= limits.href ? url : null;
}

/** `source` is what stands in the text at `at`; of a Markdown link, `label` is what is to be read. */
type FoundLink = { at: number; source: string; label: string; url: string | null; markdown: boolean };

export function* findLinks(text: string): Generator<FoundLink> {
  const begin = /\[|https?:\/\//gi;
  const labelled = /\[([^\]\r\n]+)\]\((?=https?:\/\/[^\s)])/iy;
  const bare = /https?:\/\/[^\s<>]+/iy;
  const labelEnd = /[\]\r\n]/g;
  const addressEnd = /[\s)]|$/g;
  // No bracket before this place begins a link. Without it, a row of brackets would be read again for each.
  let dull = 0;
  // Nor is the end of an address looked for twice.
  let end = -1;
  for (let found = begin.exec(text); found; found = begin.exec(text)) {
    const at = found.index;
    const bracket = found[0] === '[';
    if (bracket && at < dull) continue;
    const pattern = bracket ? labelled : bare;
    pattern.lastIndex = at;
    const link = pattern.exec(text);
    const start = pattern.lastIndex;
    if (link && bracket && end < start) {
      addressEnd.lastIndex = start;
      end = addressEnd.exec(text)!.index;
    }
    if (link && (!bracket || text[end] === ')')) {
      const source = bracket ? text.slice(at, end + 1) : link[0];
      const url = safeLink(bracket ? text.slice(start, end) : source);
      yield { at, source, label: link[1] ?? source, url, markdown: bracket };
      begin.lastIndex = at + source.length;
    } else if (bracket) {
      labelEnd.lastIndex = at;
      dull = labelEnd.exec(text)?.index ?? text.length;
    }
  }
}

type LinkPart = { text: string; url?: string | null };

/** The text in parts: plain ones, and links by their label. A plain part, maybe an empty one, ends the list. */
export function linkParts(text: string): LinkPart[] {
  const parts: LinkPart[] = [];
  let at = 0;
  for (const link of findLinks(text)) {
    if (link.at > at) parts.push({ text: text.slice(at, link.at) });
    parts.push({ text: link.label, url: link.url });
    at = link.at + link.source.length;
  }
  return [...parts, { text: text.slice(at) }];
}

/**
 * Turns Markdown links into their labels, with runs that hold the addresses. A link for which no run can be
 * kept stays as it was written, so that its address isn't lost. Answers where an offset of the old text lies
 * in the new one.
 */
export function normalizeLinks(record: StyledText): (offset: number) => number {
  const text = record.text ?? '';
  const edits: Edit[] = [];
  const links: TextRun[] = [];
  const runs = record.textRuns ?? [];
  const linked = runs.filter((run) => run.key === 'href');
  let shift = 0;
  for (const { at, source, label, url, markdown } of findLinks(text)) {
    const start = at + shift;
    const end = start + label.length;
    if (!url || url.length > limits.href || end > limits.runEnd || links.length + runs.length >= limits.runs) continue;
    if (!markdown && linked.some((run) => run.start <= at && run.end > at)) continue;
    links.push({ start, end, key: 'href', value: url });
    if (!markdown) continue;
    edits.push(
      { start: at, end: at + 1, text: '' },
      { start: at + 1 + label.length, end: at + source.length, text: '' },
    );
    shift += label.length - source.length;
  }
  if (!edits.length) return (offset) => offset;
  const edited = editText(text, runs, edits);
  record.text = edited.text;
  record.textRuns = [...edited.runs, ...links];
  return edited.moved;
}
