// An appearance as style text. Every window has it before its first paint, and takes all its colours from it.

import { brightness } from '../model/colors.ts';
import { type Appearance, type ColorMode, colorMode, isDark } from './color-modes.ts';
import { contrast, palette } from './palette.ts';

type Theme = {
  mode: ColorMode;
  css: string;
  background: string;
  marks: { theme: string; colorMode: ColorMode };
};

export function themeOf(look: Appearance): Theme {
  const mode = colorMode(look);
  const colors = palette(mode);
  const accent = colors['--vq-color-accent'];
  // Important, because the board's page also sets these colours on its root element by itself.
  const important = {
    '--canvas-surface': colors['--vq-color-panel'],
    '--canvas-text': colors['--vq-color-text'],
    '--canvas-accent': accent,
    '--canvas-bg': colors['--vq-color-canvas'],
    '--canvas-dots': colors['--vq-color-canvas-dot'],
    ...colors,
    '--vq-ink': brandInk(accent),
    'color-scheme': isDark(mode) ? 'dark' : 'light',
  };
  const plain = {
    '--app-ink': appInk(accent),
    '--app-muted': 'var(--vq-color-text-muted)',
    '--app-line': 'var(--vq-color-border)',
  };
  const declared = [
    ...Object.entries(important).map(([name, value]) => `${name}:${value}!important`),
    ...Object.entries(plain).map(([name, value]) => `${name}:${value}`),
  ];
  return {
    mode,
    css: `:root{${declared.join(';')}}`,
    background: colors['--vq-color-canvas'],
    marks: { theme: isDark(mode) ? 'dark' : 'light', colorMode: mode },
  };
}

const darkInk = '#17191e';

/** Ink on large accent fills: dark only where the accent is plainly bright. */
const appInk = (accent: string): string => (brightness(accent) / 255 > 0.6 ? darkInk : '#ffffff');

/** Ink of the product's mark on the accent: whichever is easier to read. */
const brandInk = (accent: string): string =>
  contrast(accent, darkInk) >= contrast(accent, '#ffffff') ? darkInk : '#ffffff';
