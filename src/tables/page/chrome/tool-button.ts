// A button in the line above the view: it may say how much it has in effect, as in "Filter · 2".

import { button } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { type IconName, icon } from '../../../page/icons.ts';
import type { Block } from './block.ts';

type Tool = {
  readonly label: string;
  readonly icon: IconName;
  /** How many conditions, fields and the like are in effect; with any, the button is switched on. */
  count?(): number;
  isDisabled?(): boolean;
  /** What it opens stands beside the button. */
  press(button: HTMLButtonElement): unknown;
};

export function toolButton({ label, icon: name, count, isDisabled, press }: Tool): Block {
  const text = make('span', {}, label);
  const element = button([icon(name), text], press, { className: 'project-tool', title: label });
  return {
    element,
    draw() {
      const many = count?.() ?? 0;
      text.textContent = many ? `${label} · ${many}` : label;
      element.classList.toggle('active', many > 0);
      element.disabled = !!isDisabled?.();
    },
  };
}
