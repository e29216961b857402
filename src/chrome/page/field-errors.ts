// Says what keeps a form from being sent below the field that is wrong, instead of in the browser's own bubble.

import { make } from '../../page/elements.ts';
import { hearFirst } from './drag.ts';

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

export function installFieldErrors(): void {
  const sentence = make('p', { className: 'field-error', role: 'alert' });
  let wrong: Field | undefined;
  const clear = (): void => {
    wrong?.classList.remove('invalid');
    sentence.remove();
    wrong = undefined;
  };
  // A form names all its wrong fields at once. One after the other is easier to mend.
  hearFirst('invalid', (event) => {
    event.preventDefault();
    const field = event.target as Field;
    if (wrong && wrong !== field) return;
    wrong = field;
    field.classList.add('invalid');
    sentence.textContent = field.validationMessage;
    (field.closest('.field-row') ?? field.closest('label') ?? field).after(sentence);
    field.focus();
  });
  hearFirst('input', ({ target }) => target === wrong && clear());
  hearFirst('close', clear);
}
