// Says below the field that is wrong what keeps a form from being sent, instead of in the browser's own bubble. The words
// are the field's `data-wrong`, or the browser's.

import { make } from '../../page/elements.ts';
import { hearFirst } from './drag.ts';

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

let wrong: Field | undefined;
let sentence: HTMLElement | undefined;

function clear(): void {
  wrong?.classList.remove('invalid');
  sentence?.remove();
  wrong = undefined;
}

/** Also for what only an answer tells. */
export function refuseField(field: Field, reason: string): void {
  clear();
  wrong = field;
  field.classList.add('invalid');
  sentence = make('p', { className: 'field-error', role: 'alert' }, reason);
  (field.closest('.field-row, .add') ?? field.closest('label') ?? field).after(sentence);
  field.focus();
}

export function installFieldErrors(): void {
  // A form names all its wrong fields at once. One after the other is easier to mend.
  hearFirst('invalid', (event) => {
    event.preventDefault();
    const field = event.target as Field;
    if (wrong && wrong !== field) return;
    const { customError } = field.validity;
    refuseField(field, (!customError && field.dataset['wrong']) || field.validationMessage);
  });
  hearFirst('input', ({ target }) => target === wrong && clear());
  // Another dialog may have closed just before.
  hearFirst('close', ({ target }) => wrong && (target as Node).contains(wrong) && clear());
}
