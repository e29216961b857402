// The check of a board lets any value pass where a record has only a text or a number to show. Everything that shows or
// edits records relies on these.

import { isWithinSides } from './picture-sides.ts';
import { isText } from './reading.ts';
import type { Item, Scene } from './scene.ts';

const texts = ['color', 'textRole', 'reviewSource', 'description', 'owner', 'assetId', 'parent', 'groupId'];
const numbers = ['page', 'baseWidth', 'thumbnailVersion'];

/** Answers a foreign board as one that can be edited: what isn't of its kind is read as text, or as if it weren't there. */
export function readValues(scene: Scene): Scene {
  const { items, annotations, groups, layers } = scene;
  for (const item of items) {
    item.name = asText(item.name);
    if (item.playback !== undefined && !hasNumbers(item.playback)) delete item.playback;
    // Some hundred bytes can stand for gigabytes of pixels. The board makes another one.
    if (item.thumbnail && !isWithinSides(item.thumbnail)) delete item.thumbnail;
    readTimes(item);
  }
  for (const record of [...items, ...annotations]) if (record.text !== undefined) record.text = asText(record.text);
  for (const record of [...items, ...annotations, ...(groups ?? []), ...(layers ?? [])]) {
    keep(record, texts, isText);
    keep(record, numbers, isNumber);
  }
  keep(scene, ['colorLibraryId'], isText);
  return scene;
}

function keep(record: object, names: readonly string[], isRight: (value: unknown) => boolean): void {
  const fields = record as Record<string, unknown>;
  for (const name of names) if (fields[name] != null && !isRight(fields[name])) delete fields[name];
}

/** Comments of one time are sorted by when they were written. */
function readTimes({ type, reviewComments, videoComments }: Item): void {
  for (const comment of (type === 'image' ? reviewComments : videoComments) ?? [])
    for (const said of [comment, ...(comment.replies ?? [])])
      if (Object(said.created) === said.created) Object.assign(said, { created: 0 });
}

const isNumber = (value: unknown): boolean => typeof value === 'number';
const hasNumbers = (playback: Item['playback'] | null): boolean =>
  isNumber(playback?.time) && isNumber(playback?.volume);

const asText = (value: unknown): string =>
  typeof value === 'string' ? value : typeof value === 'number' || typeof value === 'boolean' ? String(value) : '';
