// Dates are typed as the user's country writes them, or as "2026-09-14", and picked in the browser's calendar. Its own field
// reads 9/14/26 as the year 26.

import { isolated } from '../model/isolated.ts';
import { make } from './elements.ts';
import { iconButton } from './icons.ts';
import { typedDate, writtenDate } from './typed.ts';

export type DateField = {
  readonly element: HTMLElement;
  readonly input: HTMLInputElement;
  /** A date as "2026-09-14", or '' for none. */
  write(date: string): void;
  /** Fails if something else was typed. */
  read(): string;
};

/** `name` is what its failure calls it. */
export function dateField(name: string, date = ''): DateField {
  const input = make('input', { ariaLabel: name, autocomplete: 'off', spellcheck: false });
  const write = (date: string): void => void (input.value = date && writtenDate(date));
  write(date);
  // Half a date isn't anybody's concern yet.
  input.addEventListener('input', (event) => {
    if (input.value.trim() && !isDate.test(typedDate(input.value))) event.stopPropagation();
  });
  // Whoever types 1.2.26 sees which day it is.
  input.addEventListener('change', () => {
    if (isDate.test(typedDate(input.value))) write(typedDate(input.value));
  });
  return {
    ...{ input, write },
    element: make('span', { className: 'date-field' }, input, calendarFor(input)),
    read() {
      const typed = input.value.trim();
      const date = typedDate(typed);
      if (typed && !isDate.test(date)) {
        input.focus();
        throw new Error(`Use YYYY-MM-DD for ${isolated(name)}`);
      }
      return date;
    },
  };
}

const isDate = /^\d{4}-\d\d-\d\d$/;

/** A button that opens the calendar. The day that is picked there is written into the field. */
export function calendarFor(field: HTMLInputElement): HTMLElement {
  const days = make('input', { type: 'date', tabIndex: -1, max: '9999-12-31' });
  const open = iconButton(make('button', { type: 'button', tabIndex: -1 }), 'calendar', 'Open calendar')!;
  // The field keeps the focus, and with it what is typed there.
  open.addEventListener('pointerdown', (event) => event.preventDefault());
  open.addEventListener('mousedown', (event) => event.preventDefault());
  open.addEventListener('click', () => {
    field.focus();
    days.value = typedDate(field.value);
    days.showPicker();
  });
  days.addEventListener('change', (event) => {
    event.stopPropagation();
    field.value = days.value && writtenDate(days.value);
    for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }));
  });
  days.addEventListener('input', (event) => event.stopPropagation());
  return make('span', { className: 'date-calendar' }, open, days);
}
