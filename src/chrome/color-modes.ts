// The four colour modes. A user's appearance is a record of five colours; it always counts as the mode that
// it resembles, so records of earlier versions keep working.

import { brightness, isColor } from '../model/colors.ts';

export type Appearance = { surface: string; text: string; accent: string; bg: string; dots: string };
export type ColorMode = 'light' | 'dark' | 'warm-light' | 'warm-dark';

export const colorModes: Readonly<Record<ColorMode, Readonly<Appearance & { name: string }>>> = {
  light: mode('Cool Light', '#FFFFFF', '#141821', '#1D3557', '#F2F4F7', '#ced1d5'),
  dark: mode('Cool Dark', '#171A20', '#EEF1F6', '#8FB4E8', '#0F1115', '#333539'),
  'warm-light': mode('Warm Light', '#FFFFFF', '#1A1815', '#C2552D', '#F6F4F0', '#d4d3cf'),
  'warm-dark': mode('Warm Dark', '#1C1A18', '#F5F2ED', '#E07A50', '#131211', '#333231'),
};

function mode(name: string, surface: string, text: string, accent: string, bg: string, dots: string) {
  return { name, surface, text, accent, bg, dots };
}

export const isColorMode = (value: unknown): value is ColorMode =>
  typeof value === 'string' && Object.hasOwn(colorModes, value);

export const isDark = (mode: ColorMode): boolean => mode.endsWith('dark');

/** The mode of the same family with the other brightness. */
export const partner = (mode: ColorMode): ColorMode =>
  (isDark(mode) ? mode.replace('dark', 'light') : mode.replace('light', 'dark')) as ColorMode;

/** The mode of an appearance: by how bright its board is, and warm if it has that mode's warm accent. */
export function colorMode(look?: Partial<Appearance> | null): ColorMode {
  const base = brightness(look?.bg ?? '#0F1115') > 128 ? 'light' : 'dark';
  const warm = `warm-${base}` as const;
  return look?.accent?.toUpperCase() === colorModes[warm].accent ? warm : base;
}

/** The five colours of an appearance that arrived from outside; whatever else it carries is dropped. */
export function readAppearance(value: unknown): Appearance {
  const { surface, text, accent, bg, dots } = Object(value) as Record<string, unknown>;
  return {
    surface: color(surface),
    text: color(text),
    accent: color(accent),
    bg: color(bg),
    dots: color(dots),
  };
}

function color(value: unknown): string {
  if (!isColor(value)) throw new Error('Invalid appearance.');
  return value;
}
