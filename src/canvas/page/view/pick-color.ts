// Colour inputs of the board's page open our own picker, with the pictures and the colour library of the board.

import type { Item } from '../../../model/scene.ts';
import { findBesideBoard } from '../../../page/elements.ts';
import { later } from '../../../page/later.ts';
import { assets, scene } from '../board/scene.ts';
import { selected } from '../board/selection.ts';

const picker = later(() => import('../../../chrome/page/color-picker.ts'));
let close: (() => void) | undefined;

// Escape closes the picker before it means anything to the board, or to the text that is being styled. What it does
// within the picker is the picker's own affair.
addEventListener(
  'keydown',
  (event) => {
    const open = findBesideBoard('.color-picker');
    if (event.key !== 'Escape' || !open || open.contains(event.target as Node)) return;
    event.preventDefault();
    event.stopPropagation();
    close?.();
  },
  true,
);

/** The input then changes as if the user had used the browser's own picker: "change" once the choice rests. */
export async function pickColor(input: HTMLInputElement): Promise<void> {
  const { openColorPicker } = await picker();
  let resting = 0;
  const tell = (type: string): unknown => input.dispatchEvent(new Event(type, { bubbles: true }));
  close = openColorPicker(
    input,
    input.value,
    (color) => {
      input.value = color;
      tell('input');
      clearTimeout(resting);
      resting = window.setTimeout(tell, 300, 'change');
    },
    () => pictures(() => true),
    () => pictures(({ id }) => selected.has(id)),
    scene.colorLibraryId,
  );
}

/** The addresses of at most fifty pictures. */
const pictures = (isWanted: (item: Item) => boolean): string[] =>
  scene.items
    .filter((item) => item.type === 'image' && isWanted(item))
    .slice(0, 50)
    .flatMap(({ assetId }) => assets.get(assetId ?? '')?.url ?? []);
