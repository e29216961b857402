// Fields of forms, with their labels above them.

import { make } from './elements.ts';

export const labelled = (label: string, field: HTMLElement): HTMLLabelElement =>
  make('label', {}, make('span', {}, label), field);

export const ticked = (label: string, box: HTMLInputElement): HTMLLabelElement =>
  make('label', { className: 'tick' }, box, label);

export type Choice = readonly [value: string, label: string, color?: string | undefined];

/** What has a name, to be chosen by it; before it, perhaps, an entry for nothing. */
export const choicesOf = (
  named: readonly { readonly id: string; readonly name: string }[],
  first?: string,
): Choice[] => [
  ...(first === undefined ? [] : [['', first] as const]),
  ...named.map(({ id, name }) => [id, name] as const),
];

/** A list to choose one from. Long names are cut. */
export function selectOf(choices: readonly Choice[], value = ''): HTMLSelectElement {
  const select = make('select');
  fillSelect(select, choices, value);
  return select;
}

/** The first is chosen where `value` isn't among them. */
export function fillSelect(select: HTMLSelectElement, choices: readonly Choice[], value: string): void {
  const shown = make('button', {}, document.createElement('selectedcontent'));
  select.replaceChildren(shown, ...choices.map(optionOf));
  select.value = choices.some(([each]) => each === value) ? value : (choices[0]?.[0] ?? '');
}

function optionOf([value, text, color]: Choice): HTMLOptionElement {
  const option = make('option', { value, text });
  if (color) {
    const swatch = make('i', { className: 'swatch' });
    swatch.style.setProperty('--c', color);
    option.prepend(swatch);
  }
  return option;
}

/** What can't be changed is there to be copied: wherever it is pressed, all of it is selected. */
export function installCopiedFields(): void {
  const select = (event: MouseEvent): void => {
    const field = event.target;
    if (!(field instanceof HTMLInputElement) || !field.readOnly) return;
    // The press would take the selection back.
    event.preventDefault();
    field.focus();
    field.select();
  };
  addEventListener('mousedown', select, true);
}
