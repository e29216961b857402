// What a plan does, in few words for the user: from its actions, since the model's own words may say anything.

import { type Fields, fields, isList } from '../../model/reading.ts';
import { counted } from '../../text/counted.ts';
import { actionRow } from './actions.ts';
import type { Action } from './plan.ts';

const collections: Readonly<Record<string, string>> = { annotations: 'drawing', groups: 'group', layers: 'layer' };
const types: Readonly<Record<string, string>> = {
  note: 'note',
  image: 'picture',
  gif: 'picture',
  video: 'film',
  audio: 'sound',
  pdf: 'PDF',
};

/** Of so many sorts of things it tells. */
const most = 3;

/** `board` is what is there, as an inspection of it answers. */
export function titleOf(actions: readonly Action[], board: Fields = {}): string {
  // A board without a list of items gives an empty map; things are then told by their collection
  // or as plain objects.
  const items = new Map(
    (isList(board['items']) ? board['items'] : []).map((item) => [fields(item)['id'], fields(item)]),
  );
  // Verb first, then thing. Maps keep the order of insertion, so the title follows the order in
  // which the plan first uses each verb.
  const counts = new Map<string, Map<string, number>>();
  for (const action of actions) {
    const { says } = actionRow(action.kind);
    if (typeof says === 'string') {
      // A ready phrase has no things to count, and as a key it is told once however many actions
      // share it.
      counts.set(says, new Map());
      continue;
    }
    const [verb, thing] = says;
    // Without any ids the list is [undefined], so an action that makes one thing, such as a
    // checklist, still counts as 1.
    const { collection, id, ids = [id], importIds, assetIds } = action;
    const things = counts.get(verb) ?? new Map<string, number>();
    counts.set(verb, things);
    for (const named of (importIds ?? assetIds ?? ids) as unknown[]) {
      const type = String(items.get(named)?.['type']);
      // Only the vague 'object' is made more precise, by collection before type; what neither
      // table knows stays 'object'.
      const known = thing === 'object' ? (collections[String(collection)] ?? types[type] ?? thing) : thing;
      things.set(known, (things.get(known) ?? 0) + 1);
    }
  }
  const told = [...counts].map(([verb, things]) => {
    const objects = [...things].map(([thing, count]) => counted(count, thing));
    return [verb, listed(objects)].join(' ').trim();
  });
  const all = told.length > most ? [...told.slice(0, most), 'and more'] : told;
  // Only the first part keeps its capital: "Add 2 notes", then "move 1 picture". No actions give
  // an empty text, hence the fallback.
  return all.map((text, at) => (at ? text[0]!.toLowerCase() + text.slice(1) : text)).join(', ') || 'Change nothing';
}

export function listed(parts: readonly string[]): string {
  // Four parts a, b, c, d become "a, b, c and more".
  const all = parts.length > most ? [...parts.slice(0, most), 'more'] : parts;
  return all.length > 1 ? `${all.slice(0, -1).join(', ')} and ${all.at(-1)}` : (all[0] ?? '');
}
