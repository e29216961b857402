// An edge of a panel that changes its width: dragged, or with the keys.

import { clamp } from '../../../model/clamp.ts';
import { make } from '../../../page/elements.ts';
import { whileHeld } from '../../../page/held.ts';

type Options = {
  readonly label: string;
  readonly className: string;
  /** On which side of the edge the panel lies. */
  readonly panel: 'left' | 'right';
  /** In pixels, for a press of an arrow key. */
  readonly step: number;
  readonly least: number;
  most(): number;
  width(): number;
  /** What a drag may ask for. The keys go as far as they are pressed. */
  held?(wanted: number): number;
  /** `isDone` is false as long as it is being dragged. */
  change(width: number, isDone: boolean): void;
};

export function divider({ label, className, panel, step, ...edge }: Options): HTMLElement {
  const element = make('div', {
    ...{ className: `panel-divider ${className}`, tabIndex: 0, role: 'separator' },
    ...{ ariaLabel: label, ariaOrientation: 'vertical' },
  });
  const widens = panel === 'left' ? 1 : -1;
  element.addEventListener('keydown', (event) => {
    const width = edge.width();
    const wanted = {
      ...{ ArrowLeft: width - widens * step, ArrowRight: width + widens * step },
      ...{ Home: edge.least, End: edge.most() },
    }[event.key];
    if (wanted === undefined) return;
    event.preventDefault();
    event.stopPropagation();
    edge.change(wanted, true);
  });
  whileHeld(element, ({ clientX: from }) => {
    const start = edge.width();
    let wanted = start;
    return {
      move({ clientX }) {
        const moved = start + widens * (clientX - from);
        wanted = edge.held?.(moved) ?? clamp(moved, edge.least, edge.most());
        edge.change(wanted, false);
      },
      end() {
        if (wanted !== start) edge.change(wanted, true);
      },
    };
  });
  return element;
}
