// The picker of emoji: for messages, for reactions and for texts on the board. One is open at a time.

import { announcement } from '../../../page/announcement.ts';
import { make } from '../../../page/elements.ts';
import { iconButton } from '../../../page/icons.ts';
import { run } from '../../../page/results.ts';
import { rowList } from '../../../page/row-list.ts';
import { keep, kept } from '../../../page/storage.ts';
import type { Category, Emoji } from '../../emoji-list.ts';
import { askEmoji } from '../ask-chat.ts';
import { emojiStyle } from './style.ts';
import { emojiImage } from './text.ts';
import { uploadForm } from './upload.ts';

type Choose = (emoji: string) => unknown;

/** The list is long, and the font large. */
const load = () => import('../../emoji-list.ts');
export async function warmEmojiPicker(): Promise<typeof import('../../emoji-list.ts')> {
  const [list] = await Promise.all([load(), emojiStyle()]);
  await document.fonts.load('24px VQEmoji', '😀').catch(() => {});
  return list;
}

const rowHeight = 39;
const [recentKey, toneKey] = ['emoji-recent', 'emoji-tone'];

function recentOnes(): string[] {
  try {
    const list: unknown = JSON.parse(kept(recentKey) ?? '[]');
    return Array.isArray(list) ? list.filter((emoji) => typeof emoji === 'string') : [];
  } catch {
    return [];
  }
}
const chosenTone = (): number => (/^[1-5]$/.test(kept(toneKey) ?? '') ? Number(kept(toneKey)) : 0);

let open: { anchor: Element; close(): void } | undefined;
/** The anchor of the picker that is open, or about to open. */
export const emojiPickerAnchor = (): Element | undefined => open?.anchor;
export const emojiPickerClosed = announcement();

/** Opens the picker for an element, or closes it. */
export function toggleEmojiPicker(anchor: HTMLElement, choose: Choose): void {
  const wasOpen = open?.anchor === anchor;
  open?.close();
  if (!wasOpen) void run(openPicker)(anchor, choose);
}

async function openPicker(anchor: HTMLElement, choose: Choose): Promise<void> {
  let isClosed = false;
  const mine = {
    anchor,
    close() {
      isClosed = true;
      if (open === mine) open = undefined;
    },
  };
  open = mine;
  const list = await warmEmojiPicker().catch((error) => {
    mine.close();
    throw error;
  });
  if (isClosed || !anchor.isConnected) {
    mine.close();
    return;
  }

  let all = list.allEmoji;
  let tone = chosenTone();
  const search = make('input', { type: 'search', placeholder: 'Search emoji', ariaLabel: 'Search emoji' });
  const grid = make('div', { className: 'emoji-grid' });
  const tools = make('nav', { ariaLabel: 'Emoji categories' });
  const toneButtons = make('div', { className: 'emoji-tones', role: 'group', ariaLabel: 'Skin tone' });
  const add = make('button', { type: 'button', className: 'small' }, 'Add custom emoji');
  const footer = make('footer', {}, add, toneButtons);
  const element = make(
    'div',
    { className: 'emoji-picker', role: 'dialog', ariaLabel: 'Choose an emoji' },
    tools,
    search,
    grid,
    footer,
  );

  const listening = new AbortController();
  const { signal } = listening;
  mine.close = () => {
    if (isClosed) return;
    isClosed = true;
    if (open === mine) open = undefined;
    listening.abort();
    places.disconnect();
    const hadFocus = element.contains(document.activeElement);
    element.remove();
    anchor.ariaExpanded = null;
    if (hadFocus) (anchor.closest('button') ?? anchor).focus({ preventScroll: true });
    emojiPickerClosed.tell();
  };

  const pick = (emoji: string): void => {
    keep(recentKey, JSON.stringify(list.mostRecent(recentOnes(), emoji)));
    mine.close();
    void run(choose)(emoji);
  };

  const show = rowList(grid, { hasKeys: false });
  const headings = new Map<Category, number>();
  const draw = (): void => {
    const rows = list.rowsOf(all, { query: search.value, tone, recent: recentOnes() });
    headings.clear();
    let category = '';
    show(
      rows.map((row, at) => {
        if (typeof row === 'string') {
          headings.set(row, at);
          category = row;
          return { key: row, height: rowHeight, make: () => make('h3', {}, row) };
        }
        const key = `${category} ${row.map(({ emoji }) => emoji).join(' ')}`;
        return { key, height: rowHeight, make: () => make('div', { className: 'emoji-row' }, ...row.map(button)) };
      }),
    );
    grid.classList.toggle('none', !rows.length);
  };
  const button = ({ emoji, name }: Emoji): HTMLElement => {
    const element = make('button', { type: 'button', title: name, ariaLabel: name }, emojiImage(emoji));
    element.addEventListener('click', () => pick(emoji));
    return element;
  };

  for (const [name, sign] of Object.entries(list.categories)) {
    const tool = make('button', { type: 'button', title: name, ariaLabel: name }, emojiImage(sign));
    tool.addEventListener('click', () => {
      if (search.value) {
        search.value = '';
        draw();
      }
      grid.scrollTop = (headings.get(name as Category) ?? 0) * rowHeight;
    });
    tools.append(tool);
  }
  const leave = iconButton(make('button', { type: 'button' }), 'close', 'Close emoji picker')!;
  leave.addEventListener('click', () => mine.close());
  tools.append(leave);
  /** The category that is read at the top. */
  const markCategory = (): void => {
    const at = Math.round(grid.scrollTop / rowHeight);
    const current = [...headings].findLast(([, heading]) => heading <= at)?.[0];
    for (const tool of tools.children) tool.classList.toggle('current', tool.ariaLabel === current);
  };
  grid.addEventListener('scroll', markCategory, { passive: true });

  const drawTones = (): void => {
    for (const [at, each] of [...toneButtons.children].entries()) each.ariaPressed = String(at === tone);
  };
  for (const [at, name] of list.tones.entries()) {
    const label = `Skin tone: ${name}`;
    const swatch = make('button', { type: 'button', title: label, ariaLabel: label });
    swatch.dataset['tone'] = String(at);
    swatch.addEventListener('click', () => {
      tone = at;
      keep(toneKey, String(at));
      const { scrollTop } = grid;
      draw();
      grid.scrollTop = scrollTop;
      drawTones();
    });
    toneButtons.append(swatch);
  }

  search.addEventListener('input', () => {
    grid.scrollTop = 0;
    draw();
    markCategory();
  });
  element.addEventListener('keydown', (event) => {
    // Neither the board nor the chat has a use for them.
    event.stopPropagation();
    if (event.isComposing) return;
    if (event.key === 'Escape') mine.close();
    else if (event.key === 'Enter' && event.target === search)
      grid.querySelector<HTMLElement>('.emoji-row button')?.click();
    else if (!walk(event, grid, search)) return;
    event.preventDefault();
  });
  add.addEventListener('click', () => {
    add.disabled = true;
    const form = uploadForm({
      added() {
        mine.close();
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

  document.addEventListener(
    'pointerdown',
    ({ target }) => {
      if (!element.contains(target as Node) && !anchor.contains(target as Node)) mine.close();
    },
    { capture: true, signal },
  );
  const settle = (): void => (anchor.isConnected ? place(element, anchor) : mine.close());
  addEventListener('resize', settle, { signal });
  const places = new ResizeObserver(settle);

  anchor.ariaExpanded = 'true';
  (anchor.closest('dialog[open]') ?? document.body).append(element);
  // Above whatever else stands there.
  element.popover = 'manual';
  element.showPopover();
  place(element, anchor);
  places.observe(anchor);
  draw();
  drawTones();
  markCategory();
  search.focus({ preventScroll: true });

  askEmoji('emoji-list', {}).then(
    ({ items }) => {
      if (isClosed || !items.length) return;
      all = [...all, ...items.map(list.ofWorkspace)];
      const { scrollTop } = grid;
      draw();
      grid.scrollTop = scrollTop;
    },
    () => {},
  );
}

/** The arrow keys go from the search into the emoji, and about there. */
function walk({ key, target }: KeyboardEvent, grid: HTMLElement, search: HTMLElement): boolean {
  const rows = [...grid.querySelectorAll<HTMLElement>('.emoji-row')].sort((a, b) => a.offsetTop - b.offsetTop);
  const row = (target as Element).closest<HTMLElement>('.emoji-row');
  const focus = (next: Element | null | undefined): boolean => {
    (next as HTMLElement | null | undefined)?.focus();
    return !!next;
  };
  if (!row) return target === search && key === 'ArrowDown' && focus(rows[0]?.firstElementChild);
  const column = [...row.children].indexOf(target as Element);
  const next = (by: number): HTMLElement | undefined => rows[rows.indexOf(row) + by];
  if (key === 'ArrowRight') return focus(row.children[column + 1] ?? next(1)?.firstElementChild);
  if (key === 'ArrowLeft') return focus(row.children[column - 1] ?? next(-1)?.lastElementChild);
  if (key === 'ArrowDown') return focus(next(1)?.children[column] ?? next(1)?.lastElementChild);
  if (key === 'ArrowUp') return focus(next(-1)?.children[column] ?? next(-1)?.lastElementChild ?? search);
  return false;
}

/** Above the anchor; in the chat, above all of the composer. */
function place(element: HTMLElement, anchor: Element): void {
  const at = anchor.getBoundingClientRect();
  const title = document.querySelector('#titlebar')?.getBoundingClientRect().bottom ?? 0;
  const top = Math.max(8, title + 8);
  const composer = anchor.closest('#board-chat')?.querySelector('.bc-composer')?.getBoundingClientRect().top ?? 0;
  const bottom = composer - top > 160 ? composer - 8 : innerHeight - 12;
  const width = Math.min(360, innerWidth - 24);
  const height = Math.min(460, innerHeight - 100, Math.max(120, bottom - top));
  const within = (wanted: number, least: number, most: number): number => Math.max(least, Math.min(wanted, most));
  Object.assign(element.style, {
    width: `${width}px`,
    height: `${height}px`,
    left: `${within(at.left, 12, innerWidth - width - 12)}px`,
    top: `${within(at.top - 8 - height, top, bottom - height)}px`,
  });
}
