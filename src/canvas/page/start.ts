// The parts of the board's page, in the order in which they are put in place: lower ones first, since
// announcements are heard in that order.

import { installGestures } from './gestures/gesture.ts';
import { begin } from './gestures/order.ts';
import { installItems } from './view/items.ts';
import { installWorld, viewportElement } from './view/world.ts';

export function start(): void {
  installWorld();
  installItems();
  installGestures(viewportElement(), begin);
}
