// The board beside the table: a pane at the right with a divider, and the sidebar of tables at the left. Both can be
// hidden; what the user chose is kept for each board.

import { setSplit } from '../../../canvas/page/board/camera.ts';
import { trayWidth } from '../../../canvas/page/view/focus.ts';
import { decorateShortcut } from '../../../chrome/page/shortcuts.ts';
import { clamp } from '../../../model/clamp.ts';
import { make } from '../../../page/elements.ts';
import { icon, iconButton } from '../../../page/icons.ts';
import { keep, keptFields } from '../../../page/storage.ts';
import { narrowestBoard, splitWidth } from '../../split-width.ts';
import { divider } from '../chrome/divider.ts';
import { isOpen, openChanged } from '../state/tables.ts';
import { usualSidebar, view } from '../state/view.ts';
import { placeKey } from './key.ts';

/**
 * Shows and sizes the board pane beside the table and hides or shows the sidebar. Buttons and
 * divider go through `change`, which merges the new choice, stores it if wanted and calls
 * `resize`. That works out the target width and lets `paint` write it to the page, at once or
 * frame by frame. `choice` holds what the user wants, `visible` what is on the screen at this
 * moment; the two differ while the pane moves or when the window has no room for the wanted width.
 */
type Choice = { open?: boolean; width?: number; sidebarHidden: boolean };

/** With the chord in its tooltip, whatever the button is called at the moment. */
function name(button: HTMLElement, action: string, label: string): void {
  button.ariaLabel = button.dataset['shortcutTitle'] = label;
  decorateShortcut(button, action);
}

export type BoardSplit = { readonly boardToggle: HTMLElement; readonly sidebarToggle: HTMLElement };

export function tableBoardSplit(sidebar: HTMLElement): BoardSplit {
  const label = make('span');
  const boardToggle = make('button', { type: 'button', className: 'table-board-toggle' }, icon('panel'), label);
  const sidebarToggle = iconButton(make('button', { type: 'button', className: 'table-sidebar-toggle' }), 'list', '')!;
  const hide = iconButton(make('button', { type: 'button' }), 'close', 'Hide board')!;
  const heading = make('header', { className: 'table-board-heading', hidden: true }, make('b', {}, 'Board'), hide);
  const edge = divider({
    ...{ label: 'Table and board width', className: 'table-board-divider', panel: 'right', step: 20 },
    least: narrowestBoard,
    most: () => innerWidth,
    width: () => visible,
    // Wrapped in a function because `held` is a constant declared further down; naming it directly
    // here would throw while the divider is being made.
    held: (wanted) => held(wanted),
    change: (width, isKept) => change({ width }, { isKept }),
  });
  edge.hidden = true;
  document.body.append(heading, edge);

  // A hidden sidebar takes no width, so the limit for the board depends on `choice` and has to be
  // worked out anew after each change.
  const held = (wanted: number): number =>
    splitWidth(innerWidth, trayWidth(), wanted, choice.sidebarHidden ? 0 : (view.sidebarWidth ?? usualSidebar));
  let key = '';
  let choice: Choice = { sidebarHidden: true };
  /** As wide as the pane is at this moment. */
  let visible = 0;
  let frame = 0;

  const read = (): void => {
    // While the board stays the same, the choice in memory wins over the stored one, so a width
    // that was not kept survives closing and reopening.
    if (key === `table-panels:${placeKey()}`) return;
    key = `table-panels:${placeKey()}`;
    choice = { sidebarHidden: true, ...keptFields(key) };
  };
  const change = (next: Partial<Choice>, { isKept = true, isAnimated = false } = {}): void => {
    choice = { ...choice, ...next };
    if (isKept) keep(key, JSON.stringify(choice));
    resize(isAnimated);
  };
  const paint = (): void => {
    const { style } = document.documentElement;
    // The last half pixel counts as closed. `makeRoom` in show.ts reads the class set below to
    // decide whether the table must close before the board can be seen.
    const isShown = isOpen && visible > 0.5;
    style.setProperty('--table-board-visible-width', `${visible}px`);
    heading.hidden = edge.hidden = !isShown;
    // Fades the heading in over the first 180 pixels: at 90 it is half opaque.
    heading.style.opacity = String(Math.min(1, visible / 180));
    edge.ariaValueNow = String(Math.round(visible));
    document.body.classList.toggle('project-board-split', isShown);
    setSplit(isShown ? { w: innerWidth, h: innerHeight } : undefined);
    document.documentElement.dispatchEvent(
      new CustomEvent('table-board-width', { detail: { width: isShown ? visible : 0 } }),
    );
  };

  function resize(isAnimated = false): void {
    // Stops a movement still under way; otherwise its next frame would overwrite the width set
    // here.
    cancelAnimationFrame(frame);
    const isHidden = isOpen && choice.sidebarHidden;
    document.body.classList.toggle('project-sidebar-hidden', isHidden);
    sidebar.inert = isHidden;
    name(sidebarToggle, 'toggle-sidebar', isHidden ? 'Show table navigation' : 'Hide table navigation');
    sidebarToggle.ariaExpanded = String(!isHidden);
    label.textContent = choice.open ? 'Hide board' : 'Show board';
    name(boardToggle, 'toggle-board', label.textContent);
    boardToggle.ariaExpanded = String(!!choice.open);

    // Without a chosen width the board asks for 42 percent of the window, 420 of 1000 pixels,
    // before `held` limits it.
    const wanted = choice.width ?? 0.42 * innerWidth;
    const target = isOpen && choice.open ? held(wanted) : 0;
    if (!isAnimated || matchMedia('(prefers-reduced-motion: reduce)').matches) {
      visible = target;
      paint();
      return;
    }
    // Starts from the width now on the screen, so a second click halfway turns the pane round
    // without a jump.
    const from = visible;
    const start = performance.now();
    const duration =
      Number.parseFloat(getComputedStyle(document.documentElement).getPropertyValue('--vq-tray-enter')) || 160;
    const move = (now: number): void => {
      const passed = clamp((now - start) / duration, 0, 1);
      // Slow at both ends: after a quarter of the time, 0.0625 × 2.5 gives about 16 percent of the
      // way, after half of it 50 percent.
      visible = from + (target - from) * passed * passed * (3 - 2 * passed);
      paint();
      if (passed < 1) frame = requestAnimationFrame(move);
    };
    frame = requestAnimationFrame(move);
  }

  boardToggle.addEventListener('click', () => change({ open: !choice.open }, { isAnimated: true }));
  hide.addEventListener('click', () => change({ open: false }, { isAnimated: true }));
  sidebarToggle.addEventListener('click', () => change({ sidebarHidden: !choice.sidebarHidden }));
  openChanged.hear(() => {
    // Has to come before `resize`, as another board may have been opened with a choice of its own.
    read();
    resize();
  });
  addEventListener('resize', () => {
    if (isOpen) resize();
  });
  return { boardToggle, sidebarToggle };
}
