// A long list of cards, each as high as what stands in it. Only those in view are in the page; how high the others are
// is known once they have been seen, and guessed until then.

import { type Row, rowList } from '../../page/row-list.ts';

const usual = 108;
const heights = new Map<string, number>();

export const cardHeight = (key: string): number => heights.get(key) ?? usual;

export type CardList = {
  /** Each row's `height` is its `cardHeight`. */
  show(rows: readonly Row[]): void;
  /** Call it for each card that is made; its element names its row in `data-key`. */
  measure(card: HTMLElement): void;
  /** Scrolls by the least that shows the whole card. */
  reveal(key: string): void;
};

export function cardList(list: HTMLElement): CardList {
  const fill = rowList(list);
  let rows: readonly Row[] = [];
  /** A card may be revealed among others that still change their height: it is followed until they have settled. */
  let revealed: { readonly key: string; until: number } | undefined;

  const topOf = (at: number): number => {
    let top = 0;
    for (let i = 0; i < at; i++) top += cardHeight(rows[i]!.key);
    return top;
  };
  const firstInView = (): number => {
    let top = -list.scrollTop;
    return Math.max(
      0,
      rows.findIndex(({ key }) => (top += cardHeight(key)) > 0),
    );
  };
  const scrollTo = (key: string): void => {
    const at = rows.findIndex((row) => row.key === key);
    if (at < 0) return;
    const top = topOf(at);
    const bottom = top + cardHeight(key);
    if (bottom > list.scrollTop + list.clientHeight) list.scrollTop = bottom - list.clientHeight;
    if (top < list.scrollTop) list.scrollTop = top;
  };

  /** Before the frame is shown, cards make room for each other, and what is in view stays where it is. */
  const observer = new ResizeObserver((entries) => {
    const first = firstInView();
    const before = topOf(first);
    let isNew = false;
    for (const { target, borderBoxSize } of entries) {
      const key = (target as HTMLElement).dataset['key']!;
      const height = borderBoxSize[0]!.blockSize;
      // One that has left the page has none.
      if (!height || cardHeight(key) === height) continue;
      heights.set(key, height);
      isNew = true;
    }
    if (!isNew) return;
    fill(rows);
    if (revealed && performance.now() < revealed.until) scrollTo(revealed.key);
    else list.scrollTop += topOf(first) - before;
  });

  return {
    show(next) {
      rows = next;
      if (!rows.length) heights.clear();
      fill(rows);
    },
    measure: (card) => observer.observe(card),
    reveal(key) {
      const mine = { key, until: Infinity };
      revealed = mine;
      scrollTo(key);
      // The others around it are made and measured in the next frames, however late these come.
      requestAnimationFrame(() => requestAnimationFrame(() => (mine.until = performance.now() + 400)));
    },
  };
}
