// The title bar's switch between light and dark, and the menu of all four colour modes. They only ask for a
// mode; the board's page changes it and says so.

import { make } from '../../page/elements.ts';
import { placeBeside } from '../../page/floating.ts';
import { icon, iconButton } from '../../page/icons.ts';
import { type ColorMode, colorModes, isColorMode, isDark, partner } from '../color-modes.ts';

const modes = Object.keys(colorModes) as ColorMode[];
const picture = (mode: ColorMode) => (isDark(mode) ? 'moon' : 'sun');

export function installColorModeSwitch(): void {
  const button = document.getElementById('color-mode-toggle')!;
  const chooser = document.getElementById('color-mode-choices') as HTMLButtonElement;
  const menu = document.getElementById('color-mode-menu')!;

  const rows = modes.map((mode) =>
    make(
      'button',
      { className: 'vq-menu-row', type: 'button', role: 'menuitemradio', onclick: () => choose(mode) },
      icon(picture(mode)),
      make('span', { className: 'vq-menu-label' }, colorModes[mode].name),
    ),
  );
  menu.append(...rows);

  function choose(mode: ColorMode): void {
    menu.hidePopover();
    chooser.focus();
    request(mode);
  }
  function paint(): void {
    const mode = current();
    iconButton(button, picture(mode), `Switch to ${colorModes[partner(mode)].name}`);
    button.ariaChecked = String(isDark(mode));
    for (const [i, row] of rows.entries()) row.ariaChecked = String(modes[i] === mode);
  }

  button.addEventListener('click', () => request(partner(current())));
  // The browser closes the menu at a press outside it, and opens and closes it with its button.
  chooser.popoverTargetElement = menu;
  menu.addEventListener('toggle', ({ newState }) => {
    const open = newState === 'open';
    chooser.ariaExpanded = String(open);
    if (!open) return;
    placeBeside(menu, chooser, { alignEnd: true });
    rows[modes.indexOf(current())]?.focus();
  });
  document.addEventListener('color-mode-applied', paint);
  paint();
}

/** As the page's root element says it. */
function current(): ColorMode {
  const { colorMode, theme } = document.documentElement.dataset;
  return [colorMode, theme].find(isColorMode) ?? 'dark';
}

const request = (mode: ColorMode): boolean =>
  document.dispatchEvent(new CustomEvent('color-mode-request', { detail: mode }));
