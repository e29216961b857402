// A window too low for the tool rail: its last tools wait in the menu of "More tools".

import { make } from '../../page/elements.ts';
import { putWithin } from '../../page/floating.ts';
import { nextFrame } from '../../page/frames.ts';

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

  function open(): void {
    menu.replaceChildren(...waiting.map(row));
    menu.hidden = false;
    more.ariaExpanded = 'true';
    const { right, top } = more.getBoundingClientRect();
    putWithin(menu, right + 8, top);
    menu.querySelector('button')?.focus();
  }
  function close(): void {
    menu.hidden = true;
    more.ariaExpanded = 'false';
  }
  function row(tool: HTMLButtonElement): HTMLButtonElement {
    const { shortcut } = tool.dataset;
    const label = make('span', { className: 'vq-menu-label' }, tool.ariaLabel!);
    const entry = make('button', { className: 'vq-menu-row', type: 'button', role: 'menuitem' });
    entry.append(tool.querySelector('svg')!.cloneNode(true), label, ...(shortcut ? [make('kbd', {}, shortcut)] : []));
    entry.disabled = tool.disabled;
    entry.addEventListener('click', ({ detail }) => {
      close();
      if (!detail) more.focus();
      tool.click();
    });
    return entry;
  }

  more.addEventListener('click', () => (menu.hidden ? open() : close()));
  addEventListener('pointerdown', ({ target }) => {
    if (!menu.contains(target as Node) && !more.contains(target as Node)) close();
  });
  addEventListener('blur', close);
  addEventListener(
    'keydown',
    (event) => {
      if (menu.hidden || (event.key !== 'Escape' && event.key !== 'Tab')) return;
      close();
      more.focus();
      // Tab moves on from there.
      if (event.key === 'Tab') return;
      event.preventDefault();
      event.stopPropagation();
    },
    true,
  );
  const work = { draw: fit };
  const fitSoon = (): void => nextFrame(work);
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
