// Records over four weeks, one line each, with a bar from their first to their last day. Those of other weeks lead there.

import { button } from '../../../page/dialog.ts';
import { make, update } from '../../../page/elements.ts';
import { run } from '../../../page/results.ts';
import { type Row as ListRow, rowList } from '../../../page/row-list.ts';
import type { Row } from '../../table.ts';
import { shiftDay } from '../../views/schedule.ts';
import type { TableView } from '../chrome/block.ts';
import { cancelMove, startMove, type Target } from '../grid/moving.ts';
import { openRecord } from '../state/open-record.ts';
import { shown } from '../state/records.ts';
import { isLocked } from '../state/tables.ts';
import { updateView } from '../state/view.ts';
import { titleOf } from './kanban-card.ts';
import { offerRecordMenu } from './record-menu.ts';
import { dayFormat, moveByDays, rangeOf, scheduleSettings, startField, timelineStart } from './schedule.ts';

/** In days. */
const span = 28;
const lineHeight = 34;

const month = dayFormat({ month: 'short' });
const date = dayFormat({ day: 'numeric' });
const short = dayFormat({ month: 'short', day: 'numeric' });
const long = dayFormat({ month: 'short', day: 'numeric', year: 'numeric' });

export function timelineView(): TableView {
  const settings = scheduleSettings();
  const days = make('div', { className: 'timeline-days' });
  const head = make('div', { className: 'timeline-line timeline-head muted' }, make('b', {}, 'Row'), days);
  const list = make('div', { className: 'project-timeline' }, head);
  const missing = make('p', { className: 'project-view-missing' }, 'Add a Date or Date range field to schedule rows.');
  const showRows = rowList(list);
  // The first day that the head shows. Empty until the first draw, which therefore always fills
  // the head; the tracks measure their offsets from it.
  let first = '';

  const lineOf = (row: Row): ListRow => ({
    key: row.id,
    height: lineHeight,
    make: () => {
      const title = button('', () => openRecord(row.id), { className: 'row-name', dir: 'auto' });
      const line = make('div', { className: 'timeline-line' }, title, make('div', { className: 'timeline-track' }));
      // `offerRecordMenu` finds the record of a right-click by this attribute.
      line.dataset['record'] = row.id;
      return line;
    },
    draw(element) {
      // Relies on the order in which `make` above puts the children: title first, then track.
      const [title, track] = element.children as unknown as [HTMLElement, HTMLElement];
      const name = titleOf(row);
      update(title, { textContent: name });
      drawTrack(track, row, name, first);
    },
  });

  offerRecordMenu(list);
  return {
    stop: cancelMove,
    element: make('div', { className: 'project-schedule' }, settings.element, list, missing),
    draw() {
      const hasDates = !!startField();
      missing.hidden = hasDates;
      list.hidden = !hasDates;
      // Drawn even when no date field exists, before the return that skips the rest.
      settings.draw();
      if (!hasDates) return;
      const start = timelineStart();
      // The 28 day labels are replaced only when the start moves, not at each draw.
      if (start !== first) {
        first = start;
        days.replaceChildren(
          ...Array.from({ length: span }, (_, at) => {
            const day = shiftDay(first, at);
            const label = make('span', { title: day }, month(day), make('b', {}, date(day)));
            label.dataset['day'] = day;
            return label;
          }),
        );
      }
      // Has to come after `first` is set, or the bars would be placed against the previous start.
      showRows(shown().rows.map(lineOf));
    },
  };
}

function drawTrack(track: HTMLElement, row: Row, name: string, first: string): void {
  const range = rangeOf(row);
  // Holds what the track is drawn from. `first` belongs to it, because the same range stands
  // elsewhere once the start moves.
  const drawn = JSON.stringify([range, name, first, row.color]);
  // Leaving an unchanged track alone also keeps the bar that is being dragged in place during a
  // redraw.
  if (track.dataset['drawn'] === drawn) return;
  track.dataset['drawn'] = drawn;
  track.replaceChildren();
  if (!range) {
    track.append(make('span', { className: 'timeline-none muted' }, 'Unscheduled'));
    return;
  }
  const offset = (Date.parse(range.start) - Date.parse(first)) / 86_400_000;
  // One more day makes the end exclusive. With `first` at 2026-09-10, a record from the 15th to
  // the 17th has offset 5 and end 8, so its bar is three days wide.
  const end = (Date.parse(range.end) - Date.parse(first)) / 86_400_000 + 1;
  // Wholly outside the four weeks: it starts on day 28 or later, or its last day lies before the
  // first one.
  if (offset >= span || end <= 0) {
    const isLater = end > 0;
    const day = make('bdi', {}, long(range.start));
    // Makes the record's first day the start of the timeline, so its bar then begins at the left
    // edge.
    const show = (): void => updateView({ timelineStart: range.start });
    const away = button(isLater ? [day, ' →'] : ['← ', day], show, { className: 'timeline-away muted' });
    away.classList.toggle('later', isLater);
    track.append(away);
    return;
  }
  const words = make('span', { className: 'one-line', dir: 'auto' }, name);
  const bar = button([words], () => openRecord(row.id), {
    ...{ className: 'project-span', title: `${range.start} → ${range.end}` },
  });
  // Cuts the bar to the visible days. Offset -2 and end 3 give 0 to 3, and `continues-before`
  // marks the side that was cut.
  const [from, to] = [Math.max(0, offset), Math.min(span, end)];
  bar.style.left = `${(from / span) * 100}%`;
  bar.style.width = `${((to - from) / span) * 100}%`;
  if (row.color) bar.style.setProperty('--c', row.color);
  bar.classList.toggle('continues-before', offset < 0);
  bar.classList.toggle('continues-after', end > span);
  bar.addEventListener('pointerdown', (event) => {
    // Only the main button drags, which leaves the right one to the record's menu.
    if (event.button === 0 && !isLocked()) dragBar(event, bar, row.id, range);
  });
  track.append(bar);
}

type Landing = Target & { readonly days: number };

/**
 * Moves the bar by whole days while the pointer moves, and stores the new dates only when it is
 * dropped.
 */
function dragBar(event: PointerEvent, bar: HTMLElement, id: string, range: { start: string; end: string }): void {
  const { clientX } = event;
  // The width of one day: a track of 840 pixels gives 30.
  const width = bar.parentElement!.offsetWidth / span;
  let isDropped = false;
  const back = (): void => void (bar.style.translate = '');
  startMove<Landing>(event, {
    scrolls: () => false,
    find({ x }) {
      // Rounds to the nearest day: at 30 pixels a day, 44 pixels make one day and 46 make two.
      const days = Math.round((x - clientX) / width);
      bar.style.translate = `${days * width}px`;
      const [from, to] = [range.start, range.end].map((day) => short(shiftDay(day, days)));
      return { days, caption: from === to ? from! : `${from} → ${to}` };
    },
    drop: run(async ({ days }) => {
      // Set before anything is awaited, because `ended` looks at it and would otherwise send the
      // bar back while the change is still being stored.
      isDropped = true;
      try {
        // So small a movement was meant as a click.
        if (days) await moveByDays(id, days);
        else openRecord(id);
      } finally {
        // Runs after a refusal or an error too, so the bar never keeps its shift.
        back();
      }
    }),
    // A dropped bar stays where it is until it is drawn there.
    ended: () => void (isDropped || queueMicrotask(() => isDropped || back())),
  });
}
