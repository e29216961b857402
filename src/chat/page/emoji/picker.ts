// The picker of emoji: for messages, for reactions and for texts on the board. One is open at a time.

import { clamp } from '../../../model/clamp.ts';
import { readJson, textsIn } from '../../../model/reading.ts';
import { signButton } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { call, run } from '../../../page/results.ts';
import { keep, kept } from '../../../page/storage.ts';
import type { Category } from '../../emoji-list.ts';
import { emojiGrid } from './grid.ts';
import { emojiStyle } from './style.ts';
import { emojiImage } from './text.ts';
import { uploadForm } from './upload.ts';

/**
 * Called with the chosen emoji once the picker has closed.
 */
type Choose = (emoji: string) => unknown;
type EmojiList = typeof import('../../emoji-list.ts');
type Offer = {
  /** Texts on a board are plain: they can't show the workspace's own pictures. */
  readonly isPlain?: boolean;
};

/** The list is long, and the font large: both come when somebody is about to open the picker. */
export async function warmEmojiPicker(): Promise<EmojiList> {
  // Asking again is cheap: a module is loaded once, and emojiStyle is wrapped in once.
  const [list] = await Promise.all([import('../../emoji-list.ts'), emojiStyle()]);
  // Has to follow the style sheet, which brings the font. If the font fails, the picker opens all
  // the same.
  await document.fonts.load('24px "Noto Color Emoji"', '😀').catch(() => {});
  return list;
}

const [recentKey, toneKey] = ['emoji-recent', 'emoji-tone'];

const recentOnes = (): string[] => textsIn(readJson(kept(recentKey)));
/**
 * An index into the list's tones. Anything stored but a single digit from 1 to 5 counts as 0.
 */
const chosenTone = (): number => (/^[1-5]$/.test(kept(toneKey) ?? '') ? Number(kept(toneKey)) : 0);

/**
 * First a placeholder while the list loads, then the picker itself. Both have a close, so a press
 * needn't know which of them it meets.
 */
let open: { readonly anchor: Element; close(): void } | undefined;
/** The anchor of the picker that is open, or about to open. */
export const emojiPickerAnchor = (): Element | undefined => open?.anchor;

/** Opens the picker for an element, or closes it. */
export function toggleEmojiPicker(anchor: HTMLElement, choose: Choose, offer: Offer = {}): void {
  // Compared before closing, because close empties open.
  const wasOpen = open?.anchor === anchor;
  open?.close();
  if (!wasOpen) void run(openPicker)(anchor, choose, offer);
}

/**
 * Loading takes time, and another press may come meanwhile. That press closes the placeholder, so
 * open is no longer the same object and nothing is shown. After success open holds a new object,
 * which the last step leaves alone; after a failure, or if the anchor is gone, it clears the
 * placeholder.
 */
async function openPicker(anchor: HTMLElement, choose: Choose, offer: Offer): Promise<void> {
  const opening = { anchor, close: () => void (open = undefined) };
  open = opening;
  try {
    const list = await warmEmojiPicker();
    if (open === opening && anchor.isConnected) open = { anchor, close: showPicker(list, anchor, choose, offer) };
  } finally {
    if (open === opening) open = undefined;
  }
}

/** Answers the way to close it. */
function showPicker(list: EmojiList, anchor: HTMLElement, choose: Choose, { isPlain = false }: Offer): () => void {
  let all = list.allEmoji;
  let tone = chosenTone();
  const search = make('input', { type: 'search', placeholder: 'Search emoji', ariaLabel: 'Search emoji' });
  // Closing comes before choose, since close may give the focus back to the anchor and would
  // otherwise take it from wherever choose had put it.
  const pick = (emoji: string): void => {
    keep(recentKey, JSON.stringify(list.mostRecent(recentOnes(), emoji)));
    close();
    void run(choose)(emoji);
  };
  const grid = emojiGrid(pick);
  // Worked out anew at each call, so it follows the search, the tone, the recent ones and the
  // workspace's emoji that come later.
  const rows = () => list.rowsOf(all, { query: search.value, tone, recent: recentOnes() });
  const draw = (keepPlace?: boolean): void => grid.draw(rows(), keepPlace);

  const shown = Object.entries(list.categories).filter(([name]) => !isPlain || name !== 'Custom');
  const categories = shown.map(([name, sign]) => {
    const button = make('button', { type: 'button', title: name, ariaLabel: name }, emojiImage(sign));
    button.addEventListener('click', () => {
      // The grid finds headings only among the rows it drew last, so the whole list has to be back
      // before it can go to a category. Setting the value fires no input event, hence the draw.
      if (search.value) {
        search.value = '';
        draw();
      }
      grid.show(name as Category);
    });
    return button;
  });
  const markCategory = (): void => {
    const current = grid.current();
    for (const button of categories) button.classList.toggle('current', button.ariaLabel === current);
  };
  grid.element.addEventListener('scroll', markCategory, { passive: true });
  const leave = signButton('close', 'Close emoji picker', () => close());

  const tones = list.tones.map((name, at) => {
    const label = `Skin tone: ${name}`;
    const button = make('button', { type: 'button', title: label, ariaLabel: label, ariaPressed: String(at === tone) });
    button.dataset['tone'] = String(at);
    button.addEventListener('click', () => {
      tone = at;
      keep(toneKey, String(at));
      // Exactly one tone is pressed at a time.
      for (const [other, each] of tones.entries()) each.ariaPressed = String(other === at);
      // The same emoji in another tone: the reader stays where they were.
      draw(true);
    });
    return button;
  });
  const add = make('button', { type: 'button', className: 'small', hidden: isPlain }, 'Add custom emoji');
  const footer = make(
    'footer',
    {},
    add,
    make('div', { className: 'emoji-tones', role: 'group', ariaLabel: 'Skin tone' }, ...tones),
  );
  add.addEventListener('click', () => {
    // One form at a time; cancelling it frees the button again.
    add.disabled = true;
    const form = uploadForm({
      added() {
        // Opening anew asks for the workspace's emoji again, which brings in the new one. The
        // offer can be left out, as this button is hidden in a plain picker.
        close();
        toggleEmojiPicker(anchor, choose);
      },
      cancelled() {
        add.disabled = false;
        form.remove();
      },
    });
    footer.before(form);
    form.querySelector('input')?.focus();
  });

  const element = make(
    'div',
    { className: 'emoji-picker', role: 'dialog', ariaLabel: 'Choose an emoji' },
    make('nav', { ariaLabel: 'Emoji categories' }, ...categories, leave),
    search,
    grid.element,
    footer,
  );
  search.addEventListener('input', () => {
    draw();
    markCategory();
  });
  element.addEventListener('keydown', (event) => {
    // Neither the board nor the chat has a use for them.
    event.stopPropagation();
    // While an input method is composing, Enter and Escape belong to it.
    if (event.isComposing) return;
    if (event.key === 'Escape') close();
    else if (event.key === 'Enter' && event.target === search) {
      // Headings are strings and are left out, so the first found is always an emoji.
      const found = rows().flatMap((row) => (typeof row === 'string' ? [] : row));
      const wanted = search.value.trim().toLowerCase();
      // An exact name wins over an earlier partial match: " Fire " looks for "fire" first. With an
      // empty search Enter chooses nothing.
      const best = wanted && (found.find(({ name }) => name === wanted) ?? found[0]);
      if (best) pick(best.emoji);
    } else if (event.target instanceof HTMLInputElement && event.target !== search) return;
    else if (!grid.walk(event)) return;
    // Reached only by keys that were put to use. Enter on an emoji has returned before this, so
    // the browser still presses the button.
    event.preventDefault();
  });

  // One signal ends the listeners on document and window together, and also tells late answers
  // that the picker is gone.
  const listening = new AbortController();
  const { signal } = listening;
  const isOurs = (target: EventTarget | null): boolean =>
    element.contains(target as Node) || anchor.contains(target as Node);
  // The anchor counts as ours: if pressing it closed the picker here, the click that follows would
  // open it again. Capturing sees the press even where something below stops it.
  document.addEventListener('pointerdown', ({ target }) => isOurs(target) || close(), { capture: true, signal });
  const settle = (): void => (anchor.isConnected ? place(element, anchor) : close());
  addEventListener('resize', settle, { signal });
  // Tells, too, when the anchor has left the page.
  const sizes = new ResizeObserver(settle);

  function close(): void {
    // Several paths lead here. A second call must do nothing, or it could clear open after another
    // picker has taken its place.
    if (signal.aborted) return;
    listening.abort();
    sizes.disconnect();
    open = undefined;
    // Asked before the element goes, because removing it loses the focus. A press elsewhere on the
    // page can thus keep the focus it took.
    const hadFocus = element.contains(document.activeElement);
    element.remove();
    anchor.ariaExpanded = null;
    if (hadFocus) anchor.focus({ preventScroll: true });
  }

  anchor.ariaExpanded = 'true';
  // While a modal dialog is open, everything outside it is inert, so the picker has to stand
  // within.
  (anchor.closest('dialog[open]') ?? document.body).append(element);
  // Above whatever else stands there.
  element.popover = 'manual';
  // Works only once the element is in the document. A manual popover isn't closed by the browser,
  // so that rests on the listeners above.
  element.showPopover();
  // Sized before the first draw, so that the grid has its height when the rows come.
  place(element, anchor);
  sizes.observe(anchor);
  draw();
  markCategory();
  search.focus({ preventScroll: true });
  if (isPlain) return close;
  // Not waited for: the picker is usable at once, and the workspace's emoji join it later without
  // moving the reader.
  call(board.chat('emoji-list')).then(
    ({ items }) => {
      if (signal.aborted || !items.length) return;
      all = [...all, ...items.map(list.ofWorkspace)];
      draw(true);
    },
    // Without an answer there are none.
    () => {},
  );
  return close;
}

/** Above the anchor, or below it where that has the room; in the chat, above all of the composer. */
function place(element: HTMLElement, anchor: Element): void {
  // Positions are those of the window. With no title bar the top limit is 8; without a composer
  // its edge counts as 0, and the limit below is the window's.
  const at = anchor.getBoundingClientRect();
  const title = document.getElementById('titlebar')?.getBoundingClientRect().bottom ?? 0;
  const top = Math.max(8, title + 8);
  const composer = anchor.closest('#board-chat')?.querySelector('.bc-composer')?.getBoundingClientRect().top ?? 0;
  // In a window 900 high with the composer at 800, the limit is 792. The height becomes 460, and
  // for an anchor at 820 the wish of 352 is held to 332, so the picker ends 8 above the composer.
  const bottom = composer - top > 160 ? composer - 8 : innerHeight - 12;
  const width = Math.min(360, innerWidth - 24);
  const height = Math.min(460, innerHeight - 100, Math.max(120, bottom - top));
  const above = at.top - 8 - height;
  const below = at.bottom + 8;
  // Below is taken only if above would pass the top limit and below fits whole. Otherwise it goes
  // above, held within the limits even if it then covers the anchor.
  Object.assign(element.style, {
    width: `${width}px`,
    height: `${height}px`,
    left: `${clamp(at.left, 12, innerWidth - width - 12)}px`,
    top: `${clamp(above < top && below + height <= bottom ? below : above, top, bottom - height)}px`,
  });
}
