// The lower part of the colour picker: the board's swatches and palettes, saved after every change.

import { isColor } from '../../model/colors.ts';
import { isolated } from '../../model/isolated.ts';
import { hearDrag, make } from '../../page/elements.ts';
import { type IconName, icon, iconButton } from '../../page/icons.ts';
import { keep, kept } from '../../page/storage.ts';
import { importLibrary, type NamedPalette, readLibrary, withoutDuplicates } from '../color-library.ts';
import { colorStorage, colorsOf } from './color-storage.ts';

/**
 * A type of its own lets a palette tell a dragged chip from other things dragged over it, such as
 * plain text.
 */
const dragType = 'text/vq-color';

/**
 * What the picker needs from this part: the sections to place, and two ways to add what was made
 * elsewhere in it.
 */
type Swatches = {
  readonly elements: HTMLElement[];
  addSwatches(colors: readonly string[]): void;
  /** Adds a palette named by its origin and number, such as "Board palette 3". */
  addPalette(origin: string, colors: readonly string[]): void;
};

/** A button that sets its colour and can be dragged into a palette. */
export function chip(color: string, set: (color: string) => void): HTMLButtonElement {
  const button = make('button', { type: 'button', className: 'color-chip', title: color, ariaLabel: color });
  button.style.background = color;
  button.draggable = true;
  button.addEventListener('click', () => set(color));
  button.addEventListener('dragstart', ({ dataTransfer }) => {
    dataTransfer!.setData(dragType, color);
    // Has to allow the "copy" that a palette asks for as its drop effect; the browser refuses a
    // drop when the two do not fit.
    dataTransfer!.effectAllowed = 'copy';
  });
  return button;
}

export const plus = (label: string, act: () => void): HTMLButtonElement =>
  make(
    'button',
    { type: 'button', className: 'color-add', title: label, ariaLabel: label, onclick: act },
    icon('plus'),
  );

/**
 * Holds the library as one object that the handlers change directly. After a change, `save` writes
 * all of it and redraws both lists, so elements from before a save are no longer on the page.
 */
export function colorSwatches(boardKey: string, current: () => string, set: (color: string) => void): Swatches {
  const key = colorsOf(boardKey);
  const library = readLibrary(kept(key));
  // The entry under the bare key, without a board. It is null when there is none, and then no
  // import is offered.
  const earlier = kept(colorStorage);

  const swatches = make('div', { className: 'color-row' });
  const palettes = make('div', { className: 'color-palettes' });
  const swatchSection = section('Swatches', swatches);
  const tools = make(
    'div',
    { className: 'color-tools' },
    action('+ New palette', () => {
      addPalette('My', []);
      // The new palette is at the end of both the library and the list. This has to follow
      // `addPalette`, whose redraw would throw the name field away.
      rename(library.palettes.at(-1)!, palettes.lastElementChild as HTMLElement);
    }),
    action('Save swatches', () => {
      if (library.swatches.length) addPalette('My', library.swatches);
    }),
  );
  if (earlier !== null) {
    const bring = action('Import previous library', () => {
      // The old entry is only read, not erased, so other boards can import it too.
      importLibrary(library, readLibrary(earlier));
      bring.remove();
      save();
    });
    bring.title = 'Copy palettes from earlier versions into this board';
    tools.append(bring);
  }
  const paletteSection = section('Palettes', tools, palettes);
  // Draws without storing: opening the picker writes nothing.
  paint();

  // Apart from `save` because a rename has to store without redrawing.
  const store = (): void => keep(key, JSON.stringify(library));
  function save(): void {
    store();
    paint();
  }

  function paint(): void {
    keepFocus(swatches, () => {
      // Removing by value is enough here, as the list is kept without duplicates.
      const chips = library.swatches.map((color) =>
        removable(color, () => (library.swatches = library.swatches.filter((other) => other !== color))),
      );
      swatches.replaceChildren(
        ...chips,
        plus('Save current swatch', () => addSwatches([current()])),
      );
    });
    keepFocus(palettes, () => palettes.replaceChildren(...library.palettes.map(row)));
  }

  // Changes the library first and then saves, so the redraw already leaves the colour out.
  function removable(color: string, remove: () => void): HTMLElement {
    const cross = iconAction('close', 'Delete color', () => {
      remove();
      save();
    });
    return make('span', { className: 'color-kept' }, chip(color, set), cross);
  }

  function row(palette: NamedPalette): HTMLElement {
    const add = (color: string): void => {
      // A drop without a colour gives an empty string, which ends here.
      if (!isColor(color)) return;
      palette.colors.push(color);
      save();
    };
    const slot = plus('Add palette color', () => add(current()));
    slot.title = 'Drop swatch or add current color';
    hearDrag(slot, (event) => {
      // While something is dragged over the page, browsers show only the types of its data, not
      // the data itself. The colour can be read only on the drop.
      if (!event.dataTransfer?.types.includes(dragType)) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = 'copy';
      slot.classList.add('over');
    });
    slot.addEventListener('dragleave', () => slot.classList.remove('over'));
    slot.addEventListener('drop', (event) => {
      event.preventDefault();
      // A drop comes without a `dragleave`, so the mark has to be taken off here too.
      slot.classList.remove('over');
      add(event.dataTransfer!.getData(dragType));
    });
    const edit = iconAction('edit', 'Rename palette', () => rename(palette, element));
    edit.title = `Rename ${isolated(palette.name)}`;
    const remove = iconAction('close', 'Delete palette', () => {
      // Finds the palette by identity, so one of the same name is not removed in its place.
      library.palettes.splice(library.palettes.indexOf(palette), 1);
      save();
    });
    for (const button of [edit, remove]) button.classList.add('small');
    // Removes by position, because a palette may hold a colour twice: without the third of red,
    // blue, red the first red stays. The positions hold because every change redraws the row.
    const colors = palette.colors.map((color, i) => removable(color, () => palette.colors.splice(i, 1)));
    const element: HTMLElement = make(
      'div',
      { className: 'color-palette', role: 'group', title: palette.name, ariaLabel: palette.name },
      make('div', { className: 'color-row' }, ...colors, slot),
      edit,
      remove,
    );
    return element;
  }

  // Enter, Escape and a press elsewhere all end in the blur handler, the one place where a name is
  // taken over.
  function rename(palette: NamedPalette, element: HTMLElement): void {
    if (element.querySelector('input')) return;
    const field = make('input', { type: 'text', ariaLabel: 'Palette name', value: palette.name });
    field.addEventListener('keydown', (event) => {
      // Escape would close the picker.
      event.stopPropagation();
      // While text is being composed, Enter belongs to the input method and must not end the
      // naming.
      if (event.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return;
      event.preventDefault();
      // With the old name back in the field, the blur finds nothing to change.
      if (event.key === 'Escape') field.value = palette.name;
      field.blur();
    });
    field.addEventListener('blur', () => {
      const name = field.value.trim();
      field.remove();
      // An empty or unchanged name keeps the old one and stores nothing.
      if (!name || name === palette.name) return;
      palette.name = name;
      store();
      // In place: the press that ends the writing may be meant for any button here, which has to stay for it.
      element.title = element.ariaLabel = name;
      element.querySelector<HTMLElement>(':scope > button')!.title = `Rename ${isolated(name)}`;
    });
    element.append(field);
    field.select();
  }

  function addSwatches(colors: readonly string[]): void {
    // Those already kept stay in the list, and new ones are offered after them. The section opens
    // so that the result can be seen.
    library.swatches = withoutDuplicates([...library.swatches, ...colors]);
    save();
    swatchSection.open = true;
  }
  function addPalette(origin: string, colors: readonly string[]): void {
    // The number is one more than the count: with two palettes kept, the next from the board is
    // "Board palette 3". The colours are copied, since the list may be the swatches themselves,
    // and a colour added to the palette would land there as well.
    library.palettes.push({ name: `${origin} palette ${library.palettes.length + 1}`, colors: [...colors] });
    save();
    paletteSection.open = true;
  }

  return { elements: [swatchSection, paletteSection], addSwatches, addPalette };
}

export const iconAction = (picture: IconName, label: string, act: () => void): HTMLButtonElement =>
  iconButton(make('button', { type: 'button', onclick: act }), picture, label)!;

export const action = (label: string, act: () => void): HTMLButtonElement =>
  make('button', { type: 'button', className: 'small', onclick: act }, label);

function section(label: string, ...content: HTMLElement[]): HTMLDetailsElement {
  return make('details', { className: 'folds', open: true }, make('summary', {}, label), ...content);
}

/** Redraws a list; the focus stays at the same place in it. */
function keepFocus(list: HTMLElement, redraw: () => void): void {
  // A function, since the redraw puts new buttons in place of the old.
  const buttons = () => [...list.querySelectorAll('button')];
  // -1 when the focus is elsewhere; it is then left alone.
  const at = buttons().indexOf(document.activeElement as HTMLButtonElement);
  redraw();
  // Three swatches make seven buttons: a chip and a cross for each, then the plus. Deleting the
  // last swatch with its cross, at 5, leaves five buttons, so the focus goes to 4, the plus.
  if (at >= 0)
    buttons()
      .at(Math.min(at, buttons().length - 1))
      ?.focus();
}
