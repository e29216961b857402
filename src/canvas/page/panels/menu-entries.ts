// What other parts of the page put into the board's menus, and how they close them. The menus themselves load later.

import type { Group, Item } from '../../../model/scene.ts';
import { announcement, openList } from '../../../page/announcement.ts';

/** Asks whatever menu of the board is open to close. */
export const menusClose = announcement();

export type Chosen = {
  readonly items: readonly Item[];
  /** The outermost ones. */
  readonly groups: readonly Group[];
  /** The one group that all items belong to, if nothing else is selected. */
  readonly whole: Group | undefined;
};

export type MenuEntry = {
  /** Of the button in the menu, or of the field. */
  readonly id: string;
  /** Changes the board: viewers don't see it. */
  readonly edits?: true;
  fits?(chosen: Chosen): boolean;
  label?(chosen: Chosen): string;
};

/** Features add the entries for which the selection alone doesn't decide. */
export const menuEntries = openList<MenuEntry>();
