// Asks for the name and the place of a board that is saved for the first time.

import type { SaveChoice, SaveOptions } from '../../../boards/board-files.ts';
import { startOf } from '../../../model/start-of.ts';
import { closedWith, showDialog } from '../../../page/dialog.ts';
import { byId, make } from '../../../page/elements.ts';

const hints: Readonly<Record<string, string>> = {
  cloud: 'Saved privately to My boards on Home. Syncs with your account.',
  local: 'Saved to My boards on Home, on this device.',
};

/**
 * Answers nothing when the user cancels, or when another board arrives. Whoever knows what he wants needn't wait for the
 * options: they only say what the first place of the list is.
 */
export async function chooseSaveBoard({
  name,
  options,
}: {
  name: string;
  options: Promise<SaveOptions>;
}): Promise<SaveChoice | undefined> {
  const dialog = byId<HTMLDialogElement>('save-board-dialog');
  const field = byId<HTMLInputElement>('save-board-name');
  const place = byId<HTMLSelectElement>('save-board-place');
  const form = dialog.querySelector('form')!;
  field.value = suggestedName(name);
  const first = make('option', { value: '' }, 'Looking for your workspace…');
  place.replaceChildren(first, make('option', { value: 'local' }, 'On this device'));
  const hint = (): void => void (byId('save-board-hint').textContent = hints[place.value] ?? '\u00a0');
  hint();

  const listening = new AbortController();
  const { signal } = listening;
  place.addEventListener('change', hint, { signal });
  const check = (): void => field.setCustomValidity(field.value.trim() ? '' : 'Name your board.');
  check();
  field.addEventListener('input', check, { signal });
  let isAwaited = false;
  form.addEventListener(
    'submit',
    (event) => {
      isAwaited = !place.value;
      if (isAwaited) event.preventDefault();
    },
    { signal },
  );
  showDialog(dialog);
  field.focus();
  field.select();
  const closed = closedWith(dialog, 'save');

  let accountId: string | undefined;
  void options
    .catch(() => undefined)
    .then((found) => {
      if (signal.aborted) return;
      if (found?.needsName) accountId = found.accountId;
      if (found?.needsName && found.cloud) {
        Object.assign(first, { value: 'cloud', text: `Cloud · ${found.workspace}` });
      } else first.remove();
      hint();
      if (isAwaited) form.requestSubmit(form.querySelector<HTMLElement>('[type=submit]'));
    });
  const isSaved = await closed;
  listening.abort();
  if (!isSaved) return undefined;
  const destination = place.value === 'cloud' ? 'cloud' : 'local';
  return { name: field.value.trim(), destination, ...(accountId && { accountId }) };
}

/** A board that nobody has named yet starts with an empty field. */
function suggestedName(name: string): string {
  const stem = name.replace(/\.pelliton$/i, '');
  return /^untitled( board)?$/i.test(stem) ? '' : startOf(stem, 150);
}
