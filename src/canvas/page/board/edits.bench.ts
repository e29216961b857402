// What a small edit costs on a full board: 5000 items and 50,000 drawings.

import { boardL } from '../../../../tests/board-l.ts';
import { median, report } from '../../../../tests/measure.ts';
import { drawing } from '../../../../tests/small-scene.ts';
import { accepted } from '../../../model/accepted.ts';
import type { Shared } from '../../../model/changes.ts';
import { limits } from '../../../model/scene.ts';
import { loadRest } from '../../../page/later.ts';
import { edit, now, receive } from './edits.ts';
import { undo } from './history.ts';
import { replaceScene, scene } from './scene.ts';

/**
 * Kept 200 below the limit, so the cases that add drawings start with room.
 */
const annotations = Array.from({ length: limits.annotations - 200 }, (_, at) =>
  drawing(`s${at}`, { color: '#b7ee85', opacity: 1, parent: null, baseWidth: null, page: null }),
);
// As it comes from a file.
replaceScene(JSON.parse(JSON.stringify({ ...boardL(), annotations })), 'Board');

/** The board with one more drawing. */
const drawn = (board: Shared): Shared =>
  accepted(board, [{ collection: 'annotations', id: `their ${next()}`, create: drawing(`their ${at}`) }]).board;
let theirs = now();
let at = 0;
/**
 * 997 shares no factor with 5000, so the values pass through all 5000 places before one repeats:
 * 997, 1994, 2991, 3988, 4985, 982. Times 9 they reach 44,991 at most. `drawn` calls this first
 * and reads `at` afterwards, so its two ids match.
 */
const next = (): number => (at = (at + 997) % 5000);
/**
 * The third entry prepares what the work uses up. Once `theirs` has been received it is the
 * standing board itself, and `takeOver` returns at once for it, so it has to be made anew.
 */
const cases: readonly (readonly [name: string, work: () => void, prepare?: () => unknown])[] = [
  ['One moved item', () => edit(() => (scene.items[next()]!.x += 5))],
  ['One changed drawing', () => edit(() => (scene.annotations[next() * 9]!.width += 1))],
  ['One removed drawing', () => edit(() => scene.annotations.splice(next() * 9, 1))],
  ['One more drawing', () => edit(() => scene.annotations.push(drawing(`new ${next()}`)))],
  ['What somebody else drew', () => receive(theirs), () => (theirs = drawn(now()))],
  ['Undo of a moved item', undo, () => edit(() => (scene.items[next()]!.x += 5))],
];
// Those of undo, which a page has long before anybody needs them.
await loadRest();
/**
 * The yardstick: each cost is divided by it, so the figures depend less on the machine's speed.
 */
const stringify = median(() => JSON.stringify(scene), undefined, 11);
for (const [name, work, prepare] of cases)
  report(`${name} on a full board / JSON.stringify of it`, median(work, prepare) / stringify, 0.5);
