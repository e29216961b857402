// Who is asked about a press, in which order. The first that answers has it.

import { canEdit } from '../board/access.ts';
import { tool } from '../board/tool.ts';
import type { Start } from './gesture.ts';
import { pan } from './pan.ts';
import { selectItem } from './select.ts';

/** Before anyone may edit. */
const always: Start[] = [
  (press) => (press.on === 'controls' ? 'done' : undefined),
  pan,
  ({ event }) => (event.button !== 0 || !canEdit() ? 'done' : undefined),
];

/** What lies under the press, whatever the tool. */
const objects: Start[] = [];

/** What the tool in hand does, in order. */
const tools: Partial<Record<typeof tool, Start[]>> = {
  select: [selectItem],
};

export const begin: Start = (press) => {
  for (const start of [...always, ...objects, ...(tools[tool] ?? [])]) {
    const started = start(press);
    if (started) return started;
  }
  return undefined;
};
