// Brings everything that is still open onto the board and saves it, for whoever is about to take the board away.

import { openList } from '../../../page/announcement.ts';
import { toast } from '../../../page/toast.ts';
import { finishTyping } from '../text/typing.ts';
import { cancelAutosave, saveAll } from './autosave.ts';

/** Features whose changes are kept or sent apart from the board bring them to an end here, or fail. */
export const beforeSaving = openList<() => unknown>();

export async function settle(): Promise<void> {
  finishTyping();
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  for (const bring of beforeSaving) await bring();
}

/** Resolves when all is saved. The core runs it before it closes the board or opens another. */
export async function prepareCanvasUpdate(): Promise<true> {
  await settle();
  cancelAutosave();
  if (!(await saveAll())) throw new Error('Changes are still syncing. Please try again shortly.');
  cancelAutosave();
  return true;
}

export function installSettling(): void {
  board.onSaveAll(async () => {
    // Whoever has closed the window must see that it was heard.
    const timer = setInterval(() => toast('Saving board…'), 1000);
    return prepareCanvasUpdate().finally(() => clearInterval(timer));
  });
}
