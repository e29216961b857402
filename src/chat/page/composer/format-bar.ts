// The row of buttons that style what is written. Each keeps the selection: a press takes no focus.

import { button, signButton } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { openMenu } from '../../../page/menu.ts';
import type { RichEditor } from '../../../text/page/editor.ts';
import { members } from '../state.ts';

/**
 * The key the editor knows the style by, the button's label, and the element and letter that show
 * it.
 */
const marks = [
  ['bold', 'Bold', 'b', 'B'],
  ['italic', 'Italic', 'i', 'I'],
  ['underline', 'Underline', 'u', 'U'],
  ['strike', 'Strikethrough', 's', 'S'],
] as const;

export function formatBar(
  editor: () => RichEditor,
  mention: (member: { id: string; name: string }) => void,
): { element: HTMLElement; draw(): void } {
  const toggles = marks.map(([key, label, tag, letter]) => {
    const button = make('button', { type: 'button', title: label, ariaLabel: label }, make(tag, {}, letter));
    // The style is looked up at the moment of the press, so a second press takes it off again.
    button.addEventListener('click', () => editor()._format(key, !editor()._styleValue(key)));
    return { key, button };
  });
  const list = signButton('list', 'Bulleted list', () => {
    // A bullet is typed in only where `_list` answers that it did nothing.
    if (!editor()._list(false)) editor()._insert('• ');
  });
  const chooseMember = (at: HTMLElement): void => {
    // Read at each press, so the menu has the members of that moment.
    const entries = members.map((member) => ({ label: member.name, run: () => mention(member) }));
    openMenu('Mention', [entries], at);
  };
  const at = button('@', chooseMember, { title: 'Mention somebody', ariaLabel: 'Mention somebody' });
  const buttons = [...toggles.map(({ button }) => button), list, at];
  // Starts out hidden; the composer hands this element to its tools as `styles`.
  const element = make(
    'div',
    { className: 'bc-format', role: 'toolbar', ariaLabel: 'Text formatting', hidden: true },
    ...buttons,
  );
  for (const button of buttons) button.classList.add('icon-button');
  element.addEventListener('mousedown', (event) => event.preventDefault());
  return {
    element,
    draw() {
      // Anything but a plain `true` shows as not pressed. The composer calls this when the
      // selection or the draft changes.
      for (const { key, button } of toggles) button.ariaPressed = String(editor()._styleValue(key) === true);
    },
  };
}
