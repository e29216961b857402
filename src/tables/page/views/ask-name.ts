// A dialog that asks for one name.

import { sentence } from '../../../bridge/bridge.ts';
import { button, cancelButton, confirmByEnter, openDialog } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { labelled } from '../chrome/inputs.ts';
import { notStored } from '../state/tables.ts';

type Question = {
  readonly title: string;
  readonly confirm: string;
  readonly value?: string;
  readonly limit?: number;
  /** Gets the trimmed name. A failure leaves the dialog open. */
  save(name: string): Promise<boolean>;
};

export function askName({ title, confirm, value = '', limit = 80, save }: Question): void {
  const name = make('input', { value, maxLength: limit, autocomplete: 'off' });
  const error = make('p', { className: 'field-error', role: 'status' });
  const submit = button(
    confirm,
    async () => {
      const typed = name.value.trim();
      if (!typed) return name.focus();
      submit.disabled = true;
      error.textContent = await refusalAtOnce(() => save(typed));
      submit.disabled = false;
      if (!error.textContent) dialog.close();
    },
    { className: 'primary' },
  );
  confirmByEnter(name, submit);
  const dialog = openDialog(title, labelled('Name', name), error, make('footer', {}, cancelButton(), submit));
  name.select();
}

/**
 * Why something can't be changed, which shows at once. The change is seen before it is stored, so nobody has to wait for
 * that.
 */
export const refusalAtOnce = (save: () => Promise<boolean>): Promise<string> =>
  Promise.race([refusalOf(save), new Promise<string>((resolve) => setTimeout(resolve, 0, ''))]);

/** Why a change was not stored; '' if it was. For dialogs, which stay open then. */
export async function refusalOf(save: () => Promise<boolean>): Promise<string> {
  try {
    return (await save()) ? '' : notStored('Change was not saved.').message;
  } catch (failure) {
    return sentence(failure);
  }
}
