// What the assistant is told of the open board, and which state of it that was.

import { isViewer, sceneAccess } from '../../../canvas/page/board/access.ts';
import { revision, standing } from '../../../canvas/page/board/edits.ts';
import { scene, sceneName } from '../../../canvas/page/board/scene.ts';
import { groupSelection, selected, selectedAnnotations } from '../../../canvas/page/board/selection.ts';
import { liveBoard } from '../../../cloud/page/live-entry.ts';
import type { Fields } from '../../../model/reading.ts';
import type { Scene } from '../../../model/scene.ts';
import { uid } from '../../../page/ids.ts';
import { assistantTables } from '../../../tables/page/panel.ts';
import type { Look } from '../../native.ts';
import { type BoardContext, boardContext } from '../../plan/board-context.ts';
import type { PlanIdentity } from '../../plan/identity.ts';

export const boardKey = (): string => liveBoard() ?? scene.colorLibraryId;

export type BoardLook = {
  identity: PlanIdentity;
  data: Fields /** Names the objects as they are now. */;
  state: string;
};

/** Where this page names its states of the board, no other page does so. */
const page = uid();

/** The board's name alone, or also its tables, or everything: without the objects, if these are the ones known as `known`. */
export async function lookAtBoard({ only, known }: Look = {}): Promise<BoardLook> {
  const tables = await assistantTables();
  const identity = { scene, revision, boardKey: boardKey(), table: tables?.identity(), snapshot: standing() };
  const state = `${page} ${revision}`;
  const data = {
    ...{ boardName: sceneName, access: isViewer() ? 'viewer' : sceneAccess },
    ...(only !== 'name' && { table: tables?.context() }),
    ...(!only && { ...(state !== known && objects()), ...selection() }),
  };
  return { identity, data, state };
}

let last: { of: Scene; at: number; context: BoardContext } | undefined;

/** Nothing is read again as long as nothing has changed. */
function objects(): BoardContext {
  if (last?.of !== scene || last.at !== revision)
    last = { of: scene, at: revision, context: boardContext(scene, [], [], []) };
  return last.context;
}

const selection = () => ({
  selected: [...selected],
  selectedGroups: [...groupSelection],
  selectedAnnotations: [...selectedAnnotations],
});
