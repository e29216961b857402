// The notes that list what stays a link.

export const assetLinks = 'Downloadable Assets & Key Links';
const linksPerNote = 20;

type Link = { readonly name: string; readonly description: string; readonly url: string };

/** By what the links are about. */
export function linkNotes(groups: ReadonlyMap<string, readonly Link[]>): string[] {
  return [...groups].flatMap(([about, links]) =>
    Array.from({ length: Math.ceil(links.length / linksPerNote) }, (_, at) => {
      const some = links.slice(at * linksPerNote, (at + 1) * linksPerNote);
      const lines = some.map(({ name, description, url }) => `${name} — ${description}\n${url}`);
      return `${assetLinks}\n${about}\n\n${lines.join('\n\n')}`;
    }),
  );
}

/** In the order in which each group begins. */
export function groupedBy<Value>(values: readonly Value[], groupOf: (value: Value) => string): Map<string, Value[]> {
  const groups = new Map<string, Value[]>();
  for (const value of values) groups.set(groupOf(value), [...(groups.get(groupOf(value)) ?? []), value]);
  return groups;
}
