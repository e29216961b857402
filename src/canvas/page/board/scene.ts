// The open board. There is exactly one, so nothing passes a context around; only `replaceScene` puts
// another in its place.

import type { Asset, Item, Scene } from '../../../model/scene.ts';
import { announcement } from '../../../page/announcement.ts';
import { boardDialogsEnd } from '../../../page/dialog.ts';
import { uid } from '../../../page/ids.ts';

export const emptyScene = (): Scene => ({
  colorLibraryId: uid(),
  version: 1,
  items: [],
  annotations: [],
  groups: [],
  layers: [],
  camera: { x: 0, y: 0, z: 1 },
});

export let scene: Scene = emptyScene();
export let sceneName = 'Untitled board';
/** Without one, saving asks for its name. */
export let hasPlace = false;
export const setPlace = (has: boolean): void => void (hasPlace = has);

/** Media known to this page, by asset id. Each board that is opened brings all that it needs. */
export const assets = new Map<string, Asset>();

/** Is its file still on its way to this computer? */
export const isAwaited = ({ assetId }: Pick<Item, 'assetId'>): boolean =>
  (assets.get(assetId ?? '')?.availability ?? 'ready') !== 'ready';

/** Told before the board is replaced: whoever holds a gesture, an open editor or a timer lets go of it. */
export const boardLeaves = announcement();
/** Told when another board has taken its place. */
export const boardLoaded = announcement();
export const nameChanged = announcement();

let board = 0;

/** Answers a question for later, after a wait: is the board that is open now still the same? */
export function thisBoard(): () => boolean {
  const then = board;
  return () => then === board;
}

/**
 * Puts another board in place of this one. `settle` runs when it is there and before anyone hears of it. `isSame`: it only lies
 * elsewhere.
 */
export function replaceScene(next: Scene, name: string, settle?: () => void, isSame = false): void {
  boardLeaves.tell();
  boardDialogsEnd.tell();
  if (!isSame) board++;
  scene = next;
  sceneName = name;
  hasPlace = false;
  settle?.();
  boardLoaded.tell();
}

export function renameBoard(name: string): void {
  sceneName = name;
  nameChanged.tell();
}
