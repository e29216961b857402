// What the calendar and the timeline share: which fields say when records take place, and how they are changed there.

import { dateField } from '../../../page/date-field.ts';
import { make } from '../../../page/elements.ts';
import { type Choice, choicesOf } from '../../../page/inputs.ts';
import { run } from '../../../page/results.ts';
import { endTypes, scheduleTypes } from '../../field-types.ts';
import type { Column, Row } from '../../table.ts';
import { dateOnly } from '../../values/dates.ts';
import { type DayRange, localDate, rowDates, scheduleValues, shiftDates } from '../../views/schedule.ts';
import type { Block } from '../chrome/block.ts';
import { mutate, table } from '../state/tables.ts';
import { updateView, view } from '../state/view.ts';
import { listSetting, settingsLine } from './settings.ts';

const dateFields = (): Column[] => table().columns.filter(({ type }) => scheduleTypes.has(type));

/** The field that holds the start, or all of it. */
export const startField = (): Column | undefined =>
  dateFields().find(({ id }) => id === view.startColumn) ?? dateFields()[0];

export const startChoices = (): Choice[] => choicesOf(dateFields());
export const endChoices = (startId: string | undefined): Choice[] =>
  choicesOf(
    dateFields().filter(({ id, type }) => endTypes.has(type) && id !== startId),
    'None',
  );

export const rangeOf = (row: Row): DayRange | null => rowDates(table(), row, startField()?.id, view.endColumn);

export const timelineStart = (): string => (dateOnly(view.timelineStart) ? view.timelineStart : localDate());

/** A day as people write it; `format` is for days, which have no time zone. */
export const dayFormat = (format: Intl.DateTimeFormatOptions): ((day: string) => string) => {
  const formatter = new Intl.DateTimeFormat(undefined, { ...format, calendar: 'gregory', timeZone: 'UTC' });
  return (day) => formatter.format(Date.parse(day));
};

/** Puts records on a day. Those that have dates keep their length; all are stored together. */
export const moveToDay = (ids: readonly string[], day: string): Promise<boolean> =>
  changeRecords(ids, (row) => {
    const start = rangeOf(row)?.start;
    return start ? shifted(row, daysBetween(start, day)) : planned(day);
  });

export const moveByDays = (id: string, days: number): Promise<boolean> =>
  changeRecords([id], (row) => shifted(row, days));

export const scheduleRecord = (id: string, first: string, last: string): Promise<boolean> =>
  changeRecords([id], () => planned(first, last));

const shifted = (row: Row, days: number): Row['values'] =>
  shiftDates(table(), row, startField()?.id, view.endColumn, days);

/** The values of a record that takes place then. */
export const planned = (first: string, last = first): Row['values'] =>
  scheduleValues(table(), startField()?.id, view.endColumn, first, last);

const daysBetween = (from: string, to: string): number => Math.round((Date.parse(to) - Date.parse(from)) / 86_400_000);

const changeRecords = (ids: readonly string[], change: (row: Row) => Row['values']): Promise<boolean> =>
  mutate((copy) => {
    for (const row of copy.rows) if (ids.includes(row.id)) Object.assign(row.values, change(row));
  });

/** Their line of settings; `more` stands at its end. */
export function scheduleSettings(...more: readonly Block[]): Block {
  const start = listSetting({
    ...{ label: 'Start/date field', choices: startChoices, value: () => startField()?.id ?? '' },
    store: (startColumn) => updateView({ startColumn, ...(view.endColumn === startColumn && { endColumn: '' }) }),
  });
  const end = listSetting({
    ...{ label: 'End date field', choices: () => endChoices(startField()?.id), value: () => view.endColumn ?? '' },
    store: (endColumn) => updateView({ endColumn }),
  });
  // With more than four digits for its year, typing a date would go on for ever.
  const from = dateField('Timeline starts');
  // Without a date, the timeline starts today, whatever day that is.
  from.input.addEventListener(
    'change',
    run(() => updateView({ timelineStart: from.read() || undefined })),
  );
  from.input.addEventListener('blur', () => from.write(timelineStart()));
  const label = make('label', { className: 'project-setting muted' }, 'Timeline starts', from.element);
  return {
    element: settingsLine(start.element, end.element, label, ...more.map(({ element }) => element)),
    draw() {
      for (const block of [start, end, ...more]) block.draw();
      if (from.input !== document.activeElement) from.write(timelineStart());
    },
  };
}
