// The dialog that turns a stretch of a text into a link, or changes one.

import { showDialog } from '../../../page/dialog.ts';
import { byId } from '../../../page/elements.ts';
import { linkAt, linkLabel, putLink } from '../../../text/link-edit.ts';
import { storableLink } from '../../../text/links.ts';
import type { BoardText } from '../../text-style.ts';
import { busyWith } from '../board/busy.ts';
import { edit } from '../board/edits.ts';
import { editorOf, mayFormat } from './format.ts';

// It is about words that stand somewhere.
busyWith.add(() => !!document.querySelector('#text-link-dialog[open]'));

/**
 * Works on the selection while the text is being typed in, otherwise on the whole text. The
 * stretch is fixed on opening, and `onsubmit` uses its `start` and `end`.
 */
export function editTextLink(text: BoardText): void {
  if (!mayFormat(text)) return;
  const dialog = byId<HTMLDialogElement>('text-link-dialog');
  const url = byId<HTMLInputElement>('text-link-url');
  const label = byId<HTMLInputElement>('text-link-label');
  const error = byId('text-link-error');
  const editor = editorOf(text);
  const link = linkAt(
    text,
    editor ? { start: editor.selectionStart, end: editor.selectionEnd } : { start: 0, end: text.text?.length ?? 0 },
  );
  url.value = link.url;
  label.value = link.label;

  // Whether the error is hidden also serves as the result of the check, which `onsubmit` reads
  // right after.
  const complain = (wrong: boolean): void => {
    error.hidden = !wrong;
    url.classList.toggle('invalid', wrong);
  };
  complain(false);
  // Assigned and not added as a listener: the dialog is shared, and a handler left from an earlier
  // opening would change that text too.
  dialog.querySelector('form')!.onsubmit = (event) => {
    event.preventDefault();
    const address = url.value.trim();
    complain(!storableLink(address));
    if (!error.hidden) {
      url.focus();
      return;
    }
    // Until it has closed the text can't have the focus.
    dialog.close('save');
    // Asked again, as the text may have been locked while the dialog was open.
    if (!mayFormat(text)) return;
    const shown = linkLabel(label.value, address);
    // Typing may have ended since the dialog opened, so the editor is looked up anew.
    const open = editorOf(text);
    if (open) open._link(link.start, link.end, shown, address);
    else edit(() => putLink(text, link, shown, address));
  };
  showDialog(dialog);
}
