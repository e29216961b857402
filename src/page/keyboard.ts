// Who has the keyboard once the element with the focus is gone: a field that was saved, a button that was pressed, a
// dialog. The browser would give it to the board, where Backspace deletes what is selected.

import { beforeNextKey } from './next-key.ts';

/** Does the key write something? Some write two letters at once, as on Arabic keyboards. */
export const writes = ({ key }: { readonly key: string }): boolean => key.length === 1 || key > '\u007f';

const panels = new Map<Element, () => void>();
/** The panel that was used last, unless the user has gone on elsewhere. */
let current: Element | undefined;
/** Has the focus only because something else lost it. */
let substitute: Element | null = null;

/** The keyboard stays in this panel as long as it is seen and nothing beside it is pressed. */
export function keepKeyboard(panel: HTMLElement, take = () => panel.focus({ preventScroll: true })): void {
  if (!panels.size) follow();
  panels.set(panel, take);
}

/** Nobody has chosen what has the focus now: whoever closes may give it back to where it was. */
export const isKeyboardFree = (): boolean => [document.body, substitute].includes(document.activeElement);

function follow(): void {
  const note = ({ target }: Event): void => {
    if (!(target instanceof Element)) return;
    const panel = [...panels.keys()].find((each) => each.contains(target));
    // Dialogs and menus stand beside the panel that has opened them.
    if (panel || !target.closest('dialog, [popover]')) current = panel;
  };
  const hold = (): void => {
    if (document.activeElement !== document.body || !current?.checkVisibility() || current.closest('[inert]')) return;
    panels.get(current)!();
    substitute = document.activeElement;
  };
  addEventListener('pointerdown', note, true);
  addEventListener('focusin', (event) => {
    substitute = null;
    note(event);
  });
  // A frame has the focus a moment after the element before it has lost it.
  addEventListener('focusout', () => setTimeout(hold));
  // Nothing is told of what goes away while another window is in front.
  addEventListener('focus', hold);
  beforeNextKey(() => {
    const { activeElement: last } = document;
    // The browser takes the focus away in the next frame.
    if (last instanceof HTMLElement && (!last.checkVisibility() || last.matches(':disabled, [inert], [inert] *')))
      last.blur();
    hold();
  });
}
