// Where the colour picker keeps a board's swatches and palettes.

import { keep, kept } from '../../page/storage.ts';

export const colorStorage = 'vq-color-library';
export const colorsOf = (board: string): string => `${colorStorage}:${board}`;

/** The board is another one from now on, such as a team's. */
export function takeColorsAlong(from: string, to: string): void {
  const colors = kept(colorsOf(from));
  if (colors) keep(colorsOf(to), colors);
}
