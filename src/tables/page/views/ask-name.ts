// A dialog that asks for one name.

import { make } from '../../../page/elements.ts';
import { labelled } from '../../../page/inputs.ts';
import { atOnce, openForm } from '../chrome/form.ts';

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
  openForm({ title, confirm, name, save: () => atOnce(save(name.value.trim())) }, labelled('Name', name));
  name.select();
}
