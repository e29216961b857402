// The parts of the board's page, in the order in which they are put in place: lower ones first, since
// announcements are heard in that order.

import { installGestures } from './gestures/gesture.ts';
import { begin } from './gestures/order.ts';
import { image } from './kinds/image.ts';
import { installItems, kinds } from './view/items.ts';
import { installMarks } from './view/marks.ts';
import { installWorld, viewportElement } from './view/world.ts';

export function start(): void {
  installWorld();
  installItems();
  kinds.add(image);
  installMarks();
  installGestures(viewportElement(), begin);
}
