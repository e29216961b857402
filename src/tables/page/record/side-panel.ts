// The panel at the right edge that shows one record. It stays open beside the work, and keeps its width.

import { clamp } from '../../../model/clamp.ts';
import { signButton } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { keepKeyboard } from '../../../page/keyboard.ts';
import { keep, kept } from '../../../page/storage.ts';
import { divider } from '../chrome/divider.ts';

const widthKey = 'table-record-panel-width';
const usual = 420;

export type SidePanel = {
  readonly element: HTMLElement;
  readonly body: HTMLElement;
  /** Under the heading. */
  readonly status: HTMLElement;
  /** Between the heading and the cross. */
  readonly actions: HTMLElement;
  name(table: string, record: string): void;
  focus(): void;
};

/**
 * The caller fills `body`, `status` and `actions` itself; `name` rewrites the heading alone.
 * Heading and section have a `tabIndex` of -1, so scripts can focus them while the Tab key passes
 * them by.
 */
export function sidePanel(label: string, close: () => unknown): SidePanel {
  const heading = make('h2', { tabIndex: -1, dir: 'auto' });
  const status = make('p', { className: 'muted', role: 'alert' });
  const actions = make('div', { className: 'record-actions' });
  const cross = signButton('close', 'Close record details', close);
  const header = make('header', {}, heading, status, actions, cross);
  const body = make('div', { className: 'record-body' });
  const element = make('section', { className: 'record-panel', ariaLabel: label, tabIndex: -1 }, header, body);
  element.append(resizeHandle(element));
  keepKeyboard(element);
  return {
    ...{ element, body, status, actions },
    name: (table, record) => heading.replaceChildren(make('span', {}, table), ' / ', make('b', {}, record)),
    focus: () => heading.focus({ preventScroll: true }),
  };
}

function resizeHandle(panel: HTMLElement): HTMLElement {
  // Nothing kept, a kept zero, or text that is no number all end as 420, since `Number` then gives
  // 0 or NaN.
  let width = Number(kept(widthKey)) || usual;
  const least = 320;
  // Asked anew at each use, because the window may have been resized: 1000 pixels across allow a
  // panel of 976.
  const most = (): number => innerWidth - 24;
  const show = (wanted: number): void => {
    width = Math.round(clamp(wanted, least, most()));
    panel.style.setProperty('--record-width', `${width}px`);
    // `handle` is declared further down, so `show` must not run before `divider` has returned.
    handle.ariaValueNow = String(width);
  };
  const handle = divider({
    ...{ label: 'Resize record details', className: 'record-resize', panel: 'right', step: 20, least, most },
    width: () => width,
    change(wanted, isDone) {
      // Until the change is done, the width is just shown. What is kept then is `width`, rounded
      // and clamped by `show`, not the number wanted.
      show(wanted);
      if (isDone) keep(widthKey, String(width));
    },
  });
  show(width);
  return handle;
}
