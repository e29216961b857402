// Who is asked about a press, in which order. The first that answers has it.

import { openList } from '../../../page/announcement.ts';
import { canEdit } from '../board/access.ts';
import { type Tool, tool } from '../board/tool.ts';
import { endedTyping } from '../text/typing.ts';
import { draw } from './draw.ts';
import { erase } from './erase.ts';
import type { Start } from './gesture.ts';
import { resizeGroup } from './group-border.ts';
import { marquee } from './marquee.ts';
import { resizeDrawing, rotateDrawing } from './move-drawings.ts';
import { drawChecklist, drawNote, drawText, drawWidget, writeInText } from './outline-boxes.ts';
import { pan } from './pan.ts';
import { resizeItem } from './resize.ts';
import { rotateItem } from './rotate.ts';
import { scrollText } from './scroll-bar.ts';
import { selectItem, selectNote } from './select.ts';
import { selectDrawing } from './select-drawing.ts';
import { selectGroup } from './select-group.ts';
import { transformSelection } from './transform-selection.ts';

/** A way of working, such as review, that takes presses, keys and the wheel before the board does. */
export type Mode = {
  press?: Start;
  /** Answers true when the event was its own. */
  key?(event: KeyboardEvent): boolean;
  wheel?(event: WheelEvent): boolean;
};
export const modes = openList<Mode>();

/** Before anyone may edit. */
const always: readonly Start[] = [
  scrollText,
  (press) => (press.on === 'controls' ? 'done' : undefined),
  (press) => {
    for (const mode of modes) {
      const started = mode.press?.(press);
      if (started) return started;
    }
    return undefined;
  },
  pan,
  // Whoever has just left a text meant only that.
  ({ event, on }) => (endedTyping(event) && (on === 'board' || on === 'group') ? 'done' : undefined),
  ({ event }) => (event.button !== 0 || !canEdit() ? 'done' : undefined),
];

/** What lies under the press, whatever the tool. */
const objects: readonly Start[] = [
  transformSelection,
  resizeGroup,
  resizeItem,
  resizeDrawing,
  rotateItem,
  rotateDrawing,
  writeInText,
];

/** What the tool in hand does, in order. */
const tools: Partial<Record<Tool, readonly Start[]>> = {
  select: [selectGroup, selectDrawing, selectItem, marquee],
  note: [drawNote],
  checklist: [drawChecklist],
  pen: [draw],
  highlighter: [draw],
  arrow: [draw],
  box: [draw],
  text: [selectNote, drawText],
  eraser: [erase],
  widget: [drawWidget],
};

export const begin: Start = (press) => {
  for (const start of [...always, ...objects, ...(tools[tool] ?? [])]) {
    const started = start(press);
    if (started) return started;
  }
  return undefined;
};
