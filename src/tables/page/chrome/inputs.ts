// Fields of the panel's forms.

import { make } from '../../../page/elements.ts';

export { type Choice, fillSelect, labelled, selectOf } from '../../../page/inputs.ts';

export const ticked = (label: string, box: HTMLInputElement): HTMLLabelElement =>
  make('label', { className: 'project-tick' }, box, label);

/** A reason why a form can't be taken, and the field that it is about. */
export class FieldFault extends Error {
  readonly field: HTMLElement | undefined;

  constructor(sentence: string, field?: HTMLElement) {
    super(sentence);
    this.field = field;
  }
}
