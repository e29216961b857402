// Tab leads from cell to cell, also from what has opened beside one. The browser would go on with the buttons behind the table.

import { leaveCell } from '../grid/keys.ts';

/** Beyond the last field or button of `element`, which stands beside a cell, Tab closes it and goes to the next cell. */
export function leaveByTab(element: HTMLElement, close: () => void): void {
  element.addEventListener('keydown', (event) => {
    const { key, shiftKey, target } = event;
    if (key !== 'Tab' || event.isComposing) return;
    const stops = [...element.querySelectorAll(':is(input, textarea, select, button):enabled:not([tabindex="-1"])')];
    const side = shiftKey ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING;
    if (stops.some((stop) => (target as Node).compareDocumentPosition(stop) & side)) return;
    event.preventDefault();
    event.stopPropagation();
    close();
    leaveCell(event);
  });
}
