// The File and the More menu of the title bar, with their submenus, and that of the tool rail. Rows with an id are the
// page's own buttons; rows with data-native-action press the button of that id, and show how that one stands each time
// they open.

import { byId, findBesideBoard, make } from '../../page/elements.ts';
import { putWithin } from '../../page/floating.ts';
import { icon } from '../../page/icons.ts';

type Menu = {
  readonly element: HTMLElement;
  readonly trigger: HTMLElement;
  /** Called each time that it opens. */
  place(): void;
};
type Submenu = { readonly panel: HTMLElement; readonly toggle: HTMLElement };

const menus: Menu[] = [];
let shown: Menu | undefined;
let submenu: Submenu | undefined;

export function installMenus(): void {
  const file: Menu = {
    element: byId('file-menu'),
    trigger: byId('file-menu-toggle'),
    place() {
      const brand = document.querySelector('.reskin-brand-actions')!.getBoundingClientRect();
      putWithin(file.element, brand.left, brand.bottom + 6);
    },
  };
  const more: Menu = {
    element: byId('header-controls'),
    trigger: byId('header-more'),
    place() {
      const button = more.trigger.getBoundingClientRect();
      putWithin(more.element, button.right - more.element.offsetWidth, button.bottom + 8);
    },
  };
  for (const menu of [file, more]) {
    addMenu(menu);
    menu.element.addEventListener('pointerover', ({ target }) => {
      const row = (target as Element).closest('.vq-menu-row');
      if (row && !row.closest('.vq-menu-sub')) closeSubmenu();
    });
    for (const wrapper of menu.element.querySelectorAll('.vq-menu-sub')) installSubmenu(wrapper);
  }
  for (const row of document.querySelectorAll<HTMLElement>('[data-names]'))
    row.addEventListener('click', () => {
      const list = byId<HTMLSelectElement>('filename-mode');
      list.value = row.dataset['names']!;
      list.dispatchEvent(new Event('change', { bubbles: true }));
    });

  addEventListener('pointerdown', ({ target }) => {
    if (shown && !shown.element.contains(target as Node) && !shown.trigger.contains(target as Node)) close();
  });
  // As by a key that opens another window: nobody comes back to go on choosing.
  addEventListener('blur', close);
  addEventListener('resize', () => {
    closeSubmenu();
    shown?.place();
  });
  // Before the board's keys: Escape would also clear the selection.
  addEventListener('keydown', leave, true);
}

export function addMenu(menu: Menu): void {
  menus.push(menu);
  menu.trigger.addEventListener('click', () => (shown === menu ? close() : show(menu)));
  menu.element.addEventListener('click', (event) => choose(menu, event), true);
  menu.element.addEventListener('focusout', ({ relatedTarget: next }) => {
    if (next instanceof Node && !menu.element.contains(next) && next !== menu.trigger) close();
  });
}

/** A further entry at the end of the More menu, for features that not everyone has. */
export function addMenuEntry(id: string, label: string, action: () => void): HTMLElement {
  const row = make(
    'button',
    { id, className: 'vq-menu-row', type: 'button', role: 'menuitem', title: label, onclick: action },
    icon('settings'),
    make('span', { className: 'vq-menu-label' }, label),
  );
  document.querySelector('#header-controls > .vq-menu-group:last-child')!.append(row);
  return row;
}

function show(menu: Menu): void {
  close();
  shown = menu;
  synchronise();
  menu.element.hidden = false;
  menu.trigger.ariaExpanded = 'true';
  menu.place();
  firstRow(menu.element)?.focus();
}

/** Whichever is open. */
export function close(): void {
  closeSubmenu();
  if (!shown) return;
  const { element, trigger } = shown;
  shown = undefined;
  element.hidden = true;
  trigger.ariaExpanded = 'false';
}

/** Closes the menu before the row acts: a dialog gives the focus back to whoever has it when it opens. */
function choose(menu: Menu, { target, detail }: MouseEvent): void {
  const row = (target as Element).closest('button');
  if (!row || 'menuToggle' in row.dataset) return;
  const byKey = shown === menu && !detail;
  close();
  if (byKey) menu.trigger.focus();
}

function leave(event: KeyboardEvent): void {
  if (!shown || findBesideBoard('dialog[open]')) return;
  if (event.key === 'Tab') {
    // Moves on from the menu's button.
    shown.trigger.focus();
    close();
  }
  if (event.key !== 'Escape') return;
  event.preventDefault();
  event.stopPropagation();
  const { toggle } = submenu ?? {};
  const { trigger } = shown;
  if (toggle) closeSubmenu();
  else close();
  (toggle ?? trigger).focus();
}

function synchronise(): void {
  const beside = document.body.classList.contains('project-table-open');
  byId('file-export-csv').hidden = !beside;
  for (const group of document.querySelectorAll<HTMLElement>('#file-menu > [data-board-only]')) group.hidden = beside;

  for (const { element } of menus)
    for (const row of element.querySelectorAll<HTMLButtonElement>('[data-native-action]')) {
      const control = document.getElementById(row.dataset['nativeAction']!);
      row.hidden = !control || control.hidden;
      row.disabled = control instanceof HTMLButtonElement && control.disabled;
      if (row.ariaChecked !== null) row.ariaChecked = String(isOn(control));
      if ('saysState' in row.dataset) row.querySelector('.vq-menu-label')!.textContent = row.title = control!.title;
    }
  const { value } = byId<HTMLSelectElement>('filename-mode');
  for (const row of document.querySelectorAll<HTMLElement>('[data-names]'))
    row.ariaChecked = String(row.dataset['names'] === value);
}

function isOn(control: HTMLElement | null): boolean {
  if (control instanceof HTMLInputElement) return control.checked;
  if (control?.id === 'focus') return document.body.classList.contains('controls-pinned');
  return control?.ariaPressed === 'true';
}

function installSubmenu(wrapper: Element): void {
  const toggle = wrapper.querySelector<HTMLElement>('[data-menu-toggle]')!;
  const panel = wrapper.querySelector<HTMLElement>('.vq-menu-subpanel')!;
  const open = (): void => {
    showSubmenu({ panel, toggle });
    firstRow(panel)?.focus();
  };
  toggle.addEventListener('pointerenter', () => showSubmenu({ panel, toggle }));
  toggle.addEventListener('click', open);
  toggle.addEventListener('keydown', (event) => {
    if (event.key !== 'ArrowRight') return;
    event.preventDefault();
    open();
  });
  panel.addEventListener('keydown', (event) => {
    if (event.key !== 'ArrowLeft') return;
    event.preventDefault();
    event.stopPropagation();
    closeSubmenu();
    toggle.focus();
  });
}

function showSubmenu(next: Submenu): void {
  if (submenu?.panel === next.panel) return;
  closeSubmenu();
  submenu = next;
  const { panel, toggle } = next;
  panel.showPopover();
  toggle.ariaExpanded = 'true';
  const row = toggle.getBoundingClientRect();
  const fits = row.right + panel.offsetWidth + 12 < innerWidth;
  // The first row of the submenu stands level with the row that opened it.
  putWithin(panel, fits ? row.right + 12 : row.left - panel.offsetWidth - 12, row.top - 7);
}

function closeSubmenu(): void {
  submenu?.panel.hidePopover();
  if (submenu) submenu.toggle.ariaExpanded = 'false';
  submenu = undefined;
}

const firstRow = (menu: HTMLElement): HTMLButtonElement | undefined =>
  [...menu.querySelectorAll<HTMLButtonElement>('.vq-menu-row')].find((row) => !row.disabled && row.checkVisibility());
