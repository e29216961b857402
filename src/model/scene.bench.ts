// What edits of large boards cost. Run on a busy machine the shares still hold: both sides suffer alike.

import { boardL } from '../../tests/board-l.ts';
import { median, report } from '../../tests/measure.ts';
import { board, drawing, item } from '../../tests/small-scene.ts';
import { accepted } from './accepted.ts';
import { apply, type Change, diff, forOthers, restore, reversal, type Shared, shared } from './changes.ts';
import { normalizeLayers } from './layers.ts';
import { marqueeGroups, marqueeSelection } from './marquee.ts';
import { strokePath } from './outlines.ts';
import { withSceneIndex } from './scene-index.ts';
import { validateScene } from './scene-validation.ts';
import { selectionSnapshot, transformSelection } from './selection-transform.ts';

const scene = boardL();
const text = JSON.stringify(scene);
console.log(`Board L: ${(text.length / 1e6).toFixed(1)} million characters`);
const parse = median(() => JSON.parse(text), undefined, 11);
const stringify = median(() => JSON.stringify(scene), undefined, 11);
console.log(`JSON.parse ${parse.toFixed(0)} ms, JSON.stringify ${stringify.toFixed(0)} ms`);

report('Checking board L / JSON.parse of its text', median(() => validateScene(scene)) / parse, 0.5);

let before = shared(scene);
let at = 0;
/**
 * Takes the board as it stands before moving an item, so the difference measured next holds this
 * one move and not those of earlier runs. 997 shares no factor with 5000, so every index comes up
 * before one returns: 997, 1994, 2991, 3988, 4985, 982.
 */
const move = (): void => {
  before = shared(scene, before);
  scene.items[(at = (at + 997) % 5000)]!.x += 5;
};
report(
  'Difference and undo step of one moved item / JSON.stringify of board L',
  median(() => {
    const after = shared(scene, before);
    diff(before, after);
    reversal(before, after);
  }, move) / stringify,
  0.02,
);
// A frame has 16 ms, and most of them are the browser's.
report(
  'Putting the layers of board L in order',
  median(() => normalizeLayers(scene)),
  2,
  ' ms',
);

let now = shared(scene, before);
let undo: readonly Change[] = [];
report(
  'Undo of one moved item on board L',
  median(
    () => reversal(restore(now, undo), now),
    () => {
      move();
      // `move` has put the earlier board into `before`, so `undo` leads from `now` back to it.
      now = shared(scene, before);
      undo = reversal(before, now);
    },
  ),
  4,
  ' ms',
);

const drawings = shared(board({ annotations: Array.from({ length: 50_000 }, (_, at) => drawing(`s${at}`)) }));
let served = shared({ ...scene, annotations: [...drawings.annotations] });
const copying = median(() => Object.freeze([...served.annotations]));
const serve = (what: string, change: (at: number) => Change): void =>
  report(
    `${what} on a live board / copying its list of 50,000 drawings`,
    median(
      () => {
        const { board, changes } = accepted(served, [change(at)]);
        // The next change meets the board that this one left, as on a live board.
        if (changes.length) served = board;
      },
      () => (at = (at + 997) % 5000),
    ) / copying,
    10,
  );
serve('One moved item', (at) => ({ collection: 'items', id: served.items[at]!.id, set: { x: at } }));
serve('One changed drawing', (at) => ({ collection: 'annotations', id: `s${at * 9}`, set: { width: at / 10 + 1 } }));
// `at` stays below 5000, so the highest id is s44991. It takes 5000 runs to come back to a
// drawing, so until then each removal finds one that is still there.
serve('One removed drawing', (at) => ({ collection: 'annotations', id: `s${at * 9}`, remove: true }));

const edits = (count: number): Change[] =>
  Array.from({ length: count }, (_, at) => {
    // 7919 and 50,000 share no factor, so the first 50,000 changes hit different drawings, in
    // scattered order. The last 10,000 of the long list meet the first 10,000 drawings again.
    const id = `s${(at * 7919) % 50_000}`;
    return { collection: 'annotations', id, ...(at % 3 ? { set: { width: at } } : { unset: ['color'] }) };
  });
const [few, many] = [edits(6000), edits(60_000)];
// Ten times the changes: work that grows in step with them gives about 10, work that grows with
// their square about 100.
report(
  '60,000 changes to 50,000 drawings / 6000 changes',
  median(() => apply(drawings, many)) / median(() => apply(drawings, few)),
  12,
);

// Whoever merges them is the service, for which all others wait.
const rowsOf = (words: string): Shared => {
  // Close to the largest checklist allowed: 500 rows, each of 6 × 660 = 3960 characters where the
  // limit is 4000.
  const items = Array.from({ length: 500 }, (_, at) => ({ id: `r${at}`, text: words.repeat(660), checked: false }));
  return shared(board({ items: [item('list', { type: 'note', checklist: { version: 1, items } })] }));
};
const [had, theirs] = [rowsOf('ab ab '), rowsOf('ac ad ')];
/**
 * Written against `had` but merged into `theirs`, where the same 500 rows have other words.
 */
const written = forOthers(had, rowsOf('ab ac '));
report(
  'Two who rewrite 500 rows of repeated words',
  median(() => accepted(theirs, written).board),
  150,
  ' ms',
);

const area = { x: 0, y: 0, w: 60_000, h: 40_000 };
report(
  'Marquee over most of board L',
  median(() => withSceneIndex(scene, () => [marqueeGroups(scene, area), marqueeSelection(scene, area)])),
  8,
  ' ms',
);
const ids = scene.items.slice(0, 500).map(({ id }) => id);
/**
 * Taken once, so each run scales from the same start: an item 100 wide becomes 120 every time, not
 * 144 on the second run.
 */
const chosen = selectionSnapshot(scene, ids, []);
report(
  'Scaling 500 items',
  median(() => transformSelection(scene, chosen, { sx: 1.2, sy: 1.2 })),
  8,
  ' ms',
);
/**
 * Grows by a point between runs, each time as a new array, since points are replaced whole.
 */
let stroke = Array.from({ length: 10_000 }, (_, at) => ({ x: at, y: 50 * Math.sin(at / 9) }));
report(
  'One more point on a stroke of 10,000',
  median(
    () => strokePath(stroke),
    () => (stroke = [...stroke, { x: stroke.length, y: 0 }]),
  ),
  8,
  ' ms',
);
