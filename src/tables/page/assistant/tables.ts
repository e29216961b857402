// All that the assistant does with the tables of the open board.

import { place, prepare, state } from '../state/tables.ts';
import { assistantTableContext, tableIdentity } from './context.ts';
import { applyTableAssistant, undoAssistant } from './edits.ts';

export async function tablesForAssistant() {
  await prepare();
  return {
    identity: tableIdentity,
    /** The open table, which never changes in place. */
    seen: () => state?.table ?? undefined,
    /** All that a model is told of them. Calculated fields take their time. */
    context: () => assistantTableContext().data,
    summary() {
      const { catalog, tableId: id, table } = state ?? {};
      const counts = table && { name: table.name, rows: table.rows.length, columns: table.columns.length };
      return { enabled: !!place, id, tables: catalog?.tables ?? [], ...counts };
    },
    apply: applyTableAssistant,
    undo: undoAssistant,
    /** Differs once anybody has changed something. */
    signature: (): unknown => [state?.catalog, state?.table],
  };
}
