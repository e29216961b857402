// An action at the end of the sidebar: quiet, and as high as its words.

import { make } from '../../../page/elements.ts';
import { type IconName, icon } from '../../../page/icons.ts';
import { button } from '../chrome/dialog.ts';

export function sideAction(name: IconName, label: string, work: () => unknown): HTMLButtonElement {
  const made = button('', work, { className: 'side-row quiet side-action' });
  made.append(icon(name), make('span', {}, label));
  return made;
}
