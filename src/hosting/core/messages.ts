// A host takes messages of 8 MB and lists of 60,000 changes. It is drawings that make a board larger than that, so they
// follow in lists of their own. Everything else goes first and in one: its parts need each other.

import { type Change, mostChanges } from '../../model/changes.ts';
import { largestMessage } from '../wire.ts';

/** In bytes, with room for what stands around the list. */
const largestList = largestMessage - 1024;
const sizeOf = (value: unknown): number => Buffer.byteLength(JSON.stringify(value)) + 1;

export function inMessages(changes: readonly Change[]): (readonly Change[])[] {
  if (changes.length <= mostChanges && sizeOf(changes) <= largestList) return [changes];
  const isNewDrawing = ({ collection, create }: Change): boolean => !!create && collection === 'annotations';
  const lists: Change[][] = [changes.filter((change) => !isNewDrawing(change))];
  if (lists[0]!.length > mostChanges || sizeOf(lists[0]) > largestList)
    throw new Error('This is too much for a hosted board.');
  let room = 0;
  for (const drawing of changes.filter(isNewDrawing)) {
    const size = sizeOf(drawing);
    if (room < size || lists.at(-1)!.length === mostChanges) {
      lists.push([]);
      room = largestList;
    }
    lists.at(-1)!.push(drawing);
    room -= size;
  }
  return lists;
}
