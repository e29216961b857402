// After the conversation has closed, the browser takes a moment to hand the keyboard back to the board. What is typed until
// then comes to this page, and was meant for the board: it goes on to there.

import { drafted, prompt } from '../composer/drafts.ts';
import { tellDock } from './frame.ts';

/** Pressed or let go here, with what was written before. */
type Press = { event: KeyboardEvent; text: string; start: number; end: number };
let last: Press[] = [];
/** In milliseconds: nobody hears of a press on the board later than that. */
const longest = 3000;
let isClosed = false;

/** In milliseconds since 1970, as the board counts them, too. */
const timeOf = ({ timeStamp }: Event): number => performance.timeOrigin + timeStamp;

function passOn({ type, key, code, keyCode, shiftKey, ctrlKey, metaKey, altKey }: KeyboardEvent): void {
  tellDock('key', { press: { type, key, code, keyCode, shiftKey, ctrlKey, metaKey, altKey } });
}

export const opened = (): void => void (isClosed = false);

/** From now on, or by a press on the board at the time `since`. */
export function closed(since = Infinity): void {
  isClosed = true;
  const astray = last.filter(({ event }) => timeOf(event) > since);
  last = [];
  if (!astray[0]) return;
  const { text, start, end } = astray[0];
  const field = prompt();
  field.value = text;
  field.setSelectionRange(start, end);
  drafted();
  for (const { event } of astray) passOn(event);
}

export function followKeys(): void {
  addEventListener('pointerdown', opened, true);
  // The board gives the keyboard to this page a moment before it says so.
  addEventListener('focus', opened);
  const follow = (event: KeyboardEvent): void => {
    if (isClosed) {
      event.preventDefault();
      event.stopImmediatePropagation();
      passOn(event);
    } else {
      const { value: text, selectionStart: start, selectionEnd: end } = prompt();
      const now = timeOf(event);
      last = [...last.filter((press) => timeOf(press.event) > now - longest), { event, text, start, end }];
    }
  };
  for (const type of ['keydown', 'keyup'] as const) addEventListener(type, follow, true);
}
