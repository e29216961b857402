// A menu that opens at the pointer or beside a button. The arrow keys walk through it (src/chrome/page/menu-keys.ts).

import { button } from './dialog.ts';
import { make } from './elements.ts';
import { type Beside, openFloating, type Placing } from './floating.ts';
import { type IconName, icon } from './icons.ts';

export type MenuEntry = {
  readonly label: string;
  readonly icon?: IconName;
  /** A failure is shown to the user. */
  run(): unknown;
  readonly isDisabled?: boolean;
  /** Only for entries of which one is chosen, or that are on or off. */
  readonly isChecked?: boolean;
};

/** A line divides the groups; an empty one isn't there. With `isNamed`, the label stands above them. */
export function openMenu(
  label: string,
  groups: readonly (readonly MenuEntry[])[],
  beside: Beside,
  { isNamed = false, ...place }: Placing & { readonly isNamed?: boolean } = {},
): void {
  const rowOf = ({ label, icon: name, run: action, isDisabled = false, isChecked }: MenuEntry): HTMLElement => {
    const press = (): unknown => {
      close();
      return action();
    };
    const words = make('span', { className: 'vq-menu-label' }, label);
    return button([...(name ? [icon(name)] : []), words], press, {
      ...{ className: 'vq-menu-row', disabled: isDisabled },
      ...(isChecked === undefined ? { role: 'menuitem' } : { role: 'menuitemradio', ariaChecked: String(isChecked) }),
    });
  };
  const menu = make(
    'div',
    { className: 'vq-menu-surface', role: 'menu', ariaLabel: label },
    ...(isNamed ? [make('strong', { className: 'menu-name one-line', dir: 'auto' }, label)] : []),
    ...groups
      .filter((entries) => entries.length)
      .map((entries) => make('div', { className: 'vq-menu-group' }, ...entries.map(rowOf))),
  );
  const close = openFloating(menu, beside, place);
  menu.querySelector<HTMLElement>('button:enabled')?.focus({ focusVisible: false });
}
