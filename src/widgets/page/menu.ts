// The small menu of a widget, at a point of the window. There is one at a time.

import { make } from '../../page/elements.ts';
import { putWithin } from '../../page/floating.ts';

/** Shows the entries, by label. Choosing one closes the menu first. */
export function openWidgetMenu(x: number, y: number, entries: Record<string, () => void>): void {
  document.querySelector<HTMLElement>('.widget-menu')?.hidePopover();
  const rows = Object.entries(entries).map(([label, act]) => {
    const onclick = (): void => {
      menu.hidePopover();
      act();
    };
    return make('button', { type: 'button', className: 'vq-menu-row', role: 'menuitem', onclick }, label);
  });
  const menu = make(
    'div',
    { className: 'widget-menu vq-menu-surface', role: 'menu', ariaLabel: 'Widget', popover: 'auto' },
    ...rows,
  );
  menu.addEventListener('toggle', ({ newState }) => newState === 'closed' && menu.remove());
  // Escape closes the menu and means nothing else.
  menu.addEventListener('keydown', (event) => event.key === 'Escape' && event.stopPropagation());
  document.body.append(menu);
  menu.showPopover();
  putWithin(menu, x, y);
  rows[0]!.focus();
}
