// What the assistant knows of the board's tables, and which of them it saw.

import { sentence } from '../../../bridge/bridge.ts';
import type { StoredTable } from '../../changes/requests.ts';
import { holds, readonlyTypes } from '../../field-types.ts';
import { withCalculationCache } from '../../formulas/calculation-scope.ts';
import type { Table } from '../../table.ts';
import { storedViews } from '../../views/saved-views.ts';
import { display } from '../cells/display.ts';
import { place, state, workspace } from '../state/tables.ts';
import { readTemplates } from '../templates/library.ts';

/** The open table as the assistant saw it. It may change nothing once that isn't so any more. */
export type TableIdentity = {
  readonly id: string;
  readonly tableId: string;
  readonly revision: number;
  readonly known?: KnownTables;
};

/** What the assistant's model has seen. */
export type KnownTables = {
  /** The table that was open when it was last told of any: it means that one where it names none. */
  readonly open: string | undefined;
  /** The table that was open when it was last told of the record, field or table with this id. */
  seen(id: string): StoredTable | undefined;
  /** It has made this change itself. */
  learn(before: StoredTable, after: StoredTable): void;
};

export const tableIdentity = (): TableIdentity => ({
  id: place?.key ?? '',
  tableId: state?.tableId ?? '',
  revision: state?.revision ?? -1,
});

export function assistantTableContext() {
  const { catalog, access, members, table } = state ?? {};
  const data = {
    ...{ enabled: !!place, access, members, workPolicy: state?.workPolicy },
    ...{ referenceSources: catalog?.referenceSources ?? [], activeTableId: state?.tableId },
    ...{ tables: catalog?.tables ?? [], draft: unfitDraft() },
    ...templatesOf(state?.me),
    table: table && withCalculationCache(() => seen(table)),
  };
  return { identity: tableIdentity(), data };
}

/** The account's library, or why it can't be read. */
function templatesOf(userId: string | undefined) {
  try {
    return { templates: userId === undefined ? [] : readTemplates(userId) };
  } catch (error) {
    return { templates: [], templateLibraryError: sentence(error) };
  }
}

/** What could not be stored, which the assistant may put right. */
function unfitDraft() {
  const [first, ...others] = workspace?.status.unfit ?? [];
  if (!first) return undefined;
  const tables = [first, ...others].map(({ place, words, reason }, at) => ({
    id: `${at}`,
    name: place,
    words,
    reason,
  }));
  return { error: first.reason, tables };
}

/** The table with what its calculated cells show. */
function seen({ id, name, timeZone, columns, sections = [], savedViews, rows }: Table) {
  const shown = columns.filter(({ type }) => readonlyTypes.has(type) || holds(type) === 'records');
  const computed = (row: (typeof rows)[number]) =>
    Object.fromEntries(shown.map((column) => [column.id, display(row, column)]));
  return {
    ...{ id, name, timeZone, columns, sections, savedViews: storedViews(savedViews) },
    rows: rows.map((row) => ({ ...row, computed: computed(row) })),
  };
}
