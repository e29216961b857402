// The dialog for the board's heading, subheading and body styles, applied to all texts that follow them.

import { type Font, fonts } from '../../../model/scene.ts';
import { withSceneIndex } from '../../../model/scene-index.ts';
import { showDialog } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { applyRoleStyles, boardTexts, type RoleStyle, roleStyles, type TextRole, textRoles } from '../../text-style.ts';
import { requireEdit } from '../board/access.ts';
import { edit } from '../board/edits.ts';
import { scene } from '../board/scene.ts';
import { itemLocked } from '../board/shown.ts';
import { finishTyping } from './typing.ts';

const dialogElement = (): HTMLDialogElement | null => document.querySelector('#text-styles-dialog');

/**
 * Only the first letter changes, so 'heading' gives 'Heading'. The result is both the visible name
 * of a row and the start of its aria labels.
 */
export const roleName = (role: TextRole): string => role[0]!.toUpperCase() + role.slice(1);

/**
 * Fills one row per role from the board's present styles and shows them. Typing ends first, so
 * those styles are read from settled text. Nothing on the board takes a new style before the form
 * is submitted.
 */
export function boardTextStyles(): void {
  finishTyping();
  requireEdit();
  const now = roleStyles(scene);
  const rows = textRoles.map((role) => {
    const name = roleName(role);
    const font = make('select', { ariaLabel: `${name} font` }, ...fonts.map((each) => make('option', {}, each)));
    // Set after the options are in place, since a select can only take a value that one of its
    // options has.
    font.value = now[role].fontFamily;
    const size = make('input', { type: 'number', min: '8', max: '300', step: 'any', required: true });
    size.ariaLabel = `${name} font size`;
    size.valueAsNumber = now[role].fontSize;
    // Read at submit, not when the row is built.
    const style = (): RoleStyle => ({ fontFamily: font.value as Font, fontSize: size.valueAsNumber });
    return { role, style, element: make('div', { className: 'field-row' }, make('span', {}, name), font, size) };
  });

  const dialog = dialogElement()!;
  dialog.querySelector('.text-style-rows')!.replaceChildren(...rows.map((row) => row.element));
  // Assigned rather than added, so opening the dialog again replaces the handler. A size of 400
  // exceeds the maximum, and the browser then holds the submit back.
  dialog.querySelector('form')!.onsubmit = () => {
    const styles = Object.fromEntries(rows.map(({ role, style }) => [role, style()])) as Record<TextRole, RoleStyle>;
    edit(() => {
      const texts = withSceneIndex(scene, () => boardTexts(scene).filter((text) => !itemLocked(text)));
      applyRoleStyles(texts, styles);
    });
  };
  showDialog(dialog);
}
