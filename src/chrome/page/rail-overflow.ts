// A window too low for the tool rail: its last tools wait in the menu of "More tools".

import { button } from '../../page/dialog.ts';
import { make } from '../../page/elements.ts';
import { putWithin } from '../../page/floating.ts';
import { nextFrame } from '../../page/frames.ts';
import { addMenu, close as closeMenu } from './menus.ts';

const overflowing = '[data-tool], #layers-toggle, #group, #snip, #undo, #redo, #fit';

export function installRailOverflow(): void {
  const rail = document.getElementById('toolbox')!;
  const more = document.getElementById('rail-more')!;
  const menu = document.getElementById('rail-overflow')!;
  const tools = [...rail.querySelectorAll<HTMLButtonElement>(overflowing)];
  let waiting: HTMLButtonElement[] = [];
  // From when the rail could also lie across the window.
  localStorage.removeItem('toolbar-orientation');

  /** The menu stays open if it would have the same rows: hiding a tool makes the rail tell of another size. */
  function fit(): void {
    const before = waiting;
    sort();
    if (waiting.length !== before.length || waiting.some((tool, at) => tool !== before[at])) close();
  }

  function sort(): void {
    for (const tool of tools) tool.classList.remove('waiting');
    more.hidden = true;
    waiting = [];
    if (!overflows(rail)) return;
    more.hidden = false;
    // What a mode of the page leaves out is not offered in the menu either.
    const offered = tools.filter((tool) => tool.checkVisibility());
    // Never the first: one always gets back to selecting.
    for (const tool of offered.slice(1).reverse()) {
      if (!overflows(rail)) break;
      tool.classList.add('waiting');
      waiting.unshift(tool);
    }
  }

  const close = (): void => {
    if (!menu.hidden) closeMenu();
  };
  function row(tool: HTMLButtonElement): HTMLButtonElement {
    const { shortcut } = tool.dataset;
    const words = [
      tool.querySelector('svg')!.cloneNode(true),
      make('span', { className: 'vq-menu-label' }, tool.ariaLabel!),
      ...(shortcut ? [make('kbd', {}, shortcut)] : []),
    ];
    const look = { className: 'vq-menu-row', role: 'menuitem', disabled: tool.disabled };
    return button(words, () => tool.click(), look);
  }

  addMenu({
    element: menu,
    trigger: more,
    place() {
      menu.replaceChildren(...waiting.map(row));
      const { right, top } = more.getBoundingClientRect();
      putWithin(menu, right + 8, top);
    },
  });
  const fitSoon = (): void => nextFrame(fit);
  addEventListener('resize', () => {
    close();
    fitSoon();
  });
  // Tools come and go with the modes of the page.
  new ResizeObserver(fitSoon).observe(rail);
}

/** The settings beside the rail don't count, so its scrolling height can't be asked. */
function overflows(rail: HTMLElement): boolean {
  const last = [...rail.querySelectorAll<HTMLElement>('.icon-button')].findLast((button) => button.offsetParent);
  return Boolean(last && last.getBoundingClientRect().bottom > rail.getBoundingClientRect().bottom);
}
