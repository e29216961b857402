// The emoji of the picker, in rows below the names of their categories. There are thousands: only those in view are in
// the page.

import { make } from '../../../page/elements.ts';
import { rowList } from '../../../page/row-list.ts';
import type { Category, Emoji, Row } from '../../emoji-list.ts';
import { emojiImage } from './text.ts';

/** In pixels. */
const rowHeight = 39;

export type Grid = {
  readonly element: HTMLElement;
  /**
   * Replaces all rows. Without keepPlace the grid goes back to the top, as a new search needs.
   */
  draw(rows: readonly Row[], keepPlace?: boolean): void;
  show(category: Category): void;
  /** The category that is read at the top. */
  current(): Category | undefined;
  /** Goes with the arrow keys; from elsewhere, down into the first row. False for other keys, and at the edges. */
  walk(event: KeyboardEvent): boolean;
};

export function emojiGrid(pick: (emoji: string) => void): Grid {
  const element = make('div', { className: 'emoji-grid' });
  const show = rowList(element, { hasKeys: false });
  // The index of each heading among the rows drawn last. Filled from top to bottom, so its order
  // is also that of the positions, which current relies on.
  const headings = new Map<Category, number>();

  const button = ({ emoji, name }: Emoji): HTMLElement =>
    make('button', { type: 'button', title: name, ariaLabel: name, onclick: () => pick(emoji) }, emojiImage(emoji));

  return {
    element,
    draw(rows, keepPlace = false) {
      // Read before the rows change, since a shorter list could make the browser pull the position
      // back.
      const { scrollTop } = element;
      headings.clear();
      let category = '';
      show(
        rows.map((row, at) => {
          if (typeof row === 'string') {
            headings.set(row, at);
            category = row;
            return { key: row, height: rowHeight, make: () => make('h3', {}, row) };
          }
          // The same emoji can stand under "Recent" and in their own category; the category in
          // front keeps the keys of such rows apart.
          const key = `${category} ${row.map(({ emoji }) => emoji).join(' ')}`;
          return { key, height: rowHeight, make: () => make('div', { className: 'emoji-row' }, ...row.map(button)) };
        }),
      );
      element.classList.toggle('none', !rows.length);
      element.scrollTop = keepPlace ? scrollTop : 0;
    },
    show(category) {
      // Works only because headings and emoji rows share one height: a heading at index 10 lies at
      // 390 pixels. A category that isn't drawn leads to the top.
      element.scrollTop = (headings.get(category) ?? 0) * rowHeight;
    },
    current() {
      // Rounding lets a heading count slightly before it reaches the top: the one at index 10 is
      // current from 371 pixels on, as 371 / 39 is about 9.5.
      const top = Math.round(element.scrollTop / rowHeight);
      return [...headings].findLast(([, heading]) => heading <= top)?.[0];
    },
    walk({ key, target }) {
      // Just the rows that are in the page at this moment, without headings, so a step up or down
      // passes over those.
      const rows = [...element.querySelectorAll('.emoji-row')];
      const row = (target as Element).closest('.emoji-row');
      if (!row) return key === 'ArrowDown' && focus(rows[0]?.firstElementChild);
      const column = [...row.children].indexOf(target as Element);
      // Before the first row and after the last one this gives undefined, which ends in focus
      // answering false.
      const [above, below] = [-1, 1].map((by) => rows[rows.indexOf(row) + by]);
      if (key === 'ArrowRight') return focus(row.children[column + 1] ?? below?.firstElementChild);
      if (key === 'ArrowLeft') return focus(row.children[column - 1] ?? above?.lastElementChild);
      // A shorter row has nothing in that column, so its last emoji is taken: from the eighth
      // place into a row of three, the third.
      if (key === 'ArrowDown') return focus(below?.children[column] ?? below?.lastElementChild);
      return key === 'ArrowUp' && focus(above?.children[column] ?? above?.lastElementChild);
    },
  };
}

/**
 * Answers whether there was anything to go to, which walk passes on so that the picker knows if
 * the key was used.
 */
function focus(element: Element | null | undefined): boolean {
  (element as HTMLElement | null | undefined)?.focus();
  return !!element;
}
