// The marks above the timeline: comments in one row, drawings in another. Each jumps to its moment; one that stands for
// several lets the user choose.

import { byId, make } from '../../page/elements.ts';
import { nextFrame } from '../../page/frames.ts';
import { initials } from '../comments.ts';
import { commentEntry, drawingEntry, type Entry, type Mark, timelineMarks } from '../markers.ts';
import { drawingsOn } from './drawings.ts';
import { activeComment, jumpReview, notes, reviewRendered } from './feed.ts';
import { duration, playerChanged } from './player.ts';
import { review, reviewClosed } from './session.ts';
import { reviewLabel } from './settings.ts';

let picker: HTMLElement | undefined;
const pickerWidth = 230;

function drawTimeline(): void {
  closePicker();
  const strip = byId('review-markers');
  const length = duration();
  if (!review || !length) {
    strip.replaceChildren();
    return;
  }
  const entries = [...notes.map(commentEntry), ...drawingsOn(review.item).map(drawingEntry)];
  const marks = timelineMarks(entries, length, strip.clientWidth || 500);
  strip.replaceChildren(...marks.flatMap(markElements));
}

function markElements(mark: Mark): HTMLElement[] {
  const { entries, start, end } = mark;
  const [first] = entries as [Entry];
  const isComment = first.kind === 'comment';
  const time = reviewLabel(first.start);
  const label =
    entries.length > 1
      ? `${entries.length} ${first.kind}s near ${time}`
      : `${isComment ? 'Comment' : 'Drawing'} at ${time}: ${first.text}`;
  const text = entries.length > 1 ? String(entries.length) : isComment ? initials(first.author ?? '') : '';
  const button = make('button', { type: 'button', title: label, ariaLabel: label }, text);
  button.className = `review-mark ${first.kind}`;
  button.classList.toggle('chosen', isComment && entries.some(({ id }) => id === activeComment));
  button.style.left = `${start * 100}%`;
  button.addEventListener('click', () => (entries.length > 1 ? openPicker(mark) : jumpTo(first)));
  if (end === undefined) return [button];
  const bar = make('span', { className: `review-mark-range ${first.kind}` });
  bar.style.left = `${start * 100}%`;
  bar.style.width = `${(end - start) * 100}%`;
  return [bar, button];
}

const jumpTo = ({ kind, start, id }: Entry): void => jumpReview(start, kind === 'comment' ? id : undefined);

function openPicker({ entries, start }: Mark): void {
  closePicker();
  const strip = byId('review-markers');
  const made = make('div', { className: 'vq-menu-surface review-picker', role: 'menu', ariaLabel: 'Choose a moment' });
  made.append(
    ...entries.map((entry) => {
      const text = `${reviewLabel(entry.start)} · ${entry.text.slice(0, 70)}`;
      const label = make('span', { className: 'vq-menu-label' }, text);
      const row = make('button', { type: 'button', className: 'vq-menu-row', role: 'menuitem' }, label);
      row.addEventListener('click', () => {
        closePicker();
        jumpTo(entry);
      });
      return row;
    }),
  );
  made.popover = 'auto';
  const { left, top, width } = strip.getBoundingClientRect();
  const x = Math.max(0, Math.min(start * width - 110, width - pickerWidth));
  Object.assign(made.style, { left: `${left + x}px`, bottom: `${innerHeight - top + 8}px` });
  made.addEventListener('toggle', ({ newState }) => newState === 'closed' && closePicker());
  byId('review-transport').append(made);
  made.showPopover();
  made.querySelector('button')?.focus();
  picker = made;
}

function closePicker(): void {
  const closing = picker;
  picker = undefined;
  closing?.remove();
}

export function installTimeline(): void {
  const work = { draw: drawTimeline };
  const soon = (): void => nextFrame(work);
  reviewRendered.hear(soon);
  reviewClosed.hear(closePicker);
  let known: number | undefined;
  playerChanged.hear(() => {
    if (duration() !== known) soon();
    known = duration();
  });
  new ResizeObserver(soon).observe(byId('review-markers'));
}
