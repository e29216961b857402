// What types of fields have of their own: the settings of numbers, formulas and timecodes. Options and links have files of
// their own.

import { make } from '../../../page/elements.ts';
import { labelled, selectOf, ticked } from '../../../page/inputs.ts';
import { type Column, numberFormats } from '../../table.ts';
import { FieldFault } from '../chrome/form.ts';
import type { FieldKind, Preset } from './field-types.ts';

/** A part of the field editor that only some types have. */
export type Settings = {
  /**
   * Made once with the settings object. fits tells for which kinds it applies, and read is meant
   * for those kinds.
   */
  readonly element: HTMLElement;
  fits(kind: FieldKind): boolean;
  /** The type is another one, or comes with a preset. */
  draw?(kind: FieldKind, preset?: Preset): void;
  /** What the field is to have. Fails with the reason why that can't be. */
  read(kind: FieldKind): Partial<Column>;
};

/**
 * Changes the label it is given and returns the same one, so it can wrap the call that makes it.
 */
const wide = (label: HTMLLabelElement): HTMLLabelElement =>
  Object.assign(label, { className: `${label.className} wide` });

export function numberSettings({
  format = 'number',
  decimals,
  currency = 'USD',
  separator,
}: Partial<Column>): Settings {
  const formats = selectOf(
    numberFormats.map((name) => [name, name]),
    format,
  );
  // An empty input stands for automatic decimals. The ?? keeps a stored 0 as '0', where || would
  // make it blank.
  const places = make('input', { type: 'number', min: '0', max: '10', step: '1', value: `${decimals ?? ''}` });
  const code = make('input', { maxLength: 3, value: currency, autocomplete: 'off' });
  const grouped = make('input', { type: 'checkbox', checked: separator !== false });
  const codeField = labelled('Currency code', code);
  const draw = (): void => void (codeField.hidden = formats.value !== 'currency');
  formats.addEventListener('change', draw);
  // Sets the first state of the currency input, as no change event has come yet.
  draw();
  return {
    element: make(
      'div',
      { className: 'field-settings' },
      ...[labelled('Number format', formats), codeField],
      wide(labelled('Decimal places (0-10; blank for automatic)', places)),
      wide(ticked('Thousands separators', grouped)),
    ),
    fits: (kind) => kind === 'number',
    draw(_, preset) {
      // Setting a value by script fires no change event, so the draw below has to update the
      // currency input.
      if (preset === 'progress-preset') formats.value = 'percent';
      draw();
    },
    read() {
      const format = formats.value as Column['format'] & string;
      // The code is read only for currency, where ' eur ' becomes 'EUR'. Other formats get 'USD',
      // so whatever is left in the hidden input can't cause a refusal.
      const currency = format === 'currency' ? code.value.trim().toUpperCase() : 'USD';
      const isCode = /^[A-Z]{3}$/.test(currency);
      // The validity covers range and whole steps: 11 and 1.5 are refused, while blank passes. The
      // fault names the code when that is wrong and the decimals otherwise.
      if (!places.validity.valid || !isCode)
        throw new FieldFault('Use 0-10 decimal places and a three-letter currency code.', isCode ? places : code);
      const { value } = places;
      // Blank leaves decimals out. Number('') would be 0 and turn automatic into no decimals.
      return { format, separator: grouped.checked, currency, ...(value !== '' && { decimals: Number(value) }) };
    },
  };
}

export function formulaSettings({ formula = '' }: Partial<Column>): Settings {
  const field = make('input', { maxLength: 1000, value: formula, spellcheck: false, autocomplete: 'off' });
  return {
    element: labelled('Formula: {Column name}, + - * /, or & to join text', field),
    fits: (kind) => kind === 'formula',
    read() {
      // Refuses only a blank formula here. What is returned keeps its spaces as typed.
      if (!field.value.trim()) throw new FieldFault('Enter a formula first.', field);
      return { formula: field.value };
    },
  };
}

export function timecodeSettings({ fps = 24 }: Partial<Column>): Settings {
  // The step 'any' admits fractions such as 23.976; the default step would refuse them.
  const field = make('input', { type: 'number', min: '1', max: '240', step: 'any', value: `${fps}` });
  return {
    element: labelled('Frame rate (non-drop-frame)', field),
    fits: (kind) => kind === 'timecode',
    read() {
      // An empty number input counts as valid, so it is checked separately. Otherwise
      // valueAsNumber would give NaN.
      if (!field.validity.valid || !field.value) throw new FieldFault('Choose a frame rate between 1 and 240.', field);
      return { fps: field.valueAsNumber };
    },
  };
}
