// All that the assistant does with the tables of the open board.

import { prepare, state } from '../state/tables.ts';
import { assistantTableContext } from './context.ts';
import { applyTableAssistant, undoAssistant } from './edits.ts';

export async function tablesForAssistant() {
  await prepare();
  return {
    context: assistantTableContext,
    apply: applyTableAssistant,
    undo: undoAssistant,
    /** Differs once anybody has changed something. */
    signature: (): unknown => [state?.catalog, state?.table],
  };
}
