// Popovers and dialogs can be moved by their header, to see what lies behind them. They open where they
// always do the next time.

import { clamp } from '../../model/clamp.ts';
import { hearFirst, holdFrames, isControl } from './drag.ts';

const handles = '.canvas-popover > header, :is(dialog, dialog > form) > :is(header, h2, h3)';
const margin = 8;

export function installFloatingHeaderDrag(): void {
  let drag: { pointer: number; panel: HTMLElement; x: number; y: number; end(): void } | undefined;

  const end = (): void => {
    drag?.end();
    drag = undefined;
  };
  hearFirst('pointerdown', (event) => {
    const { pointerId: pointer } = event;
    const header = isControl(event.target) ? null : (event.target as Element).closest<HTMLElement>(handles);
    const panel = header?.closest<HTMLElement>('.canvas-popover, dialog');
    if (event.button !== 0 || !header || !panel || panel.hidden) return;
    const box = panel.getBoundingClientRect();
    drag = { pointer, panel, x: event.clientX - box.left, y: event.clientY - box.top, end: holdFrames(panel) };
    header.setPointerCapture(pointer);
    header.addEventListener('lostpointercapture', end, { once: true });
    event.preventDefault();
    event.stopPropagation();
  });
  hearFirst('pointermove', (event) => {
    if (event.pointerId !== drag?.pointer) return;
    if (!(event.buttons & 1)) {
      end();
      return;
    }
    event.preventDefault();
    const { panel, x, y } = drag;
    const left = clamp(event.clientX - x, margin, innerWidth - panel.offsetWidth - margin);
    const top = clamp(event.clientY - y, margin, innerHeight - 60);
    const place = { position: 'fixed', margin: '0', right: 'auto', bottom: 'auto', left: `${left}px`, top: `${top}px` };
    // Whatever places the panel otherwise must give way.
    for (const [name, value] of Object.entries(place)) panel.style.setProperty(name, value, 'important');
  });
  hearFirst('pointerup', (event) => {
    if (event.pointerId === drag?.pointer) end();
  });
  hearFirst('pointercancel', end);
  addEventListener('blur', end);
}
