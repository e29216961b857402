// The floating colour picker. Every change in it reaches its caller at once, so what is coloured shows it live.
// One is open at a time.

import { channels, fromChannels, isColor } from '../../model/colors.ts';
import { make } from '../../page/elements.ts';
import { iconButton } from '../../page/icons.ts';
import { harmonyColors, type Rule } from '../color-harmony.ts';
import { colorField } from './color-field.ts';
import { samplePalette } from './color-palette.ts';
import { keepPlaced, type Place } from './color-picker-place.ts';
import { action, chip, colorSwatches, iconAction, plus } from './color-swatches.ts';
import { dragPanel, isControl } from './drag.ts';

/** Not in every browser. */
declare const EyeDropper: new () => { open(): Promise<{ sRGBHex: string }> };

/**
 * A function, so that the images are those of the moment a button is pressed, not of the opening.
 */
type Images = () => readonly string[];

const rules: Readonly<Record<Rule, string>> = { pair: 'Pair', nearby: 'Nearby', trio: 'Trio', split: 'Split' };

/**
 * Closes the picker that is open now; undefined while there is none.
 */
let closeOpen: (() => void) | undefined;

/** Opens the picker beside an element; answers the way to close it. */
export function openColorPicker(
  anchor: HTMLElement,
  value: string,
  onChange: (color: string) => void,
  getImages: Images = () => [],
  getSelectionImages: Images = () => [],
  boardKey = 'local',
): () => void {
  // Has to come first: closing the old picker clears `closeOpen`, which would otherwise wipe out
  // the entry of the new one.
  closeOpen?.();
  // A value that is no colour counts as black, for the start as well as for the way back.
  const previous = isColor(value) ? value : '#000000';
  let current = previous;
  let rule: Rule | undefined;
  let pinned = false;
  // Stays undefined until the picker is placed. Closing can happen before that, so it is reached
  // with `?.`.
  let place: Place | undefined;
  // Serves twice: it takes the listener off the document, and its aborted signal is the mark of a
  // closed picker.
  const listening = new AbortController();
  const { signal } = listening;

  // The field reports to `show`, not to `set`, and so never gets its own colour back. From black,
  // for one, it could not read the hue it is holding.
  const field = colorField(show);
  const patch = make('span', { className: 'color-current' });
  const back = make('button', { type: 'button', title: 'Restore previous color', ariaLabel: 'Restore previous color' });
  back.style.background = previous;
  back.addEventListener('click', () => set(previous));
  const hex = make('input', {
    type: 'text',
    className: 'color-hex',
    ariaLabel: 'Hex color',
    maxLength: 7,
    spellcheck: false,
  });
  // Half-typed text is no colour and is ignored by `set`, so it stays in the field as written.
  hex.addEventListener('input', () => set(hex.value));
  const rgb = ['R', 'G', 'B'].map((label) =>
    make('input', { type: 'number', min: '0', max: '255', step: '1', ariaLabel: label }),
  );
  for (const input of rgb)
    input.addEventListener('input', () => {
      // An emptied field gives NaN, which is no integer, so nothing changes until all three are
      // whole numbers from 0 to 255. 51, 102 and 153 give #336699.
      const values = rgb.map((channel) => channel.valueAsNumber);
      if (values.every((n) => Number.isInteger(n) && n >= 0 && n <= 255)) set(fromChannels(values));
    });
  const ruleButtons = Object.entries(rules).map(([name, label]) => {
    const button = make('button', { type: 'button', ariaPressed: 'false' }, label);
    button.addEventListener('click', () => {
      // Pressing the chosen rule again takes it back; pressing another one replaces it.
      rule = rule === name ? undefined : (name as Rule);
      for (const other of ruleButtons) other.ariaPressed = String(other === button && rule !== undefined);
      paintRule();
    });
    return button;
  });
  const ruleRow = make('div', { className: 'color-row' });
  // The library asks for the current colour when it needs it, because the colour goes on changing
  // after this call.
  const library = colorSwatches(boardKey, () => current, set);

  const picker = make(
    'div',
    { className: 'vq-panel color-picker', role: 'dialog', ariaLabel: 'Color', tabIndex: -1 },
    header(),
    field.element,
    make('div', { className: 'color-compare' }, make('span', {}, 'Current'), make('span', {}, 'Previous'), patch, back),
    make('div', { className: 'color-entry' }, hex, ...rgb.map((input) => make('label', {}, input.ariaLabel!, input))),
    make('div', { className: 'color-rules', role: 'group', ariaLabel: 'Color rules' }, ...ruleButtons),
    ruleRow,
    ...library.elements,
    generation(),
  );

  // Nothing done in the picker is done on the board.
  for (const name of ['pointerdown', 'click', 'keydown'])
    picker.addEventListener(name, (event) => event.stopPropagation());
  // Still runs after the listener above, since `stopPropagation` does not hold back others on the
  // same element. Preventing the default keeps a dialog around the picker from closing with the
  // same key.
  picker.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    close();
  });

  // Read before anything here moves the focus, for afterwards the anchor would no longer match.
  const byKeyboard = anchor.matches(':focus-visible');
  // A modal dialog makes the rest of the page inert, so a picker opened from within one has to be
  // inside it to be usable.
  (anchor.closest('dialog[open]') ?? document.body).append(picker);
  // Set before placing, because placing may close the picker at once. Set afterwards, it would
  // name a picker that is already gone.
  closeOpen = close;
  field.show(previous);
  // Fills in every part without a report: opening is not a change.
  show(previous, false);
  place = keepPlaced(picker, anchor, close);
  // Under the table panel it closes at once.
  if (signal.aborted) place.stop();
  // Keys go on in the picker where they opened it; a text that is being styled keeps them.
  if (byKeyboard) hex.select();
  // The press that opens the picker is still on its way.
  setTimeout(() => document.addEventListener('pointerdown', pressedOutside, { signal, capture: true }));
  return close;

  // Listens while capturing, so a handler that stops the press further down does not hide it. A
  // press on the anchor is left to the anchor. If the picker closes before the timeout, the
  // aborted signal keeps this from being attached at all.
  function pressedOutside({ target }: PointerEvent): void {
    if (!pinned && target instanceof Node && !picker.contains(target) && !anchor.contains(target)) close();
  }
  // May be called repeatedly, also by a caller that kept the answer; only the first call acts. The
  // focus goes back before the removal, since a removed element no longer holds it.
  function close(): void {
    if (signal.aborted) return;
    listening.abort();
    place?.stop();
    if (picker.contains(document.activeElement)) anchor.focus();
    // After a click the next key is meant for the board: Space would open the picker again.
    if (!byKeyboard) anchor.blur();
    picker.remove();
    closeOpen = undefined;
  }

  // The way in for every colour that does not come from the field. What is not a colour changes
  // nothing and is not reported.
  function set(color: string): void {
    if (!isColor(color)) return;
    field.show(color);
    show(color);
  }
  // Brings all parts but the field to one colour. Writing values from code fires no input event,
  // so this does not call itself again. `current` is set first because `paintRule` reads it.
  function show(color: string, report = true): void {
    current = color;
    patch.style.background = color;
    hex.value = color.toUpperCase();
    for (const [i, value] of channels(color).entries()) rgb[i]!.valueAsNumber = value;
    paintRule();
    if (report) onChange(color);
  }
  function paintRule(): void {
    ruleRow.hidden = !rule;
    if (!rule) return;
    // Worked out anew with every colour. Pressing one of these chips makes it the current colour,
    // and the row then follows from that one.
    const colors = harmonyColors(current, rule);
    ruleRow.replaceChildren(
      ...colors.map((color) => chip(color, set)),
      plus('Add rule colors to swatches', () => library.addSwatches(colors)),
    );
  }

  function header(): HTMLElement {
    const dropper = iconAction('dropper', 'Pick from screen', async () => {
      // Leaving the dropper without a choice rejects; that counts as no change.
      const picked = await new EyeDropper().open().catch(() => undefined);
      if (picked) set(picked.sRGBHex);
    });
    dropper.disabled = !('EyeDropper' in globalThis);
    const pin = iconAction('pin', 'Pin color picker', () => {
      pinned = !pinned;
      // Only the picture changes. The label stays, and the pressed state tells whether the pin is
      // on.
      iconButton(pin, pinned ? 'unpin' : 'pin', 'Pin color picker');
      pin.ariaPressed = String(pinned);
    });
    pin.ariaPressed = 'false';
    const bar = make('header', {}, make('h2', {}, 'Color'), dropper, pin, iconAction('close', 'Close color', close));
    bar.addEventListener('pointerdown', (press) => {
      if (!isControl(press.target)) dragPanel(press, bar, picker, (left, top) => place?.moveTo(left, top));
    });
    return bar;
  }

  function generation(): HTMLElement {
    // The last colours found and where they came from, for the save button, which is hidden until
    // there are some.
    let colors: string[] = [];
    let source = '';
    const status = make('p', { role: 'status', className: 'hint' });
    const row = make('div', { className: 'color-row', role: 'group', ariaLabel: 'Generated colors' });
    const keep = action('Save palette', () => library.addPalette(source, colors));
    keep.hidden = true;
    const generate = async (from: string, images: Images, none: string): Promise<void> => {
      // No second run can start while one is waiting, so two results never compete for the row.
      // `buttons` is defined further down, but this runs only on a press.
      for (const button of buttons) button.disabled = true;
      status.textContent = 'Sampling…';
      try {
        const sampled = (await samplePalette(images())).colors;
        // The picker may have been closed while the images were read.
        if (signal.aborted) return;
        keep.hidden = !sampled.length;
        status.textContent = sampled.length ? '' : none;
        if (sampled.length) {
          source = from;
          // Goes round the colours found until there are eight: three of them, a, b and c, give a
          // b c a b c a b.
          colors = Array.from({ length: 8 }, (_, i) => sampled[i % sampled.length]!);
          row.replaceChildren(...colors.map((color) => chip(color, set)));
        }
      } catch {
        status.textContent = 'Could not sample images. Try again.';
      }
      for (const button of buttons) button.disabled = false;
      // In a low window the picker scrolls, and what has been found lies below its edge.
      section.scrollIntoView({ block: 'nearest' });
    };
    const buttons = [
      action('Generate from board', () => generate('Board', getImages, 'No readable images on this board.')),
      action('Generate from selection', () =>
        generate('Selection', getSelectionImages, 'Select images to generate colors.'),
      ),
    ];
    const section = make('div', { className: 'color-generation' }, ...buttons, row, status, keep);
    return section;
  }
}
