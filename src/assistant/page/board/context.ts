// What the assistant is told of the open board, and which state of it that was.

import { revision, standing } from '../../../canvas/page/board/edits.ts';
import { scene, sceneName } from '../../../canvas/page/board/scene.ts';
import { groupSelection, selected, selectedAnnotations } from '../../../canvas/page/board/selection.ts';
import { liveBoard } from '../../../cloud/page/live-entry.ts';
import type { Fields } from '../../../model/reading.ts';
import type { Scene } from '../../../model/scene.ts';
import { assistantTables } from '../../../tables/page/panel.ts';
import { type BoardContext, boardContext } from '../../plan/board-context.ts';
import type { PlanIdentity } from '../../plan/identity.ts';

export const boardKey = (): string => liveBoard() ?? scene.colorLibraryId;

export type BoardLook = { identity: PlanIdentity; data: Fields };

/** The board's name alone, or also its tables, or everything. */
export async function lookAtBoard(only?: 'name' | 'tables'): Promise<BoardLook> {
  const tables = only === 'name' ? undefined : await assistantTables();
  const table = tables?.context();
  const identity = { scene, revision, boardKey: boardKey(), table: table?.identity, snapshot: standing() };
  const data = { boardName: sceneName, table: table?.data, ...(only ? {} : objects()) };
  return { identity, data };
}

let last: { of: Scene; at: number; context: BoardContext } | undefined;

/** Nothing is read again as long as nothing has changed. */
function objects(): BoardContext {
  if (last?.of !== scene || last.at !== revision)
    last = { of: scene, at: revision, context: boardContext(scene, [], [], []) };
  return {
    ...last.context,
    selected: [...selected],
    selectedGroups: [...groupSelection],
    selectedAnnotations: [...selectedAnnotations],
  };
}
