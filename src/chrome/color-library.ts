// The colour library of a board: swatches and named palettes, kept on this computer and not in the scene.

import { isColor } from '../model/colors.ts';
import { fields, isList, isObject, isText, readJson } from '../model/reading.ts';

export type NamedPalette = { name: string; colors: string[] };
type ColorLibrary = { swatches: string[]; palettes: NamedPalette[] };

/** A stored library. What can't be read in it is left out; fields of later versions stay. */
export function readLibrary(text: string | null): ColorLibrary {
  const read = readJson(text);
  const stored = isObject(read) ? read : {};
  return {
    ...stored,
    swatches: list(stored['swatches']).filter(isColor),
    palettes: list(stored['palettes']).flatMap((entry) => {
      const { name, colors, ...rest } = fields(entry);
      return isText(name) ? [{ ...rest, name, colors: list(colors).filter(isColor) }] : [];
    }),
  };
}

const list = (value: unknown): readonly unknown[] => (isList(value) ? value : []);

export const withoutDuplicates = (colors: readonly string[]): string[] => [...new Set(colors)];

/** Adds what another library has and this one lacks. */
export function importLibrary(library: ColorLibrary, other: ColorLibrary): void {
  const same = (a: NamedPalette, b: NamedPalette) => a.name === b.name && a.colors.join() === b.colors.join();
  library.swatches = withoutDuplicates([...library.swatches, ...other.swatches]);
  for (const palette of other.palettes)
    if (!library.palettes.some((mine) => same(mine, palette)))
      library.palettes.push({ ...palette, colors: [...palette.colors] });
}
