// A text cut where its look changes: what each piece looks like, and where a click on it leads.

import type { StyleKey } from './history.ts';
import { findLinks, safeLink } from './links.ts';
import type { RunValues, StyledText } from './runs.ts';

export type Piece = {
  text: string;
  /** Only what runs say: the rest comes from the record's own styles. */
  look: Partial<RunValues>;
  url: string | null;
  /** The address stands in the text itself. */
  bare: boolean;
};

export function pieces(record: StyledText): Piece[] {
  const text = record.text ?? '';
  const runs = (record.textRuns ?? [])
    .map((run, order) => ({ ...run, order }))
    .filter((run) => run.start < text.length);
  const links = [...findLinks(text)].filter((link) => link.url);
  const cuts = new Set([0]);
  for (const { start, end } of runs) cuts.add(start).add(end);
  for (const { at, source } of links) cuts.add(at).add(at + source.length);
  const places = [...cuts].filter((at) => at < text.length).sort((a, b) => a - b);

  const waiting = runs.toSorted((a, b) => b.start - a.start);
  let here: typeof runs = [];
  let link = 0;
  return places.map((at, i) => {
    here = here.filter((run) => run.end > at);
    while (waiting.length && waiting.at(-1)!.start <= at) here.push(waiting.pop()!);
    here.sort((a, b) => a.order - b.order);
    const look: Partial<RunValues> = Object.fromEntries(
      here.filter((run) => run.end > at).map((run) => [run.key, run.value]),
    );
    while (links[link] && links[link]!.at + links[link]!.source.length <= at) link++;
    const found = links[link] && links[link]!.at <= at ? links[link]!.url : null;
    const given = safeLink(look.href);
    return { text: text.slice(at, places[i + 1]), look, url: given ?? found, bare: !given && !!found };
  });
}

/** Do runs underline or strike parts of the text? Then each piece says for itself, since a part can't take off a line of the whole. */
export const linesByPiece = (record: StyledText): boolean =>
  !!record.textRuns?.some((run) => run.key === 'underline' || run.key === 'strike');

/** The style of [start, end), of the character before a caret, or nothing when its parts differ. */
export function styleValue(record: StyledText, start: number, end: number, key: StyleKey): unknown {
  const own = (record as Record<string, unknown>)[key];
  const length = record.text?.length ?? 0;
  if (start === end) {
    start = Math.max(0, start - 1);
    end = Math.min(length, start + 1);
  }
  const runs = record.textRuns?.filter((run) => run.key === key && run.start < end && run.end > start) ?? [];
  const cuts = [start, ...runs.flatMap((run) => [run.start, run.end])].filter((at) => at >= start && at < end);
  const values = new Set(cuts.map((at) => runs.findLast((run) => run.start <= at && run.end > at)?.value ?? own));
  return values.size ? (values.size === 1 ? [...values][0] : undefined) : own;
}
