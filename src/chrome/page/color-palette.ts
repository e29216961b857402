// Palettes from pictures, and the swatches of a palette card on the board.

import type { Item } from '../../model/scene.ts';
import { make, unload } from '../../page/elements.ts';
import { loadable } from '../../page/loadable.ts';
import { paletteColors } from '../palette-colors.ts';

/** Every picture is read at this size, stretched, so that all weigh the same. */
const side = 96;
const patience = 15_000;
/** In place of a large picture of the board, whose decoding would hold up the page for a second. */
const still = '?fit=320';

/** The colours of the pictures at these addresses, and the positions of those that couldn't be read. */
export async function samplePalette(
  addresses: readonly string[],
  progress: (position: number, of: number) => void = () => {},
): Promise<{ colors: string[]; failures: number[] }> {
  const samples: Uint8ClampedArray[] = [];
  const failures: number[] = [];
  for (const [i, address] of addresses.entries()) {
    progress(i + 1, addresses.length);
    try {
      samples.push(await sample(address));
    } catch {
      failures.push(i);
    }
    // Long samplings leave the page room to answer.
    await new Promise((resolve) => setTimeout(resolve));
  }
  return { colors: paletteColors(samples), failures };
}

async function sample(address: string): Promise<Uint8ClampedArray> {
  const image = new Image();
  let timer = 0;
  try {
    await new Promise((resolve, reject) => {
      timer = window.setTimeout(() => reject(new Error('Image loading timed out.')), patience);
      image.onload = resolve;
      image.onerror = () => reject(new Error('Image unavailable.'));
      image.crossOrigin = 'anonymous';
      image.src = loadable(address.startsWith('pelmedia://asset/') ? address + still : address);
    });
    const context = new OffscreenCanvas(side, side).getContext('2d', { willReadFrequently: true })!;
    context.drawImage(image, 0, 0, side, side);
    return context.getImageData(0, 0, side, side).data;
  } finally {
    clearTimeout(timer);
    unload(image);
  }
}

/** Shows a palette card's colours in its element, each of them to be copied by a click. */
export function mountPalette(
  item: Pick<Item, 'palette'>,
  element: HTMLElement,
  toast: (message: string, error?: boolean) => void,
): void {
  element.classList.add('palette-reference');
  const swatches = (item.palette?.colors ?? []).map((color) => {
    const patch = make('span', { className: 'palette-patch' });
    patch.style.background = color;
    const copy = () =>
      navigator.clipboard.writeText(color).then(
        () => toast(`${color} copied`),
        () => toast('Could not copy this color.', true),
      );
    const label = `Copy ${color}`;
    return make('button', { type: 'button', title: label, ariaLabel: label, onclick: copy }, patch, color);
  });
  element.append(make('div', { className: 'palette-swatches' }, ...swatches));
}
