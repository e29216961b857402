// Media that come onto the board: files that were chosen, dropped or pasted, and snips.

import pLimit from 'p-limit';
import { sentence } from '../../../bridge/bridge.ts';
import { shortcutAction } from '../../../chrome/page/shortcuts.ts';
import { actions } from '../../../chrome/shortcut-table.ts';
import type { ImportResult } from '../../../media/incoming.ts';
import { idsOf } from '../../../model/ids.ts';
import { isolated } from '../../../model/isolated.ts';
import { requireRoom } from '../../../model/room.ts';
import type { Asset, Item, Point, Size } from '../../../model/scene.ts';
import { openList } from '../../../page/announcement.ts';
import { closePlayer } from '../../../page/elements.ts';
import { holdKeys } from '../../../page/hold-keys.ts';
import { uid } from '../../../page/ids.ts';
import { isWriting } from '../../../page/keyboard.ts';
import { loadable } from '../../../page/loadable.ts';
import { call } from '../../../page/results.ts';
import { toast } from '../../../page/toast.ts';
import { counted } from '../../../text/counted.ts';
import { besideEverything, displaySize, placesAbout } from '../../placing.ts';
import { requireEdit } from '../board/access.ts';
import { addItems, addUnselected } from '../board/add-items.ts';
import { centerPoint } from '../board/camera.ts';
import { prefs } from '../board/preferences.ts';
import { assets, scene, thisBoard } from '../board/scene.ts';
import { selected } from '../board/selection.ts';
import { fitBoard } from '../view/focus.ts';

/** Kinds of items that have a reader of their own (PDFs) answer how large a file is by itself. */
export const readers = openList<(asset: Asset) => Promise<Size> | undefined>();

/** Whoever shares the board asks here whether it can take a medium; the answer fails with the reason why not. */
export const admissions = openList<(asset: Asset) => Promise<unknown> | undefined>();

/** Puts files onto the board, or those that the user then chooses. */
export async function importReferences(paths?: string[], at?: Point, isLeft = selectionLeft()): Promise<void> {
  requireEdit();
  const isHere = thisBoard();
  const result = await call(board.importFiles(paths));
  if (result) await addImported(result, at, isHere, false, isLeft);
}

/** Puts pictures onto the board that were dragged out of a web page, say, and lie in no file. */
export async function importLoose(files: readonly File[], at: Point, isLeft: () => boolean): Promise<void> {
  requireEdit();
  const isHere = thisBoard();
  const kept = files.map(async (file) => call(board.importDropped(new Blob([await file.arrayBuffer()]), file.name)));
  const result: ImportResult = { assets: [], errors: [] };
  for (const one of await Promise.allSettled(kept))
    if (one.status === 'fulfilled') result.assets.push(one.value);
    else result.errors.push(sentence(one.reason));
  await addImported(result, at, isHere, false, isLeft);
}

/** What was selected last because it had arrived. */
let arrived: ReadonlySet<string> | undefined;

/** Answers a question for later, after a wait: has the user selected something since, which the next keys are meant for? */
export function selectionLeft(): () => boolean {
  const then = selected;
  return () => selected.size > 0 && selected !== then && selected !== arrived;
}

/** Keys that may be meant for what is on its way wait for it. Who takes a tool, or has gone on to something else, doesn't. */
export async function holdForImport<T>(coming: Promise<T>): Promise<T> {
  let isElsewhere = false;
  const leave = (): void => void (isElsewhere = true);
  addEventListener('pointerdown', leave, { capture: true, once: true });
  try {
    return await holdKeys(coming, undefined, (event) => !isElsewhere && !isWriting() && !takesTool(event));
  } finally {
    removeEventListener('pointerdown', leave, true);
  }
}

function takesTool(event: KeyboardEvent): boolean {
  const id = shortcutAction(event);
  return id === 'add-note' || actions.some((action) => action.id === id && action.category === 'Tools');
}

/**
 * Places media around a point or the middle of the view, selected and as one step, or right of all there is.
 * `isHere` tells whether the board is still open for which they were asked. Answers whether any could be read.
 */
export async function addImported(
  { assets: arrived, errors }: ImportResult,
  at?: Readonly<Point>,
  isHere = thisBoard(),
  ungrouped = false,
  isLeft = selectionLeft(),
): Promise<boolean> {
  requireRoom(scene, { items: arrived.length });
  for (const asset of arrived) assets.set(asset.id, asset);
  const inLane = pLimit(lanes);
  const admit = admission(arrived);
  const sizeOf = async (asset: Asset): Promise<Size> => {
    await admit(asset);
    return asset.size ?? dimensions(asset);
  };
  const sizes = await Promise.all(arrived.map((asset) => inLane(() => sizeOf(asset)).catch((error: Error) => error)));
  if (!isHere()) throw new Error('Board changed during import.');
  const items: Item[] = [];
  const problems = [...errors];
  for (const [i, size] of sizes.entries())
    if (size instanceof Error) problems.push(size.message);
    else items.push(itemOf(arrived[i]!, displaySize(size)));
  if (items.length) add(items, (ungrouped && besideEverything(scene)) || at || centerPoint(), isLeft());
  if (problems.length) toast(problems.join('\n'), true);
  return items.length > 0;
}

/** What it answers fails, with the reason, for each of them that the board can't take. */
export function admission(arrived: readonly Asset[]): (asset: Asset) => Promise<void> {
  const there = new Set(scene.items.flatMap(({ assetId }) => assetId ?? []));
  const refused = call(board.beyondRoom([...there], [...idsOf(arrived)]));
  return async (asset) => {
    const reason = (await refused)[asset.id];
    if (reason) throw new Error(reason);
    for (const admit of admissions) await admit(asset);
  };
}

function add(items: Item[], center: Readonly<Point>, isLeft: boolean): void {
  const isFirst = !scene.items.length;
  for (const [i, place] of placesAbout(center, items, prefs).entries()) Object.assign(items[i]!, place);
  if (isLeft) addUnselected(items);
  else {
    addItems(...items);
    arrived = selected;
  }
  if (isFirst && items.length > 1) fitBoard();
  toast(`${counted(items.length, 'reference')} added`);
}

const itemOf = ({ id, name, type }: Asset, size: Size): Item => ({
  id: uid(),
  assetId: id,
  name,
  type,
  ...size,
  ...(type === 'pdf' && { page: 1 }),
  locked: false,
  ...(type === 'video' && { playback: { paused: true, muted: true, loop: false, time: 0, volume: 1 } }),
  x: 0,
  y: 0,
});

/** As many at a time as the browser loads from one host: more would spend their time waiting, and run out of it. */
export const lanes = 6;

/** How large a medium is by itself. Fails, with the reason, if it can't be shown. */
export async function dimensions(asset: Asset): Promise<Size> {
  if (asset.type === 'file') return { w: 320, h: 160 };
  if (asset.type === 'audio') return { w: 420, h: 110 };
  for (const reader of readers) {
    const size = reader(asset);
    if (size) return inTime(size, asset);
  }
  if (asset.type === 'image') {
    const image = new Image();
    await loaded(image, 'load', asset);
    return sized(image.naturalWidth, image.naturalHeight);
  }
  const video = document.createElement('video');
  video.preload = 'metadata';
  try {
    await loaded(video, 'loadedmetadata', asset);
    return sized(video.videoWidth, video.videoHeight);
  } finally {
    closePlayer(video);
  }
}

const sized = (w: number, h: number): Size => ({ w: w || 480, h: h || 300 });

const loaded = (media: HTMLImageElement | HTMLVideoElement, news: string, asset: Asset): Promise<unknown> =>
  inTime(
    new Promise((resolve, reject) => {
      media.addEventListener(news, resolve);
      media.addEventListener('error', () =>
        reject(new Error(`Could not read ${isolated(asset.name)}. Try a common image format, H.264 MP4, or WebM.`)),
      );
      media.src = loadable(asset.url);
    }),
    asset,
  );

const patience = 20_000;
/** After so long, and then again and again, the user reads what it is that takes its time. */
const [silence, repeated] = [1000, 3000];

async function inTime<T>(reading: Promise<T>, { name }: Asset): Promise<T> {
  let timer = 0;
  const say = (): void => {
    toast(`Reading ${isolated(name)}…`);
    saying = window.setTimeout(say, repeated);
  };
  let saying = window.setTimeout(say, silence);
  const late = new Promise<never>((_, reject) => {
    timer = window.setTimeout(() => reject(new Error(`Timed out reading ${isolated(name)}.`)), patience);
  });
  try {
    return await Promise.race([reading, late]);
  } finally {
    clearTimeout(timer);
    clearTimeout(saying);
  }
}
