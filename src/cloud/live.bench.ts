// What a page has to do for others on a full board, of 5000 items and 50,000 drawings, beside what an edit costs it
// anyway.

import { boardL } from '../../tests/board-l.ts';
import { median, report } from '../../tests/measure.ts';
import { drawing } from '../../tests/small-scene.ts';
import { edit, receive, standing } from '../canvas/page/board/edits.ts';
import { replaceScene, scene } from '../canvas/page/board/scene.ts';
import { accepted } from '../model/accepted.ts';
import type { Change } from '../model/changes.ts';
import { limits } from '../model/scene.ts';
import { heard, type Live, merged, opened, unsent } from './live.ts';

/**
 * Ends 200 below the limit, which leaves room for the drawings that `draw` adds.
 */
const annotations = Array.from({ length: limits.annotations - 200 }, (_, at) =>
  drawing(`s${at}`, { color: '#b7ee85', opacity: 1 }),
);
replaceScene(JSON.parse(JSON.stringify({ ...boardL(), annotations })), 'Board');

let live: Live = opened(standing(), 1);
let answer: Parameters<typeof heard>[1];
let count = 0;
/**
 * 997 and 5000 have no common divisor, so all 5000 places come up before one repeats: 997, 1994,
 * 2991, 3988, 4985, 982.
 */
const next = (): number => (count = (count + 997) % 5000);
const move = (): void => edit(() => (scene.items[next()]!.x += 5));
const draw = (): void => edit(() => scene.annotations.push(drawing(`new ${next()}`)));

const tell = (): void => {
  live = unsent(live, standing(), `${next()}`);
};
/** What the service says to these changes, as it comes from there. */
const carryOut = (changes: readonly Change[]): void => {
  // The detour through JSON gives new objects, so that no comparison gets cheaper because both
  // sides hold the same ones.
  const effect = JSON.parse(JSON.stringify(accepted(live.board, changes).changes));
  const ackIds = live.pending.map(({ id }) => id);
  // `since` is the revision that the page knows, so the answer follows on without a gap.
  answer = { revision: live.revision + 1, since: live.revision, changes: effect, ackIds };
};
const carryOutMine = (): void => carryOut(live.pending.flatMap((list) => list.changes));
const take = (): void => {
  const mine = standing();
  const joined = merged(heard(live, answer)!, mine);
  live = joined.live;
  // The page receives a board only if merging has led to another one than its own.
  if (joined.board !== mine) receive(joined.board);
};
const settle = (): void => {
  tell();
  carryOutMine();
  take();
};

for (const [name, work] of [
  ['a moved item', move],
  ['a new drawing', draw],
] as const) {
  const plain = median(work);
  // Settles before the work, so that `tell` finds this one change and nothing left from the round
  // before.
  const once = () => {
    settle();
    work();
  };
  report(`Telling of ${name} / making it`, median(tell, once) / plain, 0.2);
  const told = () => {
    once();
    tell();
    carryOutMine();
  };
  report(`The answer to ${name} / making it`, median(take, told) / plain, 1.5);
}
// Nothing of its own is pending after this, so the answers below acknowledge nothing and bring a
// foreign change alone.
settle();
const theirs = () => carryOut([{ collection: 'items', id: scene.items[7]!.id, set: { x: next() } }]);
report('An item that somebody else moves / moving one', median(take, theirs) / median(move), 0.5);
