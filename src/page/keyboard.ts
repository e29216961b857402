// Who has the keyboard. Keys that go astray would be the board's, where letters change tools and Backspace deletes what is
// selected. So elements call `focus()` only to move it within themselves, and all else follows three rules:
// What the user opens takes the keyboard (`takeKeyboard`); what the application opens by itself, only if nobody is writing.
// What goes away gives it back: to the panel it was in, which puts the cursor where the user writes (`keepKeyboard`), or to
// where it was before that panel had it.
// A button that was pressed with the pointer doesn't keep it from the panel's text.

import { beforeNextKey } from './next-key.ts';

/** Does the key write something? Some write two letters at once, as on Arabic keyboards. */
export const writes = ({ key }: { readonly key: string }): boolean => key.length === 1 || key > '\u007f';

type Panel = {
  readonly take: () => void;
  /** Whether it has taken the place of all that is beside it: then nothing else gets the keyboard by itself. */
  readonly covers?: () => boolean;
  /** Where the keyboard was. */
  before?: Element;
};

const panels = new Map<Element, Panel>();
/** The panel that was used last, unless the user has gone on elsewhere. */
let current: Element | undefined;
/** Has the focus only because something else lost it. */
let substitute: Element | null = null;
/** What was pressed with the pointer, until the user moves the focus by key; and who has the keyboard instead. */
let pointed = new WeakMap<EventTarget, () => void>();

/**
 * The keyboard stays in this panel as long as it is seen and nothing beside it is pressed. `write` puts the cursor where the
 * user writes there: what is typed on a button is meant for that place, too.
 */
export function keepKeyboard(panel: HTMLElement, write?: () => void, covers?: () => boolean): void {
  follow();
  panels.set(panel, { take: write ?? (() => panel.focus({ preventScroll: true })), ...(covers && { covers }) });
  if (!write) return;
  panel.addEventListener('keydown', (event) => {
    const { target, key, ctrlKey, metaKey, altKey } = event;
    const isLetter = key !== ' ' && writes(event) && !ctrlKey && !metaKey && !altKey;
    if (isLetter && !(target as Element).closest(fields)) write();
  });
  handOn('button, summary, [role=button]', write, panel);
}

/** Controls that were pressed with the pointer leave the keyboard to `to`, also when it comes back from what they opened. */
export function handOn(controls: string, to: () => void, within: EventTarget = window): void {
  follow();
  within.addEventListener('click', (event) => {
    const { detail } = event as MouseEvent;
    // The press may have given it another icon.
    const way = event.composedPath().filter((each) => each instanceof Element);
    const control = way.find((each) => each.matches(controls));
    if (!detail || !control) return;
    // What stands above the panel has texts of its own.
    if (within !== window && control.closest('dialog, [popover]')) return;
    pointed.set(control, to);
    if (control === document.activeElement) to();
  });
}

/** These know what to do with letters. */
const fields = 'input, textarea, select, [contenteditable]:not([contenteditable=false]), dialog, [popover]';

/** For what the user has just opened, perhaps from a dialog that is still to close. `write` puts the cursor there. */
export function takeKeyboard(panel: HTMLElement, write = () => panel.focus({ preventScroll: true })): void {
  const above = document.querySelector('dialog:modal');
  if (above && !above.contains(panel))
    above.addEventListener('close', () => takeKeyboard(panel, write), { once: true });
  else write();
}

/** What opens by itself leaves the keyboard to whoever does, also to the assistant. */
export const isWriting = (): boolean => {
  const { activeElement: now } = document;
  return now !== substitute && !!now?.matches(':read-write, iframe');
};

/**
 * For what closes by itself, perhaps under the user's hands: his next keys were meant for it. So the board gets none until he
 * has pressed something, or Escape or Tab.
 */
export function leaveNoKeys(): void {
  const here = new AbortController();
  const { signal } = here;
  addEventListener('pointerdown', () => here.abort(), { capture: true, signal });
  const drop = (event: KeyboardEvent): void => {
    if (isWriting()) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (/^(Escape|Tab)$/.test(event.key)) here.abort();
  };
  addEventListener('keydown', drop, { capture: true, signal });
}

/** Nobody has chosen what has the focus now: whoever closes may give it back to where it was. */
export const isKeyboardFree = (): boolean => [document.body, substitute].includes(document.activeElement);

/** The innermost. */
function panelOf(place: Element | null): Element | undefined {
  let at = place;
  while (at && !panels.has(at)) at = at.parentElement;
  return at ?? undefined;
}

let isFollowing = false;

function follow(): void {
  if (isFollowing) return;
  isFollowing = true;
  const note = ({ target }: Event): void => {
    if (!(target instanceof Element)) return;
    const panel = panelOf(target);
    // Dialogs and menus stand beside the panel that has opened them.
    if (panel || !target.closest('dialog, [popover]'))
      current = panel ?? [...panels].find(([, { covers }]) => covers?.())?.[0];
  };
  const hold = (): void => {
    // A page in a frame would take the keyboard back from the one around it.
    if (!document.hasFocus() || document.activeElement !== document.body || !current) return;
    const { take, before } = panels.get(current)!;
    if (isUsable(current)) take();
    else if (before instanceof HTMLElement && isUsable(before)) before.focus({ preventScroll: true });
    else panels.get(panelOf(current.parentElement)!)?.take();
    substitute = document.activeElement;
  };
  addEventListener('pointerdown', note, true);
  const forget = ({ key, target }: KeyboardEvent): void => {
    // Who goes through an open list stays in it.
    if (/^(Tab|Arrow)/.test(key) && !(target instanceof HTMLOptionElement)) pointed = new WeakMap();
  };
  addEventListener('keydown', forget, true);
  addEventListener('focusin', (event) => {
    const instead = pointed.get(event.target!);
    if (instead) return instead();
    substitute = null;
    note(event);
    const { relatedTarget: before } = event;
    if (current && before instanceof Element && !current.contains(before)) panels.get(current)!.before = before;
  });
  // A frame has the focus a moment after the element before it has lost it.
  addEventListener('focusout', () => setTimeout(hold));
  // Nothing is told of what goes away while another window is in front.
  addEventListener('focus', hold);
  beforeNextKey(() => {
    const { activeElement: last } = document;
    // The browser takes the focus away in the next frame.
    if (last instanceof HTMLElement && !isUsable(last)) last.blur();
    hold();
  }, true);
}

const isUsable = (element: Element): boolean =>
  element.checkVisibility() && !element.matches(':disabled, [inert], [inert] *');
