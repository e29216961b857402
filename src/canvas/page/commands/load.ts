// Puts a board that the core has read in the place of the one that shows.

import type { BoardLoad } from '../../../boards/board-files.ts';
import type { Camera, Scene } from '../../../model/scene.ts';
import { type Shared, shared } from '../../../model/shared.ts';
import { announcement } from '../../../page/announcement.ts';
import { uid } from '../../../page/ids.ts';
import { setAccess, setOpening } from '../board/access.ts';
import { applyCamera } from '../board/camera.ts';
import { assets, replaceScene } from '../board/scene.ts';
import { fitBoard } from '../view/focus.ts';

/** A live team board has arrived: `scene` is how the online service has it. */
export type LiveArrival = { id: string; revision: number; scene: Shared };
export const liveLoaded = announcement<LiveArrival>();

/** `view`: how the user looks at it already. */
export function loadScene(result: BoardLoad, view?: Camera): void {
  const live = result.cloud && result.liveCanvas && { id: result.boardId, revision: result.canvasRevision ?? 0 };
  // What is put right on the way in has to be told to the others.
  const scene = live && shared(result.scene);
  replaceScene(upToDate({ ...result.scene, ...(view && { camera: view }) }), result.name, () => {
    for (const asset of result.assets) assets.set(asset.id, asset);
    if (result.cloud) setAccess(result.access, result.boardId);
    else setAccess(undefined);
    setOpening(false);
  });
  // Where each member looks isn't part of a live board: the first time, all of it is seen.
  if (live && !view) fitBoard();
  else applyCamera();
  if (live && scene) liveLoaded.tell({ ...live, scene });
}

/** Scenes of earlier versions lack some of what the board relies on. */
function upToDate(scene: Partial<Scene>): Scene {
  return {
    ...scene,
    colorLibraryId: scene.colorLibraryId || uid(),
    version: 1,
    items: scene.items ?? [],
    annotations: scene.annotations ?? [],
    groups: scene.groups ?? [],
    layers: scene.layers ?? [],
    camera: isUsable(scene.camera) ? scene.camera : { x: 0, y: 0, z: 1 },
  };
}

const isUsable = (camera?: Camera): camera is Camera =>
  !!camera && [camera.x, camera.y, camera.z].every(Number.isFinite) && camera.z > 0;
