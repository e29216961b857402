// The window is moved by its title bar, or with the right button from almost anywhere on the board.

import { installRightDrag, installTitlebarDrag } from '../../../chrome/page/window-drag.ts';
import { reviewId } from '../board/shown.ts';
import { isUi } from '../view/targets.ts';
import { viewportElement } from '../view/world.ts';
import { menusClose } from './menu-entries.ts';

export function installWindowMoves(): void {
  installTitlebarDrag(board.dragWindow);
  installRightDrag(board.dragWindow, {
    closeMenus: menusClose.tell,
    ignore: ({ target }) => !!reviewId && viewportElement().contains(target as Node) && !isUi(target),
  });
}
