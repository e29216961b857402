// What a model's search of the largest board costs.

import { median, report } from '../../tests/measure.ts';
import { board, drawing } from '../../tests/small-scene.ts';
import { queryBoard } from './board-query.ts';
import { boardContext } from './plan/board-context.ts';

/**
 * The running number fills the last group of the id, so at 41 it ends in 000000000041 and no two
 * drawings share one.
 */
const annotations = Array.from({ length: 50_000 }, (_, at) =>
  drawing(`c0ffee00-0000-4000-8000-${String(at).padStart(12, '0')}`, { color: '#b7ee85', opacity: 1, parent: null }),
);
/**
 * Built outside the measured function, so that the time is of the search alone.
 */
const context = boardContext(board({ annotations }), [], [], []);
report(
  'A search for a word over 50,000 drawings',
  median(() => queryBoard(context, { collection: 'annotations', query: 'harbour' })),
  60,
  ' ms',
);
