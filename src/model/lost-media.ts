// What stands on a copy of a board for a medium that can't come along, because it is nowhere any more, never came here or is too
// large: a note with its name, and with all the words that belong to it. It must not keep the rest from being saved.

import type { Item } from './scene.ts';

type Rest = Readonly<Record<string, unknown>>;

/** The same items, but with notes for those that are lost. */
export const withNotes = <T extends object>(items: readonly T[], isLost: (item: Item) => boolean): T[] =>
  items.map((item) => {
    const known = item as unknown as Item;
    return known.type === 'note' || !isLost(known) ? item : (noteFor(known) as unknown as T);
  });

function noteFor(item: Item): Rest {
  const { assetId: _, thumbnail: __, playback: ___, page: ____, videoComments, reviewComments, ...rest } = item;
  const comments = [...(videoComments ?? []), ...(reviewComments ?? [])];
  const said = comments.flatMap((comment) => [comment, ...(comment.replies ?? [])]);
  const words = said.map(({ author, text }) => `${author}: ${text}`);
  return { ...rest, type: 'note', text: [`${item.name} isn’t in this copy.`, ...words].join('\n') };
}
