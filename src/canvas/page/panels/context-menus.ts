// The menus that the right button opens.

import { installCanvasMenu } from './canvas-menu.ts';
import { installNoteColor } from './note-color.ts';
import { installSelectionMenu } from './selection-menu.ts';

export { openCanvasMenu } from './canvas-menu.ts';
export { openSelectionMenu } from './selection-menu.ts';

/**
 * Only sets the menus up. They are opened through the two functions exported above, so callers
 * need just this one import.
 */
export function installContextMenus(): void {
  installSelectionMenu();
  installNoteColor();
  installCanvasMenu();
}
