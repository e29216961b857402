// Popovers and dialogs can be moved by their header, to see what lies behind them. They open where they
// always do the next time.

import { clamp } from '../../model/clamp.ts';
import { dragPanel, hearFirst, isControl } from './drag.ts';

const handles = '.canvas-popover > header, :is(dialog, dialog > form) > :is(header, h2, h3)';
const margin = 8;

export function installFloatingHeaderDrag(): void {
  hearFirst('pointerdown', (press) => {
    const header = isControl(press.target) ? null : (press.target as Element).closest<HTMLElement>(handles);
    const panel = header?.closest<HTMLElement>('.canvas-popover, dialog');
    if (press.button !== 0 || !header || !panel || panel.hidden) return;
    dragPanel(press, header, panel, (x, y) => {
      const left = clamp(x, margin, innerWidth - panel.offsetWidth - margin);
      const top = clamp(y, margin, innerHeight - 60);
      const place = {
        position: 'fixed',
        margin: '0',
        right: 'auto',
        bottom: 'auto',
        left: `${left}px`,
        top: `${top}px`,
      };
      // Whatever places the panel otherwise must give way.
      for (const [name, value] of Object.entries(place)) panel.style.setProperty(name, value, 'important');
    });
  });
}
