// Copying and pasting while keys wait (hold-keys.ts): in the order in which they were pressed.

import { holdKeys, inTurn, keysWait } from './hold-keys.ts';
import { toast } from './toast.ts';

/** What was copied last while keys waited. Until the clipboard has its text, there is this mark. */
let copied: DataTransfer | undefined;
const mark = 'text/x-quillfen-copied';

/**
 * The browser copies and pastes at once, wherever the focus is by then. Asked before anybody else hears of it, this lets it
 * take its turn among the keys that wait.
 */
export function copyInTurn(event: ClipboardEvent): void {
  const given = event.clipboardData!;
  const isMarked = event.type === 'paste' && given.types.includes(mark);
  if (event === pressed || !(keysWait() || isMarked)) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  const pasted = new DataTransfer();
  if (event.type !== 'paste') given.setData(mark, '');
  else if (!isMarked) {
    for (const type of given.types) if (type !== 'Files') pasted.setData(type, given.getData(type));
    for (const file of given.files) pasted.items.add(file);
  }
  inTurn(() => {
    if (event.type === 'paste') pressClipboard('paste', (isMarked && copied) || pasted);
    else void copy(event.type);
  });
}

async function copy(type: string): Promise<void> {
  const mine = new DataTransfer();
  copied = mine;
  pressClipboard(type, mine);
  const text = mine.getData('text/plain');
  // As the clipboard would give it back.
  if (!text) return mine.clearData('text/plain');
  // What is copied next comes after it.
  await holdKeys(navigator.clipboard.writeText(text)).catch(() =>
    toast('Copy again before you paste in another program.', true),
  );
}

let pressed: Event | undefined;

/** As the browser does. */
function pressClipboard(type: string, clipboardData: DataTransfer): void {
  const target = document.activeElement ?? document.body;
  const event = new ClipboardEvent(type, { clipboardData, bubbles: true, cancelable: true });
  pressed = event;
  const isDone = !target.dispatchEvent(event);
  pressed = undefined;
  if (isDone) return;
  const isText = target.matches(':read-write');
  if (type !== 'paste') clipboardData.setData('text/plain', String(getSelection()));
  else if (isText) document.execCommand('insertText', false, clipboardData.getData('text/plain'));
  if (type === 'cut' && isText) document.execCommand('delete');
}
