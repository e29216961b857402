// The marks above a timeline: comments in one row, drawings in another. Each jumps to its moment; one that stands for
// several lets the user choose.

import { clamp } from '../../model/clamp.ts';
import { startOf } from '../../model/start-of.ts';
import { make } from '../../page/elements.ts';
import { authorInitials } from '../comments.ts';
import { type Entry, type Mark, timelineMarks } from '../markers.ts';

/**
 * What the strip leaves to its user: how times read, which entry is chosen and what a jump does.
 */
type Options = {
  /** How a time reads. */
  label(seconds: number): string;
  isChosen(entry: Entry): boolean;
  jumpTo(entry: Entry): void;
  /** Further classes of a comment's mark. */
  look?(entry: Entry): string;
};

/**
 * In pixels, to keep the picker from reaching past the strip's right end.
 */
const pickerWidth = 230;

/**
 * Keeps at most one picker open per strip, held in `picker`.
 */
export function timelineStrip(strip: HTMLElement, { label, isChosen, jumpTo, look }: Options) {
  let picker: HTMLElement | undefined;

  // A mark is named and styled after its first entry. One with an end also gets a bar, placed
  // before the button so that the button is painted over it.
  function elements(mark: Mark): HTMLElement[] {
    const { entries, start, end } = mark;
    const [first] = entries as [Entry];
    const isComment = first.kind === 'comment';
    const time = label(first.start);
    const title =
      entries.length > 1
        ? `${entries.length} ${first.kind}s near ${time}`
        : `${isComment ? 'Comment' : 'Drawing'} at ${time}: ${first.text}`;
    // Several entries show their number, a single comment its author's initials, and a single
    // drawing nothing.
    const text = entries.length > 1 ? String(entries.length) : isComment ? authorInitials(first.author ?? '') : '';
    const button = make('button', { type: 'button', title, ariaLabel: title }, text);
    button.className = `review-mark ${first.kind} ${look?.(first) ?? ''}`;
    button.classList.toggle('chosen', isComment && entries.some(isChosen));
    // Start and end are fractions of the strip: 0.25 to 0.5 puts the bar at 25% with a width of
    // 25%.
    button.style.left = `${start * 100}%`;
    button.addEventListener('click', () => (entries.length > 1 ? open(mark) : jumpTo(first)));
    if (end === undefined) return [button];
    const bar = make('span', { className: `review-mark-range ${first.kind}` });
    bar.style.left = `${start * 100}%`;
    bar.style.width = `${(end - start) * 100}%`;
    return [bar, button];
  }

  function open({ entries, start }: Mark): void {
    close();
    const made = make('div', {
      className: 'vq-menu-surface review-picker',
      role: 'menu',
      ariaLabel: 'Choose a moment',
    });
    made.append(
      ...entries.map((entry) => {
        const text = `${label(entry.start)} · ${startOf(entry.text, 70)}`;
        const row = make(
          'button',
          { type: 'button', className: 'vq-menu-row', role: 'menuitem' },
          make('span', { className: 'vq-menu-label' }, text),
        );
        row.addEventListener('click', () => {
          close();
          jumpTo(entry);
        });
        return row;
      }),
    );
    made.popover = 'auto';
    const { left, top, width } = strip.getBoundingClientRect();
    // On a strip of 600 pixels, a start of 0.8 gives 480 − 110 = 370, just the most allowed, and
    // 0.1 gives −50, which becomes 0.
    const x = clamp(start * width - 110, 0, width - pickerWidth);
    // Anchored by its bottom edge, so the picker grows upwards from 8 pixels above the strip,
    // however many rows it has.
    Object.assign(made.style, { left: `${left + x}px`, bottom: `${innerHeight - top + 8}px` });
    // The next one may be open by then.
    made.addEventListener('toggle', ({ newState }) => newState === 'closed' && picker === made && close());
    strip.parentElement!.append(made);
    // A popover can only be shown once it is in the document.
    made.showPopover();
    made.querySelector('button')?.focus();
    picker = made;
  }

  function close(): void {
    const closing = picker;
    picker = undefined;
    closing?.remove();
  }

  return {
    close,
    /** Without a known duration there is no place for any. */
    show(entries: readonly Entry[], duration: number | undefined): void {
      // An open picker lists entries of the marks that are about to be replaced.
      close();
      // A strip that isn't laid out has a width of 0, and 500 pixels are assumed for it.
      const marks = duration ? timelineMarks(entries, duration, strip.clientWidth || 500) : [];
      strip.replaceChildren(...marks.flatMap(elements));
    },
  };
}
