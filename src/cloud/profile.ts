// People as others see them: their colour on boards, and the networks of their links, which are kept as one JSON text.

import { fields, isText, readJson } from '../model/reading.ts';

const colors = ['#70c7ed', '#d5a2fc', '#eea875', '#8bd3a8'] as const;

export const colorOf = (userId: string): string =>
  colors[[...userId].reduce((sum, sign) => sum + sign.charCodeAt(0), 0) % colors.length]!;

/** An id whose colour the fewest of these people have. */
export function idOfRareColor(people: readonly string[], newId: () => string): string {
  const taken = people.map(colorOf);
  const count = (color: string): number => taken.filter((each) => each === color).length;
  const least = Math.min(...colors.map(count));
  for (;;) {
    const id = newId();
    if (count(colorOf(id)) === least) return id;
  }
}

export const networks = ['Facebook', 'Instagram', 'X', 'YouTube', 'LinkedIn', 'Website'] as const;
export type Network = (typeof networks)[number];

/** Older profiles have a single address in place of the record. */
export function readSocials(text: string): Partial<Record<Network, string>> {
  const links = readJson(text);
  if (links === undefined) return text ? { Website: text } : {};
  const record = fields(links);
  return Object.fromEntries(
    networks.flatMap((name) => (isText(record[name]) && record[name] ? [[name, record[name]]] : [])),
  );
}
