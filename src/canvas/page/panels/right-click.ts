// The right button opens a menu: of an item or a group, which it selects, or of the board.

import { answers } from '../../../page/announcement.ts';
import { groupSelection, selected, setSelection, updateSelection } from '../board/selection.ts';
import { reviewId } from '../board/shown.ts';
import { isUi } from '../view/targets.ts';
import { openCanvasMenu } from './canvas-menu.ts';
import { openSelectionMenu } from './selection-menu.ts';

/** Asked first; answers true when a menu of its own has opened, such as a widget's. */
export const ownMenus = answers<(event: MouseEvent) => boolean>();

export function installRightClick(viewport: HTMLElement): void {
  viewport.addEventListener(
    'contextmenu',
    (event) => {
      event.preventDefault();
      const { target, clientX: x, clientY: y } = event;
      if (reviewId || !(target instanceof Element)) return;
      for (const opens of ownMenus) if (opens(event)) return;
      const near = (selector: string): HTMLElement | null => target.closest<HTMLElement>(selector);
      const item = near('.reference')?.dataset['id'];
      const group = near('[data-group]')?.dataset['group'];
      if (item) {
        if (groupSelection.size || !selected.has(item)) setSelection([item]);
      } else if (group) setSelection([], [group]);
      else {
        if (!isUi(target)) openCanvasMenu(x, y);
        return;
      }
      updateSelection();
      openSelectionMenu(x, y);
    },
    true,
  );
}
