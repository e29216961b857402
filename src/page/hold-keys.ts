// Keys that come before what they are meant for, such as Delete for what was just pasted. They wait, and are pressed again
// once it is there. Not all can be: what follows one that can't would go astray, and is dropped. So dialogs, in which people
// go on with Tab, never wait: they open at once, and are filled later.

import { workForKey } from './next-key.ts';

type Judge = (event: KeyboardEvent) => boolean;

let waiting: (KeyboardEvent | (() => void))[] = [];
let holds = 0;
/** One for each promise that keys wait for. */
const judges = new Set<Judge>();

/**
 * Answers what `coming` does. Keys wait for it, but no longer than `patience`, in milliseconds, or than that after the last
 * sign of `progress`. Those that `isMeant` denies go on, unless one waits before them.
 */
export async function holdKeys<T>(
  coming: Promise<T>,
  patience = 1000,
  isMeant: Judge = () => true,
  progress?: { hear(listener: () => void): () => void },
): Promise<T> {
  // Each has its own, also where two are the same function.
  const judge: Judge = (event) => isMeant(event);
  judges.add(judge);
  if (!holds++) {
    for (const type of ['keydown', 'keyup'] as const) addEventListener(type, hold, true);
    addEventListener('mousedown', goLater, true);
  }
  let isOver = false;
  const end = (): void => {
    if (isOver) return;
    isOver = true;
    clearTimeout(late);
    stop?.();
    // What goes on from it, such as the opening of a dialog, comes first.
    setTimeout(() => {
      judges.delete(judge);
      void release();
    });
  };
  let late = setTimeout(end, patience);
  const stop = progress?.hear(() => {
    clearTimeout(late);
    late = setTimeout(end, patience);
  });
  try {
    return await coming;
  } finally {
    end();
  }
}

/**
 * Answers what `opening` does, which brings another window. What is typed until that is there was meant for it, so here it
 * does nothing, unless the user goes on in this page or has waited for `patience`, in milliseconds.
 */
export async function dropKeys<T>(opening: Promise<T>, patience = 10_000): Promise<T> {
  const here = new AbortController();
  const drop = (event: Event): void => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  addEventListener('keydown', drop, { capture: true, signal: here.signal });
  addEventListener('pointerdown', () => here.abort(), { capture: true, signal: here.signal });
  const late = setTimeout(() => here.abort(), patience);
  try {
    return await opening;
  } finally {
    clearTimeout(late);
    here.abort();
  }
}

/** Whether keys wait now. */
export const keysWait = (): boolean => holds > 0;

/** Does something that belongs among the keys: after those that wait. */
export function inTurn(act: () => void): void {
  if (holds) waiting.push(act);
  else act();
}

const isAnyPressed = (): boolean => waiting.some((each) => typeof each === 'function' || each.type === 'keydown');

/** Whoever presses a field to write there has typed what waits where he was: it comes first. */
function goLater(event: MouseEvent): void {
  const field = (event.target as Element).closest<HTMLElement>('input, textarea, [contenteditable]');
  if (!field?.matches(':read-write:not(td)') || !isAnyPressed()) return;
  event.preventDefault();
  waiting.push(() => field.focus());
}

function hold(event: KeyboardEvent): void {
  const { key, isComposing, ctrlKey, metaKey } = event;
  // Nobody but the browser can copy and paste, or compose letters.
  const isComposed = isComposing || key === 'Process' || key === 'Dead';
  if (event === pressed) return;
  const isFirst = !isAstray && !isAnyPressed();
  if (isFirst && judges.size && ![...judges].some((isMeant) => isMeant(event))) return;
  if (isComposed) isAstray = true;
  if (isComposed || ((ctrlKey || metaKey) && /^[cvx]$/i.test(key))) return;
  // Whoever lets go of a key has to be heard.
  if (!isAstray || event.type === 'keyup') waiting.push(event);
  event.preventDefault();
  event.stopImmediatePropagation();
}

let pressed: Event | undefined;
/** One of the keys could not wait, or not be pressed again. */
let isAstray = false;

async function release(): Promise<void> {
  // One of the keys may ask for something else that the others have to wait for.
  while (holds === 1 && waiting.length) {
    const next = waiting.shift()!;
    if (typeof next === 'function') next();
    else if (!press(next)) {
      isAstray = true;
      waiting = waiting.filter((each) => typeof each === 'function' || each.type === 'keyup');
    }
    await new Promise((done) => setTimeout(done));
  }
  holds--;
  if (holds) return;
  isAstray = false;
  for (const type of ['keydown', 'keyup'] as const) removeEventListener(type, hold, true);
  removeEventListener('mousedown', goLater, true);
}

/** Presses a key where the focus is, as a user does. Answers whether it could. */
export function press(event: KeyboardEvent): boolean {
  workForKey();
  const target = document.activeElement ?? document.body;
  const again = new KeyboardEvent(event.type, event);
  pressed = again;
  const isDone = !target.dispatchEvent(again);
  pressed = undefined;
  const { key, ctrlKey, metaKey, altKey } = event;
  if (isDone || event.type !== 'keydown' || /^(Shift|Control|Alt|AltGraph|Meta|CapsLock)$/.test(key)) return true;
  // What the browser does by itself only for keys that come from it.
  const to = document.activeElement;
  if ((ctrlKey || metaKey || altKey) && !event.getModifierState('AltGraph')) {
    if (!to?.matches(':read-write')) return true;
    return !altKey && key === 'a' && document.execCommand('selectAll');
  }
  const step = steps[key];
  const [command, inputType] = edits[key] ?? ([...key].length === 1 ? ['insertText', 'insertText'] : []);
  if (to instanceof HTMLButtonElement && (key === 'Enter' || key === ' ')) to.click();
  else if (key === 'Enter' && to instanceof HTMLInputElement) to.form?.requestSubmit(submitOf(to.form));
  else if (key === 'Escape') to?.closest('dialog')?.requestClose();
  else if (step) getSelection()?.modify(event.shiftKey ? 'extend' : 'move', ...step);
  else if (!command) return false;
  else if (to?.matches(':read-write')) {
    const data = command === 'insertText' ? key : null;
    const before = new InputEvent('beforeinput', { inputType, data, bubbles: true, cancelable: true });
    if (to.dispatchEvent(before)) document.execCommand(command, false, key);
  }
  return true;
}

/** What a key does to a text, and how the browser tells of it beforehand, unless a script asks for it. */
const edits: Readonly<Record<string, readonly [command: string, inputType: string]>> = {
  Enter: ['insertLineBreak', 'insertLineBreak'],
  Backspace: ['delete', 'deleteContentBackward'],
  Delete: ['forwardDelete', 'deleteContentForward'],
};

/** Of the caret. */
const steps: Readonly<Record<string, readonly [direction: string, by: string]>> = {
  ArrowLeft: ['left', 'character'],
  ArrowRight: ['right', 'character'],
  ArrowUp: ['backward', 'line'],
  ArrowDown: ['forward', 'line'],
  Home: ['backward', 'lineboundary'],
  End: ['forward', 'lineboundary'],
};

const submitOf = (form: HTMLFormElement): HTMLElement | null =>
  form.querySelector('[type="submit"], button:not([type])');
