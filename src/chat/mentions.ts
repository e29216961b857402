// Names behind an "@": which one is being written, and who is meant by those that stand in a text.

import { nameFinder } from '../people/mentions-in-text.ts';
import { folded } from '../text/folded.ts';

type Named = { readonly id: string; readonly name: string };

/** What stands between the "@" and the caret, if a name may be meant by it. */
export const nameBefore = (text: string, longest: number): string | undefined => {
  const name = /(?:^|\s)@([^@\n]*)$/.exec(text)?.[1];
  return name !== undefined && name.length <= longest ? name : undefined;
};

const mostOffered = 8;

export function offered<Person extends Named>(people: readonly Person[], query: string): Person[] {
  const wanted = folded(query);
  return people.filter(({ name }) => folded(name).includes(wanted)).slice(0, mostOffered);
}

/**
 * Everybody who is mentioned: those who were chosen from a list, as long as their first name still stands there, and whose
 * names were written in full. Only where a name belongs to several people does the choice tell who is meant.
 */
export function mentioned(text: string, people: readonly Named[], chosen: readonly string[]): string[] {
  const isNamed = ({ name }: Named): boolean => text.includes(`@${name.split(' ')[0]}`);
  const ids = new Set(chosen.filter((id) => !people.some((person) => person.id === id && !isNamed(person))));
  for (const { ids: same } of nameFinder(people)(text))
    if (!same.some((id) => ids.has(id))) for (const id of same) ids.add(id);
  return [...ids];
}
