// The panel at the right edge that shows one record. It stays open beside the work, and keeps its width.

import { make } from '../../../page/elements.ts';
import { iconButton } from '../../../page/icons.ts';
import { keep, kept } from '../../../page/storage.ts';
import { button } from '../chrome/dialog.ts';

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

export function sidePanel(label: string, close: () => unknown): SidePanel {
  const heading = make('h2', { tabIndex: -1, dir: 'auto' });
  const status = make('p', { role: 'alert' });
  const actions = make('div', { className: 'record-actions' });
  const cross = iconButton(button('', close), 'close', 'Close record details')!;
  const header = make('header', {}, heading, status, actions, cross);
  const body = make('div', { className: 'record-body' });
  const element = make('section', { className: 'record-panel', ariaLabel: label }, header, body);
  element.append(resizeHandle(element));
  return {
    ...{ element, body, status, actions },
    name: (table, record) => heading.replaceChildren(make('span', {}, `${table} / `), record),
    focus: () => heading.focus({ preventScroll: true }),
  };
}

function resizeHandle(panel: HTMLElement): HTMLElement {
  const handle = make('div', {
    ...{ className: 'record-resize', role: 'separator', tabIndex: 0, ariaLabel: 'Resize record details' },
    ariaOrientation: 'vertical',
  });
  let width = Number(kept(widthKey)) || usual;
  const resize = (wanted: number): void => {
    width = Math.round(Math.max(320, Math.min(innerWidth - 24, wanted)));
    panel.style.setProperty('--record-width', `${width}px`);
    handle.ariaValueNow = String(width);
  };
  const change = (wanted: number): void => {
    resize(wanted);
    keep(widthKey, String(width));
  };
  resize(width);
  handle.addEventListener('keydown', (event) => {
    const step = { ArrowLeft: 20, ArrowRight: -20 }[event.key];
    if (!step) return;
    event.preventDefault();
    event.stopPropagation();
    change(width + step);
  });
  handle.addEventListener('pointerdown', (event) => {
    if (event.button !== 0) return;
    event.preventDefault();
    handle.setPointerCapture(event.pointerId);
    const start = event.clientX + panel.offsetWidth;
    handle.onpointermove = ({ clientX }) => change(start - clientX);
    handle.onlostpointercapture = () => (handle.onpointermove = null);
  });
  return handle;
}
