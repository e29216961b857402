// Drafts as earlier versions kept them: one JSON document, with whole tables wherever a version of one is named. They are
// read once; the next write takes their place.

import { demand, fields, isList, readJson } from '../../../model/reading.ts';
import type { StoredTable, Transaction } from '../../changes/requests.ts';
import type { Drafts, Job, SettingsStep, Step, Versions } from './drafts.ts';

/** Under which their text is found. */
export const earlierKey = 'earlier';

type Tables = Readonly<Record<string, StoredTable | null>>;
type EarlierStep = Omit<Step & object, 'before' | 'after'> & {
  readonly before: Tables;
  readonly after: Tables;
  readonly beforeOrder: readonly string[];
  readonly afterOrder: readonly string[];
  /** Of settings. An even older form has a single one here. */
  readonly local?: { readonly entries?: SettingsStep['settings']; readonly viewOnly?: boolean };
};
type EarlierJob = Pick<Job, 'id' | 'beforeOrder'> & {
  readonly changes: Tables;
  readonly before: Tables;
  readonly baseRevisions?: Readonly<Record<string, number>>;
  readonly order?: readonly string[] | null;
  readonly record?: boolean;
  readonly payload?: Transaction | null;
  readonly failureStatus?: number | null;
};

/** Whose drafts they are. */
export type Owner = { readonly boardId: string; readonly accountId: string };

/** Notes in `revisions` under which revision storage had a version. */
export function readEarlier(text: string, revisions: WeakMap<StoredTable, number>, owner: Owner): Drafts {
  const { version, boardId, accountId, activeId, pending, history, future } = fields(readJson(text));
  const isTheirs = boardId === owner.boardId && accountId === owner.accountId;
  demand(version === 2 && isTheirs && isList(pending), 'These are no drafts of this board.');
  /** What stood in several places was one version. */
  const known = new Map<string, StoredTable>();
  const versionOf = (table: StoredTable): StoredTable => {
    const key = JSON.stringify(table);
    known.set(key, known.get(key) ?? table);
    return known.get(key)!;
  };
  const versionsOf = (tables: Tables): Versions =>
    new Map(Object.entries(tables).map(([id, table]) => [id, table && versionOf(table)]));
  const jobs = (pending as EarlierJob[]).map((job): Job => {
    const { id, beforeOrder, order, record = true, payload, failureStatus } = job;
    const sent = payload && {
      catalogRevision: payload.catalogRevision,
      revisions: payload.operations.map(({ revision }) => revision),
      ...(payload.order && { order: payload.order }),
    };
    return {
      ...{ id, beforeOrder, record, changes: versionsOf(job.changes), before: versionsOf(job.before) },
      ...(order && { order }),
      ...(sent && { sent }),
      ...(failureStatus && { failureStatus }),
    };
  });
  const unsent = new Set(jobs.flatMap(({ changes }) => [...changes.values()]));
  for (const [at, { before }] of jobs.entries())
    for (const [id, table] of before) {
      const revision = (pending as EarlierJob[])[at]!.baseRevisions?.[id] ?? -1;
      if (table && !unsent.has(table) && revision >= 0) revisions.set(table, revision);
    }
  const stepOf = ({ before, after, beforeOrder, afterOrder, local }: EarlierStep): Step =>
    local
      ? { settings: local.entries ?? [local as SettingsStep['settings'][number]], viewOnly: local.viewOnly === true }
      : { before: versionsOf(before), after: versionsOf(after), beforeOrder, afterOrder };
  const stepsOf = (steps: unknown): Step[] => (isList(steps) ? (steps as EarlierStep[]).map(stepOf) : []);
  return {
    ...{ activeId: typeof activeId === 'string' ? activeId : '', pending: jobs },
    ...{ history: stepsOf(history), future: stepsOf(future) },
  };
}
