// Submenus that fly out beside a menu. A set lives from the menu's opening to its closing; the caller fills
// the panels with buttons of its own. The panels stand outside the menu, at the end of the page, or a menu
// that scrolls would cut them off.

import { make } from '../../page/elements.ts';
import { icon } from '../../page/icons.ts';
import { flyoutPosition } from '../flyout-position.ts';

type Flyout = { readonly trigger: HTMLButtonElement; readonly panel: HTMLElement };

export type Flyouts = {
  /** Adds a row that opens a submenu, and answers the submenu's empty panel. */
  submenu(label: string): HTMLElement;
  /** Places the open panel again, after the window or the menu moved. */
  position(): void;
  /** The buttons that the arrow keys walk: those of the open panel while it has the focus, else the menu's. */
  choices(): HTMLButtonElement[];
  destroy(): void;
};

/** Time for the pointer to travel from a row into its panel. */
const patience = 220;
/** The panel's border and padding: it is raised by them, so that its first row is level with the trigger. */
const inset = 6;

const usable = (parent: HTMLElement): HTMLButtonElement[] =>
  [...parent.querySelectorAll('button')].filter((button) => !button.disabled && button.checkVisibility());

export function createFlyouts(menu: HTMLElement): Flyouts {
  const flyouts: Flyout[] = [];
  const listening = new AbortController();
  const { signal } = listening;
  let open: Flyout | undefined;
  let timer = 0;

  function close(): void {
    clearTimeout(timer);
    if (!open) return;
    const { trigger, panel } = open;
    open = undefined;
    // Else the keys would have nowhere to go on from.
    if (panel.contains(document.activeElement)) trigger.focus();
    panel.hidden = true;
    trigger.ariaExpanded = 'false';
  }
  function closeLater(): void {
    clearTimeout(timer);
    timer = window.setTimeout(close, patience);
  }
  function show(flyout: Flyout): void {
    clearTimeout(timer);
    if (open === flyout) return;
    close();
    open = flyout;
    flyout.panel.hidden = false;
    flyout.trigger.ariaExpanded = 'true';
    position();
  }
  function position(): void {
    if (!open) return;
    const { trigger, panel } = open;
    panel.style.maxHeight = `${Math.max(60, innerHeight - 16)}px`;
    const row = trigger.getBoundingClientRect();
    const { side, x, y } = flyoutPosition(
      menu.getBoundingClientRect(),
      new DOMRect(row.x, row.y - inset, row.width, row.height),
      panel.getBoundingClientRect(),
      innerWidth,
      innerHeight,
    );
    panel.style.left = `${x}px`;
    panel.style.top = `${y}px`;
    trigger.dataset['side'] = side;
  }

  menu.addEventListener(
    'pointerover',
    ({ target }) => {
      const button = target instanceof Element && target.closest('button');
      if (button && !flyouts.some(({ trigger }) => trigger === button)) closeLater();
    },
    { signal },
  );
  menu.addEventListener('pointerleave', closeLater, { signal });
  menu.addEventListener('scroll', position, { signal, passive: true });

  return {
    submenu(label) {
      const arrow = icon('chevron');
      arrow.classList.add('vq-menu-chevron');
      const panel = make('div', {
        className: 'canvas-submenu vq-menu-surface',
        id: `canvas-submenu-${flyouts.length}`,
        role: 'menu',
        ariaLabel: label,
        hidden: true,
      });
      const trigger = make(
        'button',
        {
          className: 'submenu-trigger vq-menu-row',
          type: 'button',
          role: 'menuitem',
          ariaHasPopup: 'menu',
          ariaExpanded: 'false',
        },
        make('span', { className: 'vq-menu-label' }, label),
        arrow,
      );
      trigger.setAttribute('aria-controls', panel.id);
      const flyout = { trigger, panel };
      flyouts.push(flyout);

      trigger.addEventListener('pointerenter', () => show(flyout));
      trigger.addEventListener('pointerleave', closeLater);
      trigger.addEventListener('click', () => show(flyout));
      trigger.addEventListener('keydown', (event) => {
        if (!['ArrowRight', 'Enter', ' '].includes(event.key)) return;
        event.preventDefault();
        show(flyout);
        usable(panel)[0]?.focus();
      });
      panel.addEventListener('pointerenter', () => clearTimeout(timer));
      panel.addEventListener('pointerleave', closeLater);
      panel.addEventListener('keydown', (event) => {
        if (event.key !== 'ArrowLeft' && event.key !== 'Escape') return;
        event.preventDefault();
        event.stopPropagation();
        close();
      });

      menu.append(trigger);
      document.body.append(panel);
      return panel;
    },
    position,
    choices: () => usable(open?.panel.contains(document.activeElement) ? open.panel : menu),
    destroy() {
      close();
      listening.abort();
      for (const { panel } of flyouts) panel.remove();
    },
  };
}
