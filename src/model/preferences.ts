// A user's own settings of the board: colours, names, grid. They belong to the user and never to a board.

import { clamp } from './clamp.ts';
import { isColor } from './colors.ts';

type Theme = Readonly<Record<'name' | 'surface' | 'text' | 'accent' | 'bg' | 'dots', string>>;

export const themes: readonly [dark: Theme, light: Theme] = [
  { name: 'Dark', surface: '#171A20', text: '#EEF1F6', accent: '#8FB4E8', bg: '#0F1115', dots: '#333539' },
  { name: 'Light', surface: '#FFFFFF', text: '#141821', accent: '#1D3557', bg: '#F2F4F7', dots: '#ced1d5' },
];

const nameDisplays = ['off', 'hover', 'selected', 'always'] as const;

export type Preferences = {
  readonly theme: Theme;
  readonly customThemes: readonly Theme[];
  /** When the file names of assets show. */
  readonly names: (typeof nameDisplays)[number];
  readonly snap: boolean;
  /** Of the grid, in board units. */
  readonly spacing: number;
  /** Of new sticky notes. */
  readonly noteColor: string;
};

export const defaults: Preferences = {
  theme: { ...themes[1] },
  customThemes: [],
  names: 'off',
  snap: false,
  spacing: 24,
  noteColor: '#e8d9aa',
};

/** Preferences from what was stored. Whatever is no good becomes its default. */
export function preferences(raw: unknown): Preferences {
  const { theme, customThemes, names, snap, spacing, noteColor } = Object(raw) as Record<string, unknown>;
  return {
    theme: { ...(validTheme(theme) ? theme : defaults.theme) },
    customThemes: Array.isArray(customThemes) ? customThemes.filter(validTheme).slice(0, 24) : [],
    names: nameDisplays.find((known) => known === names) ?? defaults.names,
    snap: snap === true,
    spacing: Number.isFinite(spacing) ? clamp(Math.round(spacing as number), 8, 120) : defaults.spacing,
    noteColor: isColor(noteColor) ? noteColor : defaults.noteColor,
  };
}

function validTheme(theme: unknown): theme is Theme {
  const { name, surface, text, accent, bg, dots } = Object(theme) as Record<string, unknown>;
  return typeof name === 'string' && name.length <= 40 && [surface, text, accent, bg, dots].every(isColor);
}
