// Puts a board that the core has read in the place of the one that shows.

import type { BoardLoad } from '../../../boards/board-files.ts';
import type { Camera, Scene } from '../../../model/scene.ts';
import { uid } from '../../../page/ids.ts';
import { setAccess, setOpening } from '../board/access.ts';
import { applyCamera } from '../board/camera.ts';
import { assets, replaceScene } from '../board/scene.ts';

export function loadScene(result: BoardLoad): void {
  replaceScene(upToDate(result.scene), result.name, () => {
    for (const asset of result.assets) assets.set(asset.id, asset);
    setAccess(result.cloud ? result.access : undefined);
    setOpening(false);
  });
  applyCamera();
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
