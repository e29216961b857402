// Moving a section by dragging it: onto another one to nest it, to the edges of another one to stand beside it.

import { isolated } from '../../../model/isolated.ts';
import { run } from '../../../page/results.ts';
import { moveSection } from '../../records/sections.ts';
import { startMove, type Target } from '../grid/moving.ts';
import { isLocked, mutate, table } from '../state/tables.ts';
import { slide } from './slide.ts';

type Mode = 'inside' | 'before' | 'after';
type Landing = Target & { readonly target?: string; readonly mode?: Mode; readonly isTop?: boolean };

/** How much of an entry's height, from each edge, stands for the place beside it. */
const edge = 0.24;

/**
 * `find` turns the place of the pointer into a landing, and `drop` makes the change from it; `id`
 * is the section being dragged.
 */
export function dragSection(event: PointerEvent, id: string, scrolls: HTMLElement): void {
  if (event.button !== 0 || isLocked()) return;
  const mark = (element?: Element): void => {
    for (const old of document.querySelectorAll('.section-drop')) old.classList.remove('section-drop');
    element?.classList.add('section-drop');
  };
  startMove<Landing>(event, {
    scrolls,
    find({ x, y }) {
      // The places that are only there meanwhile.
      document.body.classList.add('section-dragging');
      // Asked after the class is set, so that a place which shows up with it can already be hit.
      const under = document.elementFromPoint(x, y);
      const top = under?.closest('.section-top');
      const entry = under?.closest<HTMLElement>('[data-section]');
      const target = entry?.dataset['section'];
      mark();
      if (top) {
        mark(top);
        return { caption: 'Move to top level', isTop: true };
      }
      // Without `target` or `isTop`, a landing makes `drop` leave the table alone. A section held
      // over itself ends here, too.
      if (!entry || !target || target === id) return { caption: 'Drag to another section' };
      const { left, top: upper, width, height } = entry.getBoundingClientRect();
      const at = (y - upper) / height;
      // On an entry 40 pixels high, 8 pixels down is 0.2 and means before, 20 is 0.5 and means
      // inside, 32 is 0.8 and means after.
      const mode: Mode = at < edge ? 'before' : at > 1 - edge ? 'after' : 'inside';
      const name = table().sections?.find((section) => section.id === target)?.name ?? '';
      if (mode === 'inside') {
        mark(entry);
        return { caption: `Move into ${isolated(name)}`, target, mode };
      }
      // Two pixels high and raised by one, so the line straddles the edge.
      const line = { left, width, top: (mode === 'before' ? upper : upper + height) - 1, height: 2 };
      return { caption: `Insert ${mode} ${isolated(name)}`, target, mode, line };
    },
    drop: run(({ target, mode, isTop }) => {
      // For the top level, `target` and `mode` are undefined, which comes to the same call as the
      // button in the section's settings makes.
      if (target || isTop) return slide(() => mutate((copy) => moveSection(copy, id, target, mode)), id);
      return undefined;
    }),
    ended() {
      mark();
      document.body.classList.remove('section-dragging');
    },
  });
}
