// The line of settings under the tools, which every view but the grid has.

import { make } from '../../../page/elements.ts';
import { type Choice, fillSelect, selectOf } from '../../../page/inputs.ts';
import type { Block } from '../chrome/block.ts';

type ListSetting = {
  readonly label: string;
  choices(): readonly Choice[];
  value(): string;
  store(value: string): void;
};

/** A list to choose one from, stored at once. */
export function listSetting({ label, choices, value, store }: ListSetting): Block {
  const select = selectOf([]);
  let drawn = '';
  select.addEventListener('change', () => store(select.value));
  return {
    element: make('label', { className: 'project-setting muted' }, label, select),
    draw() {
      const next = JSON.stringify([choices(), value()]);
      if (next === drawn) return;
      drawn = next;
      fillSelect(select, choices(), value());
    },
  };
}

export const settingsLine = (...content: (Node | string)[]): HTMLElement =>
  make('div', { className: 'project-view-settings muted' }, ...content);
