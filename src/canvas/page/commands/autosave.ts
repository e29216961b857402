// The board saves itself a moment after the first change since the last time. A save that fails is tried again, ever
// more seldom, until one succeeds; the user hears of it once.

import type { SentDrawings } from '../../../boards/board-files.ts';
import type { Item, Scene } from '../../../model/scene.ts';
import { announcement, openList } from '../../../page/announcement.ts';
import { inSlices, neverChanging, stretchesOf } from '../../../page/json-in-slices.ts';
import { call } from '../../../page/results.ts';
import { toast } from '../../../page/toast.ts';
import { opening, sceneAccess, uploads } from '../board/access.ts';
import { cameraToKeep } from '../board/camera.ts';
import { beforeComparing, boardClean, boardMarked, dirty, markSaved, now, revision, saveSoon } from '../board/edits.ts';
import { boardLeaves, isAwaited, scene, thisBoard } from '../board/scene.ts';
import { typing } from '../text/typing.ts';

/** Whoever is in the middle of changing the board (a gesture) has the save wait. */
export const unfinished = openList<() => boolean>();

let timer = 0;
let flight: Promise<void> | undefined;
/** How many saves in a row have failed. */
let failures = 0;
/** The timer is there to try again, or for a file that is behind, and may wait for minutes. */
let isRetry = false;
/** What the core has been told of changes since all was saved. */
let told: boolean | 'view' = false;
let isReported = false;

/** Why the last save failed, until one succeeds. */
export let problem: string | undefined;
export const problemChanged = announcement();

function setProblem(sentence?: string): void {
  if (!sentence) {
    failures = 0;
    isReported = false;
  }
  if (problem === sentence) return;
  problem = sentence;
  problemChanged.tell();
}

export function installAutosave(): void {
  // The core ignores what a page sends of a board until it has heard this.
  board.dirty(false);
  const tell = (news: true | 'view'): void => {
    if (told !== true && told !== news) board.dirty((told = news));
  };
  boardMarked.hear((news) => {
    tell(news);
    // Even if the board's own file can't be written, what is new can still go into the recovery copy.
    if (isRetry && !sceneAccess) cancelAutosave();
    scheduleAutosave();
  });
  boardClean.hear(() => {
    // The user has saved it, perhaps elsewhere.
    if (isRetry) cancelAutosave();
    setProblem();
    // It would take this for the next board's word.
    if (!opening) board.dirty((told = false));
  });
  saveSoon.hear(() => {
    // A team board has nobody's view.
    if (sceneAccess) return;
    tell('view');
    scheduleAutosave();
  });
  boardLeaves.hear(() => {
    cancelAutosave();
    flight = undefined;
    written = [];
    setProblem();
  });
}

/** Later changes don't put the save off, or steady work would never be saved. */
export function scheduleAutosave(delay = sceneAccess ? 12_000 : 1800): void {
  timer ||= window.setTimeout(saveInTime, delay);
}

export function cancelAutosave(): void {
  clearTimeout(timer);
  timer = 0;
  isRetry = false;
}

async function saveInTime(): Promise<void> {
  cancelAutosave();
  try {
    await autosave();
  } catch (error) {
    if (isReported) return;
    isReported = true;
    const { message } = error as Error;
    toast(uploads() ? 'Saved changes are waiting to upload. Retrying automatically.' : message, true);
  }
}

/** Saves what there is. Fails with the sentence of the save. */
export async function autosave(): Promise<void> {
  while (flight) {
    // Its own caller hears how it failed.
    await flight.catch(() => {});
    if (!dirty) return;
  }
  const mine = saveAutomatic();
  flight = mine;
  try {
    await mine;
  } finally {
    if (flight === mine) flight = undefined;
  }
}

/**
 * Saves until nothing new has come meanwhile, such as posters while a large board is being saved. Answers whether all is
 * saved.
 */
export async function saveAll(): Promise<boolean> {
  for (let tries = 0; tries < 3 && (dirty || !tries); tries++) await autosave();
  return !dirty;
}

async function saveAutomatic(): Promise<void> {
  // A board that is about to go has been saved; one that stays after all is saved later.
  if (opening || [...unfinished].some((isUnfinished) => isUnfinished())) {
    scheduleAutosave();
    return;
  }
  const isHere = thisBoard();
  const saving = revision;
  let again: number | undefined;
  try {
    const text = await newText();
    if (!isHere()) return;
    // What hasn't changed, the core may not even read.
    const isNew = !!told;
    const saved = await call(board.autosave(text.scene, text.drawings));
    written = (isNew && text.stretches) || [];
    again = 'again' in saved ? saved.again : undefined;
  } catch (error) {
    written = [];
    // An unchanged board may well come from a disk that can't be written.
    if (!isHere() || !dirty) return;
    if (opening) return scheduleAutosave();
    isRetry ||= !timer;
    scheduleAutosave(Math.min(120_000, 15_000 * 2 ** failures));
    failures++;
    setProblem((error as Error).message);
    throw error;
  }
  if (!isHere()) return;
  setProblem();
  if (!markSaved(saving)) return scheduleAutosave();
  if (!again) return;
  isRetry ||= !timer;
  scheduleAutosave(again);
}

/** The drawings of the last autosave, which the core still has. */
let written: readonly Blob[] = [];

type NewText = { scene: Scene; drawings?: SentDrawings[]; stretches?: Blob[] };

/** The board's text without the drawings that the core knows. Team boards are sent whole, and others if they have few. */
async function newText(): Promise<NewText> {
  const board = snapshot();
  const { annotations, ...rest } = board;
  const stretches = sceneAccess ? undefined : await stretchesOf(annotations as Scene['annotations']);
  if (!stretches) return { scene: await inSlices<Scene>(board) };
  const places = new Map(written.map((stretch, at) => [stretch, at]));
  const scene = await inSlices<Blob>({ ...rest, annotations: [] });
  const drawings = stretches.map((stretch): SentDrawings => {
    const last = places.get(stretch);
    return last === undefined ? { bytes: stretch.size } : { last };
  });
  const added = stretches.filter((stretch) => !places.has(stretch));
  return { scene: new Blob([scene, ...added]) as unknown as Scene, drawings, stretches };
}

/** The board with all that belongs to it, half-typed texts too. Later edits don't change it. */
export function snapshot(): Readonly<Record<string, unknown>> {
  for (const write of beforeComparing) write();
  const { items, annotations, ...rest } = now();
  // A file has room only for whole media. What is still on its way to this computer is saved once it is here.
  const awaited = new Set(sceneAccess ? [] : items.filter(isAwaited).map(({ id }) => id));
  const text = typing?.isNew && typing.record.text?.trim() ? [{ ...typing.record }] : [];
  return {
    // What a later version has added to boards stays on them.
    ...scene,
    ...rest,
    items: neverChanging(items.map((item, at) => withOwn(item, scene.items[at]!)).filter(({ id }) => !awaited.has(id))),
    annotations: neverChanging([...annotations.filter(({ parent }) => !awaited.has(parent ?? '')), ...text]),
    camera: cameraToKeep(),
  };
}

/** Items with what this computer alone keeps of them. As long as all of that stays the same, so does the record. */
const whole = new WeakMap<Readonly<Item>, Readonly<Item>>();

function withOwn(item: Readonly<Item>, { page, playback, thumbnail }: Item): Readonly<Item> {
  if (!page && !playback && !thumbnail) return item;
  const last = whole.get(item);
  if (last && last.page === page && last.playback === playback && last.thumbnail === thumbnail) return last;
  const next = { ...item, page, playback, thumbnail } as Item;
  whole.set(item, next);
  return next;
}
