// A host takes messages of 8 MB and lists of 60,000 changes. What is more goes in several, each of which leaves a whole
// board: first what others lie in, then what lies there, then the drawings on it, and at last what goes.

import { type Change, mostChanges } from '../../model/changes.ts';
import { largestList } from '../wire.ts';

const sizeOf = (value: unknown): number => Buffer.byteLength(JSON.stringify(value)) + 1;

export type Messages = {
  readonly lists: readonly (readonly Change[])[];
  /** No message can hold one of these. */
  readonly tooLarge: readonly Change[];
};

export function inMessages(changes: readonly Change[]): Messages {
  if (changes.length <= mostChanges && sizeOf(changes) <= largestList) return { lists: [changes], tooLarge: [] };
  const lists: Change[][] = [];
  const tooLarge: Change[] = [];
  let room = 0;
  for (const together of inOrder(changes)) {
    const size = sizeOf(together);
    if (size > largestList) {
      tooLarge.push(together.at(-1)!);
      continue;
    }
    if (room < size || lists.at(-1)!.length + together.length > mostChanges) {
      lists.push([]);
      room = largestList;
    }
    lists.at(-1)!.push(...together);
    room -= size;
  }
  return { lists, tooLarge };
}

/** What has to come in one message stands together: a layer that was made for one item, and that item. */
function inOrder(changes: readonly Change[]): Change[][] {
  const items = new Set<unknown>();
  for (const { collection, id, create } of changes) if (create && collection === 'items') items.add(id);
  const layers = new Map<unknown, Change>();
  for (const change of changes) {
    const owner = change.collection === 'layers' && change.create?.['owner'];
    if (owner && items.has(owner)) layers.set(owner, change);
  }
  const own = new Set(layers.values());
  const turn = ({ collection, create, remove, order }: Change): number => {
    if (create) return { layers: 0, groups: 0, items: 1, annotations: 3 }[collection];
    return remove ? 5 : order ? 4 : 2;
  };
  return changes
    .filter((change) => !own.has(change))
    .sort((a, b) => turn(a) - turn(b))
    .map((change) => {
      const layer = turn(change) === 1 && layers.get(change.id);
      return layer ? [layer, change] : [change];
    });
}
