// Asks for the name and the place of a board that is saved for the first time.

import type { SaveChoice, SaveOptions } from '../../../boards/board-files.ts';
import { startOf } from '../../../model/start-of.ts';
import { showDialog } from '../../../page/dialog.ts';
import { byId, make } from '../../../page/elements.ts';

type Places = Extract<SaveOptions, { needsName: true }>;

const hints = {
  cloud: 'Saved privately to My boards on Home. Syncs with your account.',
  local: 'Saved to My boards on Home, on this device.',
} as const;

/** Answers nothing when the user cancels, or when another board arrives. */
export async function chooseSaveBoard({
  name,
  options: { cloud, accountId, workspace },
}: {
  name: string;
  options: Places;
}): Promise<SaveChoice | undefined> {
  const dialog = byId<HTMLDialogElement>('save-board-dialog');
  const field = byId<HTMLInputElement>('save-board-name');
  const place = byId<HTMLSelectElement>('save-board-place');
  field.value = suggestedName(name);
  place.replaceChildren(
    ...(cloud ? [make('option', { value: 'cloud' }, `Cloud · ${workspace}`)] : []),
    make('option', { value: 'local' }, 'On this device'),
  );
  const destination = (): SaveChoice['destination'] => (place.value === 'cloud' ? 'cloud' : 'local');
  const hint = (): void => void (byId('save-board-hint').textContent = hints[destination()]);
  hint();

  const listening = new AbortController();
  const { signal } = listening;
  place.addEventListener('change', hint, { signal });
  const check = (): void => field.setCustomValidity(field.value.trim() ? '' : 'Name your board.');
  check();
  field.addEventListener('input', check, { signal });
  showDialog(dialog);
  field.focus();
  field.select();
  await new Promise((closed) => dialog.addEventListener('close', closed, { signal }));
  listening.abort();
  if (dialog.returnValue !== 'save') return undefined;
  return { name: field.value.trim(), destination: destination(), ...(accountId && { accountId }) };
}

/** A board that nobody has named yet starts with an empty field. */
function suggestedName(name: string): string {
  const stem = name.replace(/\.pelliton$/i, '');
  return /^untitled( board)?$/i.test(stem) ? '' : startOf(stem, 150);
}
