// Actions at the end of the sidebar, under a heading: quiet, and as high as their words. "⋯" in the table's heading offers
// the same, for whoever has hidden the sidebar.

import { button } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { icon } from '../../../page/icons.ts';
import type { Block, TableEntry } from './block.ts';

export function sideActions(heading: string, entries: readonly TableEntry[]): Block {
  const rows = entries.map((entry) => {
    const label = make('span');
    const sign = make('i');
    const row = button([sign, label], () => entry()?.run(), { className: 'side-row quiet side-action' });
    return { entry, row, label, sign };
  });
  const element = make('section', { ariaLabel: heading }, make('h4', {}, heading), ...rows.map(({ row }) => row));
  return {
    element,
    draw() {
      for (const { entry, row, label, sign } of rows) {
        const action = entry();
        row.hidden = !action;
        if (!action) continue;
        row.disabled = !!action.isDisabled;
        if (label.textContent === action.label) continue;
        label.textContent = action.label;
        if (action.icon) sign.replaceWith(icon(action.icon));
      }
      element.hidden = rows.every(({ row }) => row.hidden);
    },
  };
}
