// Dialogs that are made for one question about the open board.

import { boardLeaves } from '../board/scene.ts';

/** Shows a dialog. Once it is closed it leaves the page, and another board closes it. */
export function showBoardDialog(dialog: HTMLDialogElement): void {
  const stopHearing = boardLeaves.hear(() => dialog.close('cancel'));
  dialog.addEventListener('close', () => {
    stopHearing();
    dialog.remove();
  });
  document.body.append(dialog);
  dialog.showModal();
}
