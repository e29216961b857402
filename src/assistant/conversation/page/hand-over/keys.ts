// Which key goes where. The browser takes a moment to hand the keyboard from the board to this page in its frame, or back, and
// nobody waits for that. So three rules hold:
//  - From the moment that the conversation is opened, keys are for it, and from the moment that it is closed, for the board.
//  - A page that hears a key for the other one sends it there, where it is pressed again (`passOn` here and in dock.ts).
//  - What this page hears as it gets the keyboard waits until the board has sent all that came before, and there is a cursor.

import { painted } from '../../../../page/frames.ts';
import { holdKeys, press } from '../../../../page/hold-keys.ts';
import { prompt } from '../composer/drafts.ts';
import { tellDock } from './frame.ts';

let isClosed = false;
/** Ends the wait for the board, if there is one. */
let arrived: (() => void) | undefined;
/** In milliseconds, should the board be busy. */
const patience = 10_000;

export const closed = (): void => void (isClosed = true);

/** The board has opened the conversation, and gives this page the keyboard. */
export async function opened(): Promise<void> {
  isClosed = false;
  // What was just unfolded takes no cursor before it was painted.
  await painted();
  if (!isClosed) prompt().focus({ preventScroll: true });
}

/** Pressed on the board, before the keyboard was here. */
export async function sent({ key = '', shiftKey = false }: KeyboardEventInit): Promise<void> {
  await painted();
  press(new KeyboardEvent('keydown', { key, shiftKey, bubbles: true, cancelable: true }));
}

/** The board has sent all that it had. */
export const caughtUp = (): void => void painted().then(arrived);

function arrive(): void {
  isClosed = false;
  if (arrived) return;
  void holdKeys(new Promise<void>((resolve) => (arrived = resolve)), patience).then(() => (arrived = undefined));
  tellDock('focus');
}

function follow(event: KeyboardEvent): void {
  // Keys can be here before the word that the page has the keyboard. The first has come too early to wait by itself.
  const isFirst = event.isTrusted && !document.hasFocus() && !arrived;
  if (isFirst) arrive();
  const isTaken = isFirst ? !dispatchEvent(new KeyboardEvent(event.type, event)) : isClosed;
  if (!isTaken) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  if (!isFirst) passOn(event);
}

function passOn({ type, key, code, keyCode, shiftKey, ctrlKey, metaKey, altKey }: KeyboardEvent): void {
  tellDock('key', { press: { type, key, code, keyCode, shiftKey, ctrlKey, metaKey, altKey } });
}

export function followKeys(): void {
  for (const type of ['keydown', 'keyup'] as const) addEventListener(type, follow, true);
  addEventListener('pointerdown', () => (isClosed = false), true);
  addEventListener('focus', arrive);
}
