// A field in the details of a record that can be typed into. It stores by itself, a moment after the last key.

import { sentence } from '../../../bridge/bridge.ts';
import { make } from '../../../page/elements.ts';
import { run } from '../../../page/results.ts';
import { type Column, type Row, stored } from '../../table.ts';
import { mutateRecord } from '../state/mutate-part.ts';
import { isCellLocked, notStored, settledInJournal, table } from '../state/tables.ts';
import { fieldInput } from './field-inputs.ts';

/** In milliseconds after the last key. */
const patience = 350;

/** One field, or another part of the record. */
export type Part = {
  readonly element: HTMLElement;
  draw(row: Row): void;
  /** Stores what was typed at once. */
  store?(): Promise<void>;
  /** Whether something was typed that isn't stored. */
  isDirty?(): boolean;
  stop?(): void;
};

/** Says why what was typed can't be stored, or that it can. */
export type Report = (part: Part, reason?: string) => void;

export function editedField(row: Row, column: Column, report: Report): Part {
  const isName = table().columns[0]?.id === column.id;
  const input = fieldInput(column, isName);
  const fields = make('fieldset', {}, input.element);
  let timer = 0;
  let isDirty = false;
  let shown: string | undefined;

  const store = async (): Promise<void> => {
    clearTimeout(timer);
    if (!isDirty) return;
    try {
      const value = input.read();
      isDirty = false;
      report(part);
      const text = JSON.stringify(value);
      if (text === shown) return;
      shown = text;
      const isStored = mutateRecord(row.id, ({ values }) => void (values[column.id] = value));
      void isStored.then(check, check);
      await settledInJournal();
    } catch (error) {
      isDirty = true;
      report(part, sentence(error));
    }
  };
  const check = (answer: unknown): void => {
    if (answer === true) return;
    const error =
      answer instanceof Error
        ? answer
        : notStored('The edit could not be saved on this device. Keep this window open and retry.');
    if ((error as { retained?: boolean }).retained) return;
    isDirty = true;
    shown = undefined;
    report(part, error.message);
  };

  fields.addEventListener('input', () => {
    isDirty = true;
    clearTimeout(timer);
    timer = window.setTimeout(run(store), patience);
  });
  fields.addEventListener('change', () => {
    isDirty = true;
    void store();
  });

  const part: Part = {
    element: fields,
    store,
    isDirty: () => isDirty,
    stop: () => clearTimeout(timer),
    draw(row) {
      fields.disabled = isCellLocked(row, isName ? { ...column, type: 'text' } : column);
      const value = stored(row, column.id);
      const text = JSON.stringify(value ?? '');
      const isInUse = fields.matches(':has(input:not([type="checkbox"]):focus, textarea:focus, select:open)');
      if (isDirty || text === shown || (shown !== undefined && isInUse)) return;
      shown = text;
      input.write(value);
    },
  };
  return part;
}
