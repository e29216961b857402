// The clipboard and the screen: what is pasted or snipped comes onto the board, and media are copied from it.

import type { Result } from '../../../bridge/bridge.ts';
import { succeeds } from '../../../model/succeeds.ts';
import { findBesideBoard } from '../../../page/elements.ts';
import { call, run } from '../../../page/results.ts';
import { toast } from '../../../page/toast.ts';
import { requireEdit } from '../board/access.ts';
import { thisBoard } from '../board/scene.ts';
import { groupSelection, selected, selectedAnnotations, selectedItems } from '../board/selection.ts';
import { addTextNote } from '../kinds/new-note.ts';
import { leaveAssetFocus } from '../view/focus.ts';
import { editable } from '../view/targets.ts';
import { isCovered } from '../view/world.ts';
import { addImported, holdForImport, selectionLeft } from './import.ts';
import { oneAtATime } from './one-at-a-time.ts';

export const pasteReferences = oneAtATime((files?: string[]) => holdForImport(paste(files)));

async function paste(files?: string[]): Promise<void> {
  requireEdit();
  const [isHere, isLeft] = [thisBoard(), selectionLeft()];
  // What is being copied is what is meant. Where that fails, the user has been told so.
  const isCopied = !copying || (await succeeds(copying));
  if (!isCopied) return;
  const pasted = await call(board.paste(files));
  if (!pasted) return;
  if (pasted.empty) {
    toast('Copy an image, text, or reference files, then paste onto the canvas.');
    return;
  }
  if (!isHere()) throw new Error('Board changed during import.');
  leaveAssetFocus();
  if (pasted.text?.trim() && !pasted.assets.length) {
    addTextNote(pasted.text);
    if (pasted.isCut) toast('The text is too long for a note: only its beginning was pasted.', true);
    else toast('Text pasted as a note.');
  } else await addImported(pasted, undefined, isHere, false, isLeft);
}

export const snipReference = oneAtATime(async () => {
  requireEdit();
  const isHere = thisBoard();
  const button = document.getElementById('snip') as HTMLButtonElement;
  button.disabled = true;
  button.ariaBusy = 'true';
  try {
    const snip = await call(board.snip());
    if (!snip) {
      toast('Snip cancelled.');
      return;
    }
    leaveAssetFocus();
    if (await addImported(snip, undefined, isHere)) toast('Screen snip added to the board.');
  } finally {
    button.disabled = false;
    button.ariaBusy = null;
  }
});

/** What is on its way to the system's clipboard. */
let copying: Promise<unknown> | undefined;

async function copy(answer: Promise<Result<unknown>>): Promise<void> {
  const mine = call(answer);
  copying = mine;
  try {
    await mine;
  } finally {
    if (copying === mine) copying = undefined;
  }
}

/** Copies the first selected medium as the file that it is. */
export async function copyOriginalFile(): Promise<void> {
  const item = selectedItems().find(({ assetId }) => assetId);
  if (!item) throw new Error('Select a media asset.');
  await copy(board.copyAssetFile(item.assetId!));
}

/** The system's own copying and pasting, wherever no text is meant. */
export function installClipboard(): void {
  const isText = ({ target }: Event): boolean => editable(target) || isCovered() || !!findBesideBoard('dialog[open]');
  // Linux also pastes at each click of the middle button, which here moves the board.
  let isClick = false;
  addEventListener('pointerup', ({ button }) => {
    isClick = button === 1;
    setTimeout(() => (isClick = false));
  });
  addEventListener('paste', (event) => {
    if (isText(event)) return;
    event.preventDefault();
    if (isClick) return;
    const files = [...((!copying && event.clipboardData?.files) || [])].map((file) => board.filePath(file));
    // What was copied as a picture has no path.
    void run(async () => pasteReferences((await Promise.all(files)).filter(Boolean)))();
  });
  addEventListener('copy', (event) => {
    // Words that are marked in a panel, too.
    if (isText(event) || getSelection()?.toString()) return;
    const [item] = selected.size === 1 ? selectedItems() : [];
    if (!item?.assetId) {
      // Silence would look like success, and the next paste bring something old.
      if (selected.size || selectedAnnotations.size || groupSelection.size)
        toast('You can copy one picture or file at a time, or duplicate the whole selection.');
      return;
    }
    event.preventDefault();
    const { assetId, type } = item;
    void run(() => copy(type === 'image' ? board.copyImage(assetId) : board.copyAssetFile(assetId)))();
  });
}
