// Records in the days on which they take place: a month, a week or a day, and beside it those without dates.

import { isolated } from '../../../model/isolated.ts';
import { dateField } from '../../../page/date-field.ts';
import { button, cancelButton, openDialog, signButton } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { labelled } from '../../../page/inputs.ts';
import { run } from '../../../page/results.ts';
import { endTypes } from '../../field-types.ts';
import type { Row } from '../../table.ts';
import { dateOnly } from '../../values/dates.ts';
import { type CalendarSegment, calendarSegments } from '../../views/calendar-segments.ts';
import { localDate, shiftDay } from '../../views/schedule.ts';
import type { TableView } from '../chrome/block.ts';
import { openForm } from '../chrome/form.ts';
import { cancelMove, startMove, type Target } from '../grid/moving.ts';
import { openRecord } from '../state/open-record.ts';
import { shown } from '../state/records.ts';
import { isLocked, state, table } from '../state/tables.ts';
import { updateView, type View, view } from '../state/view.ts';
import { assigneeFilter } from './assignee-filter.ts';
import { titleOf } from './kanban-card.ts';
import { movedRecords } from './moved-records.ts';
import { createRow } from './new-record.ts';
import { offerRecordMenu } from './record-menu.ts';
import { dayFormat, moveToDay, planned, rangeOf, scheduleRecord, scheduleSettings, startField } from './schedule.ts';
import { listSetting } from './settings.ts';

/**
 * Lays records out over a month, a week or a day, with a list beside it for those without dates.
 * `calendarDate` and `calendarMode` in the view decide the period: the controls only update the
 * view, and the next draw builds the weeks from it. Records become segments, one row of cells to a
 * week, whose positions count days from the first one drawn. Segments and unscheduled rows can
 * both be dragged to a day.
 */
type Mode = NonNullable<View['calendarMode']>;

/** So many records of a day are drawn; the others are behind "+2 more". */
const laneLimit = 6;
/** In pixels. */
const laneHeight = 30;
/**
 * The room for a day's name above its records. Lane 0 starts at 32 and lane 2 at 32 + 2 × 30 = 92.
 */
const headHeight = 32;

const monthName = dayFormat({ month: 'long', year: 'numeric' });
const dayName = dayFormat({ month: 'long', day: 'numeric', year: 'numeric' });
const weekday = dayFormat({ weekday: 'short' });

/**
 * A missing or malformed date in the view counts as today.
 */
const anchor = (): string => (dateOnly(view.calendarDate) ? view.calendarDate : localDate());
const mode = (): Mode => view.calendarMode ?? 'month';

/**
 * A day without a time is read as midnight UTC, so its weekday must be asked for in UTC as well;
 * in local time it could be the day before. A Wednesday is day 3 and goes back three days, a
 * Sunday stays.
 */
const sundayBefore = (day: string): string => shiftDay(day, -new Date(day).getUTCDay());
const firstOfMonth = (day: string): string => `${day.slice(0, 7)}-01`;

/**
 * A month is drawn as six whole weeks, from the Sunday on or before its first day. Five wouldn't
 * do for each month: one of 31 days that begins on a Saturday needs 6 + 31 = 37 cells, and five
 * weeks have 35. The fixed number also keeps the calendar at the same count of rows.
 */
function period(): { first: string; days: number } {
  const day = anchor();
  if (mode() === 'day') return { first: day, days: 1 };
  return mode() === 'week'
    ? { first: sundayBefore(day), days: 7 }
    : { first: sundayBefore(firstOfMonth(day)), days: 42 };
}

function step(by: 1 | -1): void {
  const day = anchor();
  const [year = 0, month = 1] = day.split('-').map(Number);
  // Steps by month land on the first day, because a later one may not exist in the next month: the
  // 31st of January plus a month would run over into March. `Date.UTC` counts months from 0 and
  // carries over the year, so from December, 12 − 1 + 1 = 12 becomes January of the next year.
  const next =
    mode() === 'month'
      ? new Date(Date.UTC(year, month - 1 + by, 1)).toISOString().slice(0, 10)
      : shiftDay(day, by * (mode() === 'week' ? 7 : 1));
  updateView({ calendarDate: next });
}

export function calendarView(): TableView {
  const settings = scheduleSettings(assigneeFilter());
  const earlier = signButton('chevron', 'Previous calendar period', () => step(-1));
  const later = signButton('chevron', 'Next calendar period', () => step(1));
  earlier.classList.add('calendar-earlier');
  later.classList.add('calendar-later');
  const today = button('Today', () => updateView({ calendarDate: localDate() }), { className: 'outlined' });
  const heading = make('h2', { className: 'one-line', ariaLive: 'polite' });
  const scale = listSetting({
    label: 'Calendar view',
    choices: () => [
      ['day', 'Day'],
      ['week', 'Week'],
      ['month', 'Month'],
    ],
    value: mode,
    store: (calendarMode) => updateView({ calendarMode: calendarMode as Mode }),
  });
  const controls = make('div', { className: 'calendar-controls' }, earlier, today, later, heading, scale.element);
  const weeks = make('div', { className: 'calendar-weeks' });
  const unscheduled = make('aside', { className: 'calendar-unscheduled', ariaLabel: 'Unscheduled' });
  const calendar = make('div', { className: 'project-calendar' }, weeks, unscheduled);
  const missing = make('p', { className: 'project-view-missing' }, 'Add or select a Date field to schedule your rows.');
  const element = make('div', { className: 'project-schedule' }, settings.element, controls, calendar, missing);
  let drawn: readonly unknown[] = [];

  // One listener for all, as the elements inside are replaced at each draw. Whatever carries a
  // record's ID can be dragged, but only with the main button and while the table isn't locked.
  element.addEventListener('pointerdown', (event) => {
    const id = (event.target as Element).closest<HTMLElement>('[data-record]')?.dataset['record'];
    if (id && event.button === 0 && !isLocked()) dragRecords(event, id, weeks);
  });

  offerRecordMenu(element);

  return {
    element,
    stop: cancelMove,
    draw() {
      settings.draw();
      scale.draw();
      // For a week the heading names the chosen day, not the range of the week.
      heading.textContent = (mode() === 'month' ? monthName : dayName)(anchor());
      const hasDates = !!startField();
      missing.hidden = hasDates;
      calendar.hidden = !hasDates;
      // All that the drawing depends on. The parts are compared by identity, so an unchanged
      // calendar isn't rebuilt; the current day is among them because the mark of today has to
      // move after midnight.
      const now = [state, view, isLocked(), localDate()];
      if (!hasDates || now.every((part, at) => part === drawn[at])) return;
      drawn = now;
      // Remembers the label of the focused element before the redraw removes it, since its
      // successor can only be found by that. Stays false if the focus is elsewhere, so the
      // calendar doesn't pull it over.
      const focused = element.contains(document.activeElement) && document.activeElement?.ariaLabel;
      drawWeeks(weeks);
      drawUnscheduled(unscheduled);
      // What had the focus has been made anew.
      if (focused && !element.contains(document.activeElement))
        element.querySelector<HTMLElement>(`[aria-label="${CSS.escape(focused)}"]`)?.focus({ preventScroll: true });
    },
  };
}

function drawWeeks(weeks: HTMLElement): void {
  const { first, days } = period();
  const segments = calendarSegments(shown().rows, rangeOf, first, days, mode() !== 'day');
  // One list for each week, also for weeks without records, whose cells must still be drawn. 42
  // days make 6 lists, and a single day is rounded up to 1.
  const byWeek: CalendarSegment[][] = Array.from({ length: Math.ceil(days / 7) }, () => []);
  for (const segment of segments) byWeek[segment.week]!.push(segment);
  weeks.replaceChildren(...byWeek.map((inWeek, week) => weekOf(inWeek, week * 7, first, Math.min(7, days))));
}

function weekOf(segments: readonly CalendarSegment[], from: number, first: string, columns: number): HTMLElement {
  const lanes = Math.max(0, ...segments.map(({ lane }) => lane + 1));
  // Grows with the lanes up to the limit. In a month, one lane needs 60 + 30 = 90 and gets the
  // minimum of 112, four need 180, and six or more get 240.
  const least = Math.max(mode() === 'month' ? 112 : 340, 60 + laneHeight * Math.min(laneLimit, lanes));
  const hidden = segments.filter(({ lane }) => lane >= laneLimit);
  const cells = Array.from({ length: columns }, (_, at) => {
    // Both ends of a segment are inclusive, and `from + at` is the day's position in the whole
    // period. A long record beyond the lane limit is thus counted on each day that it covers.
    const rows = hidden.filter(({ start, end }) => start <= from + at && end >= from + at).map(({ row }) => row);
    // A record counts once for a day, even if several of its segments are there.
    return dayCell(shiftDay(first, from + at), [...new Set(rows)]);
  });
  const week = make('div', { className: 'calendar-week' }, ...cells);
  week.style.minHeight = `${least}px`;
  week.style.gridTemplateColumns = `repeat(${columns}, minmax(0, 1fr))`;
  for (const segment of segments) if (segment.lane < laneLimit) week.append(spanOf(segment, from, columns));
  return week;
}

function dayCell(day: string, hidden: readonly Row[]): HTMLElement {
  // Going through a number drops the leading zero, so "07" is shown as 7.
  const words = [weekday(day), make('b', {}, String(Number(day.slice(8))))];
  const name = button(words, () => updateView({ calendarMode: 'day', calendarDate: day }), {
    ...{ className: 'calendar-day-name muted', ariaLabel: `Open day ${day}` },
  });
  const add = signButton('plus', `Add row on ${day}`, () => createRow(planned(day)), {
    className: 'small',
    disabled: isLocked(),
  });
  const cell = make('div', { className: 'calendar-day' }, name, add);
  cell.dataset['day'] = day;
  // The six weeks reach into the months before and after. Comparing the first seven characters
  // compares year and month.
  cell.classList.toggle('outside-month', mode() === 'month' && day.slice(0, 7) !== anchor().slice(0, 7));
  cell.classList.toggle('calendar-today', day === localDate());
  if (hidden.length) {
    const more = button(`+${hidden.length} more`, () => showDay(day, hidden), { className: 'calendar-more muted' });
    more.ariaLabel = `Show ${hidden.length} more scheduled records on ${day}`;
    cell.append(more);
  }
  return cell;
}

function spanOf(
  { row, start, end, lane, continuesBefore, continuesAfter }: CalendarSegment,
  from: number,
  columns: number,
) {
  const title = titleOf(row);
  const range = rangeOf(row)!;
  const words = make('span', { className: 'one-line', dir: 'auto' }, title);
  const span = button([words], () => openRecord(row.id), { className: 'project-span' });
  span.ariaLabel = `Open scheduled row ${isolated(title)}`;
  // Shows the record's full range, even where this segment is only the part that falls into one
  // week.
  span.title = `${isolated(title)} · ${range.start} → ${range.end}`;
  span.dataset['record'] = row.id;
  // Shares of the week's width. With 7 columns and a week from 14, a segment from 16 to 18 starts
  // at 2/7, about 28.6%, and is 3/7 wide, about 42.9%; the 1 is added because the last day counts
  // too.
  span.style.left = `${((start - from) / columns) * 100}%`;
  span.style.width = `${((end - start + 1) / columns) * 100}%`;
  span.style.top = `${headHeight + laneHeight * lane}px`;
  if (row.color) span.style.setProperty('--c', row.color);
  span.classList.toggle('continues-before', continuesBefore);
  span.classList.toggle('continues-after', continuesAfter);
  return span;
}

function showDay(day: string, rows: readonly Row[]): void {
  const entries = rows.map((row) =>
    button(titleOf(row), () => {
      dialog.close();
      openRecord(row.id);
    }),
  );
  const list = make('div', { className: 'calendar-list' }, ...entries);
  const dialog = openDialog(`Scheduled records · ${day}`, list, make('footer', {}, cancelButton('Close')));
}

function drawUnscheduled(place: HTMLElement): void {
  const rows = shown().rows.filter((row) => !rangeOf(row));
  place.hidden = !rows.length;
  place.replaceChildren(
    make('h3', { className: 'muted' }, `Unscheduled · ${rows.length}`),
    ...rows.map((row) => {
      const title = titleOf(row);
      const open = button(title, () => openRecord(row.id), {
        className: 'row-name',
        ariaLabel: `Open row ${isolated(title)}`,
      });
      // The pointer handler of the calendar looks for this, so an unscheduled row can be dragged
      // onto a day as well.
      open.dataset['record'] = row.id;
      const schedule = signButton('calendar', `Schedule ${isolated(title)}`, () => askWhen(row), {
        className: 'small',
        disabled: isLocked(),
      });
      return make('div', {}, open, schedule);
    }),
  );
}

function askWhen(row: Row): void {
  // In this case there is no end to ask for: the field stays hidden, and saving uses the start as
  // the end.
  const isSingle = endTypes.has(startField()!.type) && !view.endColumn;
  const [start, end] = [dateField('Start', localDate()), dateField('End', localDate())];
  const until = labelled('End', end.element);
  until.hidden = isSingle;
  const save = (): Promise<boolean> => {
    const first = start.read();
    const last = isSingle ? first : end.read();
    // Days written as year, month and day sort as text in the order of time, so they can be
    // compared directly. An end on the same day is accepted.
    if (!first || !last || last < first) throw new Error('Choose an end on or after the start.');
    return scheduleRecord(row.id, first, last);
  };
  openForm(
    { title: 'Schedule record', confirm: 'Schedule', look: { disabled: isLocked() }, save },
    make('div', { className: 'field-row' }, labelled('Start', start.element), until),
  );
}

type Landing = Target & { readonly day?: string };

function dragRecords(event: PointerEvent, id: string, weeks: HTMLElement): void {
  // The records are settled when the drag begins, and so is the table they belong to. If another
  // table is open at the drop, nothing is moved.
  const ids = movedRecords(id);
  const { id: tableId } = table();
  // Takes the mark off the old cell before setting it on the new one. Called without a cell, it
  // only clears, as when the pointer leaves the days.
  const mark = (day?: HTMLElement): void => {
    for (const old of weeks.querySelectorAll('.drop-target')) old.classList.remove('drop-target');
    day?.classList.add('drop-target');
  };
  startMove<Landing>(event, {
    scrolls: weeks,
    find({ x, y }) {
      // Segments are siblings of the day cells and can cover them. Looking through all elements at
      // the point finds the cell underneath, where the topmost one alone would give the segment.
      const under = document.elementsFromPoint(x, y).find((each) => each.matches('.calendar-day'));
      const cell = under as HTMLElement | undefined;
      mark(cell);
      const day = cell?.dataset['day'];
      // Without a `day` there is only a caption, and the drop then does nothing.
      return day ? { caption: `${weekday(day)} ${dayName(day)}`, day } : { caption: 'Drag to a day' };
    },
    drop: run(({ day }) => day && table().id === tableId && moveToDay(ids, day)),
    ended: mark,
  });
}
