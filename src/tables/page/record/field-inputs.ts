// What stands in the details of a record for each field: what changes its value, in the form that suits its type.

import { isolated } from '../../../model/isolated.ts';
import { type DateField, dateField } from '../../../page/date-field.ts';
import { make } from '../../../page/elements.ts';
import { type Choice, choicesOf, fillSelect, labelled, ticked } from '../../../page/inputs.ts';
import { holds } from '../../field-types.ts';
import { type Column, cellTextLimit, type Link, type Range, type Value } from '../../table.ts';
import { coerce } from '../../values/cell-input.ts';
import { isList, plainValue } from '../../values/values.ts';
import { optionColor } from '../cells/choices.ts';
import { typedValue, writtenValue } from '../cells/typed-value.ts';
import { pasteWritten } from '../grid/clipboard.ts';
import { personName, state, table } from '../state/tables.ts';
import { type DateTimeFields, dateTimeFields } from './date-time.ts';

export type FieldInput = {
  readonly element: HTMLElement;
  /** Takes the stored value. Never called while the user is at it. */
  write(value: Value | undefined): void;
  /** The value to store. Fails with the reason why there is none. */
  read(): Value;
};

/**
 * The name column is settled before its type is looked at, so a formula or a date there is still
 * edited as text. `editedField` decides which column that is.
 */
export function fieldInput(column: Column, isName: boolean): FieldInput {
  if (isName) return nameInput(column);
  return (makers[column.type] ?? plainInput)(column);
}

/**
 * Types that aren't listed get `plainInput`, so a new type works as a line of text until it has a
 * maker here. The makers are function declarations, which is why they can be named before they are
 * defined.
 */
const makers: Partial<Record<Column['type'], (column: Column) => FieldInput>> = {
  checkbox: tickInput,
  choice: selectInput,
  person: selectInput,
  multi: tagsInput,
  longtext: longInput,
  link: linkInput,
  date: dateInput,
  daterange: rangeInput,
  datetime: momentInput,
  datetimerange: momentInput,
};

/**
 * Turns raw input into a value that fits the column. Members are passed along for columns that
 * hold people; with no state the list is empty.
 */
const take = (column: Column, input: unknown): Value => coerce(column, input, state?.members ?? []);

function plainInput(column: Column): FieldInput {
  const field = make('input', { ariaLabel: column.name, autocomplete: 'off', dir: 'auto' });
  // Goes by what the type holds, not by the type itself, so that types which hold a number or
  // seconds share the decimal keyboard and the error text below.
  const isNumber = ['number', 'seconds'].includes(holds(column.type));
  if (isNumber) field.inputMode = 'decimal';
  if (holds(column.type) === 'timecode') field.placeholder = 'HH:MM:SS:FF';
  pasteWritten(field, column);
  return {
    element: field,
    write: (value) => void (field.value = writtenValue(column, value)),
    read() {
      try {
        return take(column, typedValue(column, field.value));
      } catch (error) {
        // A number that can't be read gets a short message with the name of the field, and the
        // first error stays attached as its cause. Errors of other types pass through with their
        // own words. `editedField` shows the message beside the field.
        throw isNumber ? new Error(`Check ${isolated(column.name)}.`, { cause: error }) : error;
      }
    },
  };
}

function dateInput({ name }: Column): FieldInput {
  const field = dateField(name);
  // What the date field reads is stored as it is, without passing through `take`.
  return { element: field.element, write: (value) => field.write(plainValue(value)), read: field.read };
}

/** A name is a text, whatever makes the names of others. */
function nameInput({ name }: Column): FieldInput {
  // `maxLength` stops typing and pasting at the limit. It doesn't cut a value that is set from
  // code, so a longer stored name is still shown whole.
  const field = make('input', { ariaLabel: name, autocomplete: 'off', dir: 'auto', maxLength: cellTextLimit });
  return { element: field, write: (value) => void (field.value = plainValue(value)), read: () => field.value };
}

/**
 * Leans on the browser's own check of the input. An empty field counts as valid here, since none
 * is marked as required, so clearing an address is allowed. The focus moves before the throw, so
 * that the user lands on the field at fault.
 */
function checked(field: HTMLInputElement, name: string): string {
  if (field.validity.valid) return field.value;
  field.focus();
  throw new Error(`Check ${isolated(name)}.`);
}

function tickInput({ name }: Column): FieldInput {
  const field = make('input', { type: 'checkbox', ariaLabel: name });
  return {
    element: make('div', { className: 'record-value' }, field),
    // Only a real `true` ticks the box; a missing value or a text such as "true" leaves it clear.
    write: (value) => void (field.checked = value === true),
    read: () => field.checked,
  };
}

function selectInput(column: Column): FieldInput {
  const select = make('select', { ariaLabel: column.name });
  return {
    element: select,
    // The choices are built again at each write, so new members or options show up with the next
    // one. A missing value counts as an empty text and selects "Empty".
    write(value = '') {
      const chosen = plainValue(value);
      const choices: Choice[] =
        holds(column.type) === 'person'
          ? choicesOf(state?.members ?? [])
          : (column.options ?? []).map((option): Choice => [option, option, optionColor(column, option)]);
      // Somebody who has left the board, or an option that is gone.
      if (chosen && !choices.some(([id]) => id === chosen))
        choices.push([chosen, (holds(column.type) === 'person' && personName(chosen)) || chosen]);
      // A chosen value that is no longer offered was added above, because a select can't show a
      // value without an option, and the next read would then lose it. With options A and B and
      // the stored value C, the list is Empty, A, B, C, with C selected.
      fillSelect(select, [['', 'Empty'], ...choices], chosen);
    },
    read: () => take(column, select.value),
  };
}

function tagsInput(column: Column): FieldInput {
  const boxes = (column.options ?? []).map((value) => make('input', { type: 'checkbox', value }));
  // The tags are kept apart from the boxes, because a stored tag may have no box any more. With
  // the options a and b and the stored tags a and old, ticking b gives a, old, b; reading the
  // boxes alone would drop old.
  let tags: readonly string[] = [];
  for (const box of boxes)
    box.addEventListener('input', () => {
      // The tag is taken out first in both cases, so it can't be there twice. One that is unticked
      // and ticked again moves to the end. This listener sits on the box, so `tags` is up to date
      // before the event bubbles to the fieldset of `editedField`.
      const others = tags.filter((tag) => tag !== box.value);
      tags = box.checked ? [...others, box.value] : others;
    });
  return {
    element: make('div', { className: 'record-ticks' }, ...boxes.map((box) => ticked(box.value, box))),
    write(value) {
      tags = isList(value) ? value.map(plainValue) : [];
      for (const box of boxes) box.checked = tags.includes(box.value);
    },
    read: () => [...tags],
  };
}

function longInput({ name }: Column): FieldInput {
  const field = make('textarea', { rows: 4, ariaLabel: name, dir: 'auto' });
  return {
    element: field,
    write: (value) => void (field.value = plainValue(value)),
    read() {
      // There is no `maxLength` here: a text that is too long stays in the field to be shortened,
      // and is refused when read instead of being cut off unseen.
      if (field.value.length > cellTextLimit) throw new Error(`${isolated(name)} is too long.`);
      return field.value;
    },
  };
}

function linkInput(column: Column): FieldInput {
  const url = make('input', { type: 'url', autocomplete: 'off' });
  const label = make('input', { maxLength: 300, autocomplete: 'off', dir: 'auto' });
  return {
    element: make('div', { className: 'record-pair' }, labelled('URL', url), labelled('Display text', label)),
    write(value) {
      // `Object` turns a missing value into an empty object, so both fields are cleared instead of
      // failing. A plain text is taken as the address, with no display text.
      const link = Object(value) as { url?: string; label?: string };
      url.value = typeof value === 'string' ? value : (link.url ?? '');
      label.value = link.label ?? '';
    },
    read() {
      const link = take(column, checked(url, column.name)) as Link | '';
      // When `take` gives an empty text, that is the value, and the display text isn't stored with
      // it. Otherwise the label typed here replaces the one that `take` made.
      return link && { ...link, label: label.value };
    },
  };
}

function rangeInput(column: Column): FieldInput {
  const [start, end] = [dateField('Start'), dateField('End')];
  const inset = ({ element, input }: DateField): HTMLElement =>
    make('label', { className: 'record-inset' }, make('span', { className: 'muted' }, input.ariaLabel!), element);
  return {
    element: make('div', { className: 'record-pair' }, inset(start), inset(end)),
    write(value) {
      // As with links, `Object` makes a missing value an empty range, which clears both ends.
      const range = Object(value) as Partial<Range>;
      start.write(range.start ?? '');
      end.write(range.end ?? '');
    },
    read() {
      const [from, to] = [start.read(), end.read()];
      // Both ends go through `take` as one text, in the written form of a range. With only a start
      // it is that date, the arrow and nothing after it, and `take` decides whether that will do.
      // With neither, the range is empty and `take` isn't asked.
      return from || to ? take(column, `${from} → ${to}`) : '';
    },
  };
}

function momentInput(column: Column): FieldInput {
  const element = make('div');
  // Has no value until the first write, so `read` must not be called before it. The first `draw`
  // of `editedField` sees to that, as nothing has been shown by then.
  let fields: DateTimeFields;
  return {
    element,
    write(value) {
      fields = dateTimeFields(column, value, table().timeZone);
      // Each write builds new inputs, which would take the focus from a user who is typing. The
      // outer element stays the same, so listeners further up keep working.
      element.replaceChildren(fields.element);
    },
    read: () => fields.read(),
  };
}
