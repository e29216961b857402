// What can be undone on a local board can still be undone on the team board that it becomes, and what it could not store
// is not lost.

import { cloudTableCopy } from '../../changes/cloud-copy.ts';
import type { StoredTable } from '../../changes/requests.ts';
import type { Drafts, Step, Versions } from './drafts.ts';

/** What a board's tables have beside what is stored, at the moment when the board is saved. */
export type HistoryCheckpoint = Pick<Drafts, 'activeId' | 'history' | 'future' | 'unfit'> & {
  readonly boardId: string;
  /** The newest versions of tables that could not be stored. */
  readonly unsent: Versions;
};

export function cloudSaveHistory(checkpoint: HistoryCheckpoint, boardId: string, account: string): HistoryCheckpoint {
  /** A version stands in several steps, and is kept once. */
  const copies = new Map<StoredTable, StoredTable>();
  const copyOf = (version: StoredTable): StoredTable => {
    const copy = copies.get(version) ?? cloudTableCopy(version, account);
    copies.set(version, copy);
    return copy;
  };
  const copied = (versions: Versions): Versions =>
    new Map([...versions].map(([id, version]) => [id, version && copyOf(version)]));

  const moved = (key: string): string | undefined => {
    const view = ['table-view:', 'table-active-view:'].find((start) =>
      key.startsWith(`${start}${checkpoint.boardId}:`),
    );
    return view && `${view}${boardId}${key.slice(view.length + checkpoint.boardId.length)}`;
  };
  const stepsOf = (step: Step): Step[] => {
    if (!('settings' in step)) return [{ ...step, before: copied(step.before), after: copied(step.after) }];
    const settings = step.settings.flatMap((setting) => {
      const key = moved(setting.key);
      return key ? [{ ...setting, key }] : [];
    });
    // Templates belong to an account. Nobody could take that step back any more, nor any before it.
    return settings.length === step.settings.length ? [{ ...step, settings }] : [];
  };
  const { activeId, history, future, unsent } = checkpoint;
  return {
    ...{ boardId, activeId, unsent: copied(unsent) },
    ...{ history: history.flatMap(stepsOf), future: future.flatMap(stepsOf) },
  };
}
