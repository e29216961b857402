// A dialog that asks for something. What can't be done is said in it, and all that was typed stays.

import { sentence } from '../../../bridge/bridge.ts';
import { button, cancelButton, confirmByEnter, openDialog } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { toast } from '../../../page/toast.ts';
import { notStored } from '../state/tables.ts';

type Form = {
  readonly title: string;
  /** What the button is called that confirms. */
  readonly confirm: string;
  readonly look?: Partial<HTMLButtonElement>;
  readonly cancel?: string;
  /** What the button reads while it works. */
  readonly busy?: string;
  /** A field that must not be empty. */
  readonly name?: HTMLInputElement;
  /** What fails is told in a toast, too. */
  readonly toasts?: true;
  /** Closes the dialog, unless it fails or what it answers turns out not to have been stored. */
  save(): unknown;
};

export function openForm(form: Form, ...content: Node[]): HTMLDialogElement {
  const { title, confirm, busy = confirm, look, cancel, name, toasts, save } = form;
  const error = make('p', { className: 'field-error', role: 'alert' });
  const clear = (): void => {
    error.textContent = '';
    for (const field of dialog.querySelectorAll('.invalid')) field.classList.remove('invalid');
  };
  const submit = button(
    confirm,
    async () => {
      clear();
      if (name && !name.value.trim()) return name.focus();
      try {
        const saving = save();
        if (saving instanceof Promise) {
          submit.disabled = true;
          submit.textContent = busy;
          if ((await saving) === false) throw notStored('Not saved.');
        }
        dialog.close('done');
      } catch (fault) {
        const text = fault instanceof FieldFault ? fault.message : sentence(fault);
        error.textContent = text;
        if (text && (toasts || !dialog.open)) toast(text, true);
        if (!(fault instanceof FieldFault)) return;
        if (text) fault.field?.classList.add('invalid');
        fault.field?.focus();
      } finally {
        submit.disabled = false;
        submit.textContent = confirm;
      }
    },
    { className: 'primary', ...look },
  );
  const dialog = openDialog(title, ...content, error, make('footer', {}, cancelButton(cancel), submit));
  confirmByEnter(dialog, submit);
  dialog.addEventListener('input', clear);
  return dialog;
}

/** A reason why a form can't be taken, and the field that it is about. Without a reason, the field just gets the cursor. */
export class FieldFault extends Error {
  readonly field: HTMLElement | undefined;

  constructor(sentence: string, field?: HTMLElement) {
    super(sentence);
    this.field = field;
  }
}

/** Why a change was not stored; '' if it was. For dialogs of another kind. */
export async function refusalOf(save: () => Promise<boolean>): Promise<string> {
  try {
    return (await save()) ? '' : notStored('Change was not saved.').message;
  } catch (failure) {
    return sentence(failure);
  }
}

/**
 * For a change that is seen before it is stored: nobody has to wait for that, but why it can't be made at all shows at
 * once.
 */
export const atOnce = (storing: Promise<boolean>): Promise<boolean> =>
  Promise.race([storing, new Promise<boolean>((resolve) => setTimeout(resolve, 0, true))]);
