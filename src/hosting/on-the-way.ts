// What somebody hears who leaves a hosted board before its host has all that he has put there.

import { isolated } from '../model/isolated.ts';

/** `names` are those of the files that the host lacks. */
export function onTheWay(names: readonly string[]): string {
  const [what, rest] =
    names.length === 1 ? [`“${isolated(names[0]!)}” is`, 'it'] : [`${names.length} files are`, 'them'];
  return `${what} still on the way to the others. If you leave now, they don’t get ${rest}.`;
}
