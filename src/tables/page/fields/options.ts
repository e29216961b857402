// The options of a choice or tags field: their names, colours and order, and the one that new fields begin with.

import { isolated } from '../../../model/isolated.ts';
import { button, signButton } from '../../../page/dialog.ts';
import { hearDrag, make } from '../../../page/elements.ts';
import { icon } from '../../../page/icons.ts';
import { ticked } from '../../../page/inputs.ts';
import { openMenu } from '../../../page/menu.ts';
import { optionTypes } from '../../field-types.ts';
import type { Column } from '../../table.ts';
import { FieldFault } from '../chrome/form.ts';
import type { Settings } from './settings.ts';

const palette = ['#a9d98b', '#8dbce9', '#e7c982', '#c9a1e5', '#e49eaa'];

/**
 * Works on copies of the options and colours. The field itself stays as it was, and the editor
 * gets the outcome from read.
 */
export function optionSettings(field: Partial<Column>): Settings {
  let options = [...(field.options ?? [])];
  let usual = field.default ?? '';
  const colors = new Map(Object.entries(field.colors ?? {}));
  // An option without a colour of its own takes one by its place, starting over after the fifth:
  // place 5 gives 5 % 5 = 0, the first colour again.
  const colorAt = (at: number): string => colors.get(options[at]!) ?? palette[at % palette.length]!;
  let dragged = -1;
  /** Came with Enter, and has no name of its own yet. */
  let next: string | undefined;

  const coded = make('input', { type: 'checkbox', checked: field.colorize !== false });
  const list = make('div', { className: 'field-options' });
  const defaults = button('', (from) => {
    const entry = (id: string, label: string) => ({
      ...{ label, isChecked: usual === id },
      run() {
        usual = id;
        draw();
      },
    });
    openMenu('Default option', [[entry('', 'None'), ...options.map((option) => entry(option, option))]], from);
  });
  const sort = button('Alphabetize', () => {
    keepColors();
    options.sort((a, b) => a.localeCompare(b));
    draw();
  });
  for (const each of [defaults, sort]) each.className = 'small';

  /** A colour that goes by the place would otherwise stay there when the option moves. */
  const keepColors = (): void => {
    // Writes the colour now shown for each option under its name. It has to run before the order
    // changes, since colorAt goes by place for options without an entry.
    for (const [at, option] of options.entries()) colors.set(option, colorAt(at));
  };
  const move = (from: number, to: number): void => {
    // A drop without a drag of an option gives -1 as the start, and moving the first option up
    // gives -1 as the target. Both end here.
    if (from === to || from < 0 || to < 0) return;
    keepColors();
    // The inner splice runs first, so the target counts in the list without the moved option.
    // Moving A to 2 in A, B, C gives B, C, A.
    options.splice(to, 0, ...options.splice(from, 1));
    draw();
  };

  // The place stays right because adding, moving and removing redraw the rows. A rename doesn't,
  // so the handlers read options[at] afresh instead of using the name passed in.
  const rowOf = (option: string, at: number): HTMLElement => {
    const grip = make('span', { className: 'field-grip', draggable: true, title: 'Drag to move' }, icon('grip'));
    const color = make('input', { type: 'color', value: colorAt(at), ariaLabel: `Colour for ${isolated(option)}` });
    color.addEventListener('input', () => colors.set(options[at]!, color.value));
    const name = make('input', { value: option, maxLength: 80, ariaLabel: `Option ${at + 1}`, autocomplete: 'off' });
    name.addEventListener('change', () => {
      const now = name.value.trim();
      const before = options[at]!;
      // Names serve as keys of the colours and as the default, so they must be neither empty nor
      // double. A refused name goes back to the one before.
      if (!now || options.some((other, place) => place !== at && other === now)) {
        name.value = before;
        return;
      }
      // The colour moves to the new name before the old entry is deleted. If there was no entry,
      // the colour on show is stored, so a rename doesn't change it.
      colors.set(now, colors.get(before) ?? color.value);
      if (now !== before) colors.delete(before);
      if (usual === before) usual = now;
      options[at] = name.value = now;
      color.ariaLabel = `Colour for ${isolated(now)}`;
      drawDefault();
    });
    // New ones are typed one after the other. On one that nobody named, Enter ends the list and is the dialog's.
    name.addEventListener('keydown', (event) => {
      if (event.key !== 'Enter' || event.isComposing || field.options?.includes(options[at]!)) return;
      const typed = name.value.trim();
      // The generated name is still untouched. The event goes on to the dialog, which takes Enter
      // as its submit, and the unnamed option is gone by then.
      if (typed === next) {
        options.splice(at, 1);
        draw();
      } else {
        event.preventDefault();
        event.stopPropagation();
        // Blurring fires the change handler at once, which trims and checks the name. If 'Film' is
        // there already, the input falls back to 'Option 2', which differs from what was typed, so
        // it is selected for another try.
        name.blur();
        if (name.value === typed) {
          add.click();
          // Has to follow the click, because the click redraws the list and draw clears next.
          next = options.at(-1);
        } else name.select();
      }
    });
    const up = signButton('up', 'Move option up', () => move(at, at - 1));
    const remove = signButton('close', 'Remove option', () => {
      // Options after the removed one move up a place and would take other palette colours if
      // these weren't kept first.
      keepColors();
      if (usual === options[at]) usual = '';
      options.splice(at, 1);
      draw();
    });
    for (const each of [up, remove]) each.classList.add('small');
    const row = make('div', { className: 'field-option' }, grip, color, name, up, remove);
    grip.addEventListener('dragstart', ({ dataTransfer }) => {
      dragged = at;
      dataTransfer?.setData('text/option', String(at));
      dataTransfer?.setDragImage(row, 8, 16);
    });
    grip.addEventListener('dragend', () => (dragged = -1));
    hearDrag(row, (event) => {
      if (dragged >= 0) event.preventDefault();
    });
    row.addEventListener('drop', (event) => {
      event.preventDefault();
      move(dragged, at);
    });
    return row;
  };
  const drawDefault = (): void => void (defaults.textContent = `Default: ${isolated(usual || 'None')}`);
  // Builds the rows anew so that their places match the list. It also forgets the generated name,
  // after which Enter treats that option like a named one.
  const draw = (): void => {
    drawDefault();
    next = undefined;
    list.replaceChildren(...options.map(rowOf));
  };
  const add = button([icon('plus'), 'Add option'], () => {
    let name = `Option ${options.length + 1}`;
    // After removals the number may be taken: with 'Option 1' and 'Option 3' left, the count gives
    // 'Option 3' again, which becomes 'Option 3+'.
    while (options.includes(name)) name += '+';
    options.push(name);
    draw();
    list.querySelector<HTMLInputElement>('.field-option:last-child > input:not([type="color"])')!.select();
  });
  add.className = 'small';
  draw();

  return {
    element: make(
      'div',
      { className: 'field-option-settings' },
      make('header', {}, make('h3', {}, 'Options'), defaults, sort),
      ...[ticked('Colour-code options', coded), list, add],
    ),
    fits: (kind) => kind !== 'images' && optionTypes.has(kind),
    draw(_, preset) {
      if (preset !== 'priority-preset') return;
      options = ['Low', 'Normal', 'High', 'Urgent'];
      // The former default may not be among the four new options, so none is set.
      usual = '';
      draw();
    },
    read() {
      if (options.length < 1 || options.length > 50) throw new FieldFault('Add between 1 and 50 options.');
      // Colours are written for the options that exist now, including those from the palette.
      // Entries in the map for removed options are left behind.
      return {
        options,
        colors: Object.fromEntries(options.map((option, at) => [option, colorAt(at)])),
        colorize: coded.checked,
        ...(usual && { default: usual }),
      };
    },
  };
}
