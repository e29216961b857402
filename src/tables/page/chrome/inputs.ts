// Fields of the panel's forms.

import { make } from '../../../page/elements.ts';

export { type Choice, fillSelect, labelled, selectOf } from '../../../page/inputs.ts';

/**
 * The box lies inside its label, so a click on the text toggles it too.
 */
export const ticked = (label: string, box: HTMLInputElement): HTMLLabelElement =>
  make('label', { className: 'project-tick' }, box, label);
