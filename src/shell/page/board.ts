// Where the board's page begins.

import '../../chrome/page/image-surfaces.ts';
import { painted } from '../../page/frames.ts';
import { loadAtRest } from '../../page/later.ts';
import { start } from './start.ts';

const waiting = new AbortController();

function begin(): void {
  if (waiting.signal.aborted) return;
  waiting.abort();
  start();
  loadAtRest();
}

// The first picture is the markup alone. On a slow computer it may show already.
if (performance.getEntriesByType('paint').length) begin();
else {
  // What the user does before that is heard by a page that has begun.
  for (const type of ['pointerdown', 'keydown'])
    addEventListener(type, begin, { capture: true, signal: waiting.signal });
  void painted().then(begin);
}
