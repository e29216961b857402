// Where the board's page begins.

import '../../chrome/page/image-surfaces.ts';
import { painted } from '../../page/frames.ts';
import { loadAtRest } from '../../page/later.ts';
import { start } from './start.ts';

function begin(): void {
  start();
  loadAtRest();
}

// The first picture is the markup alone. On a slow computer it may show already.
if (performance.getEntriesByType('paint').length) begin();
else void painted().then(begin);
