// Reads the page of a shared review on Frame.io, from within. The page isn't ours, and lists in it hold only what is in
// view: whoever wants all of it reads, and reads on.

import type { ShareReader } from '../share-reader.ts';

/**
 * Copies the matches into an array, so `find`, `map` and destructuring work on it; without a match
 * the first element is undefined.
 */
const all = (selector: string, within: ParentNode = document): HTMLElement[] => [
  ...within.querySelectorAll<HTMLElement>(selector),
];
const labelOf = (element: Element): string => element.getAttribute('aria-label') ?? '';
// biome-ignore lint/performance/useDomNodeTextContent: what isn't shown was never meant to be read, and lines count.
const shownText = (element: HTMLElement): string => element.innerText;
const linesOf = (element: HTMLElement): string[] =>
  shownText(element)
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);

const comment = 'comment-cell-';
/**
 * Matches by the beginning of the id; `nextComments` cuts the same prefix off to get the bare id
 * of a comment.
 */
const comments = `[id^="${comment}"]`;
const cards = '[data-finder-asset-card]';
const choice = 'Select asset ';
const group = 'Collapse ';

/** Scrolls the list on in which the element stands. Answers whether it was at its end. */
function scrollOn(element: Element | undefined): boolean {
  // The nearest ancestor that overflows and may scroll counts as the list. Without an element, or
  // without such an ancestor, the answer is true, so an empty list counts as ended.
  for (let list = element?.parentElement; list; list = list.parentElement) {
    const { scrollHeight, clientHeight, scrollTop } = list;
    // `scrollTop` can be fractional while the two heights are rounded, hence the tolerance of 2
    // pixels here and at the end.
    if (scrollHeight <= clientHeight + 2 || !/auto|scroll/.test(getComputedStyle(list).overflowY)) continue;
    if (scrollTop + clientHeight >= scrollHeight - 2) return true;
    // Less than a full view, so that neighbouring reads overlap: a list 600 pixels high moves by
    // 480, and 120 stay in view. Callers must therefore expect the same row twice.
    list.scrollBy({ top: Math.max(100, clientHeight * 0.8), behavior: 'instant' });
    return false;
  }
  return true;
}

const downloadButton = (): HTMLElement | undefined =>
  all('button, [role="button"]').find(
    (button) => shownText(button).trim() === 'Download' || labelOf(button) === 'Download',
  );

/** The entries of the menu that is open. */
const menu = (): HTMLElement[] => all('[role="menuitem"]').filter((item) => item.checkVisibility());
/**
 * The attribute covers elements that only play a button's role; `:disabled` matches native
 * controls.
 */
const isDisabled = (element: Element): boolean =>
  element.getAttribute('aria-disabled') === 'true' || element.matches(':disabled');

export const reader: ShareReader = {
  text: () => shownText(document.body).slice(0, 500),
  title: () => document.title,
  address: () => location.href,

  hasComments: () =>
    !!document.querySelector(`${comments}, [aria-label="Comments"]`) ||
    shownText(document.body).includes('All comments'),
  // From `readyState` 1 on the metadata is loaded; before that the duration is NaN, and for an
  // unbounded stream it is Infinity.
  hasVideo: () =>
    [...document.querySelectorAll('video')].some(
      ({ readyState, duration }) => readyState >= 1 && Number.isFinite(duration) && duration > 0,
    ),
  hasContent: () =>
    !!document.querySelector(`${cards}, video`) || /empty folder|no assets|no files/i.test(shownText(document.body)),

  nextComments() {
    const shown = all(comments);
    // The rows become plain strings before `scrollOn` moves the list, which may replace these
    // elements.
    const rows = shown.map((row) => ({ id: row.id.slice(comment.length), lines: linesOf(row) }));
    // Tells of the position before scrolling: false means that the list has moved and must be read
    // again.
    return { rows, isEnd: scrollOn(shown[0]) };
  },

  nextCards() {
    const region =
      document.querySelector('[aria-label="directoryContent"]') ?? document.querySelector('main, [role="main"]');
    const shown = region ? all(cards, region) : [];
    const named = region?.querySelector('section[aria-label], [role="region"][aria-label]');
    const [path] = all('[aria-label="Breadcrumb"]');
    return {
      cards: shown.map((card) => {
        // A label "Select asset Clip.mp4" gives "Clip.mp4"; a card without such a box is named by
        // its first line.
        const [box] = all(`[aria-label^="${choice}"]`, card);
        return {
          id: card.dataset['assetId'] ?? '',
          folder: card.dataset['ddActionName'] === 'finder.folder',
          name: (box ? labelOf(box).slice(choice.length) : linesOf(card)[0]) ?? '',
        };
      }),
      groups: all(`button[aria-label^="${group}"]`).flatMap((button): [string, number][] => {
        // "Collapse 1,204 files" gives 1204; a label without digits is left out.
        const [count] = /\d[\d,]*/.exec(labelOf(button)) ?? [];
        return count ? [[labelOf(button), Number(count.replaceAll(',', ''))]] : [];
      }),
      name: (named && labelOf(named)) || (path && linesOf(path).at(-1)) || '',
      isEnd: scrollOn(shown[0]),
    };
  },

  downloads: () =>
    menu().map((item, index) => ({
      ...{ index, label: labelOf(item), text: shownText(item), disabled: isDisabled(item) },
    })),

  placeOf(what) {
    // A number is the `index` from `downloads`, and holds only while the same entries are visible.
    const element = what === 'Download' ? downloadButton() : menu()[what];
    if (!element || isDisabled(element)) return null;
    element.scrollIntoView({ block: 'center', behavior: 'instant' });
    // Measured after scrolling, because the rectangle is relative to the viewport. With x 100 and
    // width 80 the middle is at 140; an element without a size can't be pressed.
    const { x, y, width, height } = element.getBoundingClientRect();
    return width && height ? { x: x + width / 2, y: y + height / 2 } : null;
  },
};
