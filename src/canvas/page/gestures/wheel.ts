// The wheel zooms at the pointer. It is heard passively: a listener that may cancel makes every frame on a
// full board many times as long, and nothing behind the board scrolls. What scrolls on the board (notes,
// lists, texts, widgets) keeps the wheel to itself.

import { localPoint, zoomAt } from '../board/camera.ts';
import { editable } from '../view/targets.ts';
import { modes } from './order.ts';

const scrolling = '#toolbox, #inspector, #layers-panel, #canvas-menu';
/** Those that can't scroll, such as the rows of a checklist, leave the wheel to the board. */
const texts = 'textarea, [contenteditable]';
const scrollable = '.may-scroll, .inline-text-editor, .widget-body';

export function installWheel(viewport: HTMLElement): void {
  viewport.addEventListener(
    'wheel',
    (event) => {
      for (const mode of modes) if (mode.wheel?.(event)) return;
      const target = event.target instanceof Element ? event.target : undefined;
      const scrolled = target?.closest(scrollable);
      if (target?.closest(scrolling) || (editable(event.target) && !target?.closest(texts))) return;
      if ([scrolled, target?.closest(texts)].some((each) => each && each.scrollHeight > each.clientHeight + 1)) return;
      zoomAt(Math.exp(-event.deltaY * 0.0015), localPoint(event));
    },
    { passive: true },
  );
}
