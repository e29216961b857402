// What somebody has begun to write and not posted. It stays in this page's storage, whatever happens to the page.

import type { Item } from '../../model/scene.ts';
import { keep, keptFields } from '../../page/storage.ts';
import { commentsOf } from '../comments.ts';

/** Those under one key, each by the id of what it is about. */
export const draftsAt = <D extends object>(key: string) => ({
  all: () => keptFields(key) as Readonly<Record<string, D | undefined>>,
  /** Nothing, if there is nothing begun any more. */
  keep(id: string | number, draft?: D): void {
    const { [id]: _, ...others } = keptFields(key);
    keep(key, JSON.stringify(draft ? { ...others, [id]: draft } : others));
  },
});

export type Draft = {
  readonly text: string;
  readonly shared?: boolean;
  readonly start?: number;
  readonly end?: number | undefined;
};

/** On the board: comments by their items, and replies by their comments. */
export const drafts = draftsAt<Draft>('review-drafts');

export function isBegun(item: Item): boolean {
  const begun = drafts.all();
  return [item, ...commentsOf(item)].some(({ id }) => begun[id]);
}
