// A button in the line above the view: it may say how much it has in effect, as in "Filter · 2".

import { make } from '../../../page/elements.ts';
import { type IconName, icon } from '../../../page/icons.ts';
import { run } from '../../../page/results.ts';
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
  const element = make('button', { type: 'button', className: 'project-tool', title: label }, icon(name), text);
  element.addEventListener(
    'click',
    run(() => press(element)),
  );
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
