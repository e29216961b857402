// Puts the window's bars and menus to work. What they do is done by the page's own buttons, which they press.

import { installCopiedFields } from '../../page/inputs.ts';
import { installColorModeSwitch } from './color-mode-switch.ts';
import { installFieldErrors } from './field-errors.ts';
import { installMenuKeys } from './menu-keys.ts';
import { installMenus } from './menus.ts';
import { installRailOverflow } from './rail-overflow.ts';

export function installReskinChrome(): void {
  addEventListener('click', ({ target }) => {
    const row = target instanceof Element && target.closest<HTMLElement>('[data-native-action]');
    if (row) document.getElementById(row.dataset['nativeAction']!)?.click();
  });
  installColorModeSwitch();
  installMenus();
  installMenuKeys();
  installRailOverflow();
  installFieldErrors();
  installCopiedFields();
}
