// Puts a board that the core has read in the place of the one that shows.

import type { BoardLoad } from '../../../boards/board-files.ts';
import { makesStills } from '../../../media/page/small-stills.ts';
import { packed } from '../../../model/points.ts';
import type { Annotation, Camera, Scene } from '../../../model/scene.ts';
import { type Shared, shared } from '../../../model/shared.ts';
import { announcement } from '../../../page/announcement.ts';
import { painted } from '../../../page/frames.ts';
import { uid } from '../../../page/ids.ts';
import { call, run } from '../../../page/results.ts';
import { boardSettled, setAccess, setOpening } from '../board/access.ts';
import { applyCamera, camera } from '../board/camera.ts';
import { dirty, markChanged, markSaved, takeDrawings } from '../board/edits.ts';
import { assets, replaceScene, setPlace, thisBoard } from '../board/scene.ts';
import { fitBoard } from '../view/focus.ts';
import { withView } from './own-view.ts';
import { beforeSaving } from './settle.ts';

/** A live team board has arrived: `scene` is how the online service has it. */
export type LiveArrival = { id: string; revision: number; scene: Shared };
export const liveLoaded = announcement<LiveArrival>();

/** `view`: how the user looks at it already. To him it is the board that shows, and what is on its way there still comes. */
export function loadScene(result: BoardLoad, view?: Camera): void {
  pack(result.scene.annotations);
  const live = result.cloud && result.liveCanvas && { id: result.boardId, revision: result.canvasRevision ?? 0 };
  // What is put right on the way in has to be told to the others.
  const scene = live && shared(result.scene);
  // Before it goes, the last board has its own view kept.
  const next = upToDate({ ...result.scene, ...(view && { camera: view }) });
  replaceScene(
    next,
    result.name,
    () => {
      next.items = withView(result.boardId, next.items);
      assets.clear();
      for (const asset of result.assets) assets.set(asset.id, asset);
      setPlace(!!result.hasPlace);
      if (result.cloud) setAccess(result.access, result.boardId);
      else setAccess(undefined);
      setOpening(!!result.drawings, 'drawings');
      setOpening(false);
    },
    !!view,
  );
  // Where each member looks isn't part of a live board, nor of a copy of it: the first time, all of it is seen.
  const { x, y, z } = camera();
  const isCopy = result.recovery === 'local' && !x && !y && z === 1;
  if (!view && (live || isCopy)) fitBoard();
  else applyCamera();
  if (live && scene) liveLoaded.tell({ ...live, scene });
  filling = result.drawings ? run(fill)(result.drawings) : undefined;
}

/** Under way while the board waits for its drawings. Until then it is still opening: neither edited nor saved. */
let filling: Promise<unknown> | undefined;
/** Resolves when all of the board is there. */
export const loaded = async (): Promise<void> => void (await filling);
beforeSaving.add(loaded);

/** Thousands of drawings would hold up the pictures, so they come after them and let everything else pass. */
async function fill(load: string): Promise<void> {
  const isHere = thisBoard();
  const drawings = await allDrawings(load).catch((error: Error) => error);
  // The core has nothing more of this board once it has read the next one.
  await boardSettled();
  if (!isHere()) return;
  if (drawings instanceof Error) throw drawings;
  takeDrawings(drawings);
  setOpening(false, 'drawings');
  // The core waits for this word before it takes a save. A poster, for one, may have come meanwhile.
  const isMarked = dirty;
  markSaved();
  if (isMarked) markChanged();
}

/** In milliseconds. Pictures on a slow drive don't keep the drawings away. */
const patience = 1000;

/** Resolves when the pictures in view have come: the core, which brings both, has time for them alone until then. */
async function picturesShown(): Promise<void> {
  const end = performance.now() + patience;
  const pictures = document.getElementById('items')!.getElementsByTagName('img');
  const isComing = ({ src, loading, complete }: HTMLImageElement): boolean => !!src && loading !== 'lazy' && !complete;
  do await painted();
  while (performance.now() < end && (makesStills() || [...pictures].some(isComing)));
}

async function allDrawings(load: string): Promise<Annotation[]> {
  const drawings: Annotation[] = [];
  await picturesShown();
  for (;;) {
    await scheduler.postTask(() => {}, { priority: 'background' });
    const next = await call(board.nextDrawings(load));
    if (!next) return drawings;
    pack(next);
    drawings.push(...next);
  }
}

function pack(drawings: readonly Annotation[] = []): void {
  for (const drawing of drawings) drawing.points = packed(drawing.points);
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
