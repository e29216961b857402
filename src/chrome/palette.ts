// The colours and shadows of each colour mode. A mode is nine colours chosen by hand; the others follow from
// them by mixing and by what can be read on what.

import { channels, fromChannels, luminance } from '../model/colors.ts';
import { type ColorMode, isDark } from './color-modes.ts';

const bases = {
  light: {
    canvas: '#F2F4F7',
    panel: '#FFFFFF',
    field: '#ECEFF3',
    border: '#DDE2E9',
    text: '#141821',
    muted: '#5D6676',
    grid: '#CDD4DE',
    accent: '#1D3557',
    pop: '#E63946',
  },
  dark: {
    canvas: '#0F1115',
    panel: '#171A20',
    field: '#20242C',
    border: '#2C313B',
    text: '#EEF1F6',
    muted: '#98A1B2',
    grid: '#2A303A',
    accent: '#8FB4E8',
    pop: '#FF5C68',
  },
  'warm-light': {
    canvas: '#F6F4F0',
    panel: '#FFFFFF',
    field: '#F1EEE9',
    border: '#E4E0D8',
    text: '#1A1815',
    muted: '#6E685F',
    grid: '#D6D0C5',
    accent: '#C2552D',
    pop: '#9CC2B0',
  },
  'warm-dark': {
    canvas: '#131211',
    panel: '#1C1A18',
    field: '#26231F',
    border: '#34302B',
    text: '#F5F2ED',
    muted: '#A69F94',
    grid: '#34302A',
    accent: '#E07A50',
    pop: '#A6C7B8',
  },
} satisfies Readonly<Record<ColorMode, unknown>>;

const fixedLight = {
  '--vq-color-danger': '#C4302B',
  '--vq-color-on-danger': '#FFFFFF',
  '--vq-color-success': '#1E7A4C',
  '--vq-color-success-tint': '#E8F4ED',
  '--vq-color-status-online': '#2FA866',
  '--vq-color-scrim': 'rgb(20 22 27 / 36%)',
  '--vq-color-inverse-bg': '#1E1F23',
  '--vq-color-inverse-text': '#F7F8FA',
  '--vq-shadow-raised': '0 1px 2px rgb(20 22 27 / 7%)',
  '--vq-shadow-overlay': '0 1px 2px rgb(20 22 27 / 6%), 0 12px 32px rgb(20 22 27 / 14%)',
};

const fixedDark: typeof fixedLight = {
  '--vq-color-danger': '#FF7A7A',
  '--vq-color-on-danger': '#FFFFFF',
  '--vq-color-success': '#74D3A0',
  '--vq-color-success-tint': '#1B2E26',
  '--vq-color-status-online': '#4CC384',
  '--vq-color-scrim': 'rgb(0 0 0 / 58%)',
  '--vq-color-inverse-bg': '#303137',
  '--vq-color-inverse-text': '#F6F6F7',
  '--vq-shadow-raised': '0 1px 2px rgb(0 0 0 / 40%)',
  '--vq-shadow-overlay': '0 1px 2px rgb(0 0 0 / 40%), 0 16px 40px rgb(0 0 0 / 52%)',
};

/** Every token of a mode by its name, in the order in which they are declared. */
export function palette(mode: ColorMode) {
  const dark = isDark(mode);
  const { canvas, panel, field, border, text, muted, grid, accent, pop } = bases[mode];
  const row = mix(panel, accent, dark ? 0.2 : 0.12);
  // Cool Dark has three tints of its own: mixed ones are too faint to be seen on its panels.
  const cool = mode === 'dark';
  return {
    '--vq-color-canvas': canvas,
    '--vq-color-canvas-dot': mix(canvas, text, 0.16),
    '--vq-color-panel': panel,
    '--vq-color-field': field,
    '--vq-color-frame': mix(canvas, panel, 0.55),
    '--vq-color-border': border,
    '--vq-color-grid': grid,
    '--vq-color-text': text,
    '--vq-color-text-muted': muted,
    '--vq-color-accent': accent,
    '--vq-color-on-accent': inkOn(accent),
    '--vq-color-accent-text': readableOn(panel, accent, text),
    '--vq-color-accent-tint': cool ? '#28303c' : mix(panel, accent, 0.08),
    '--vq-color-pop': pop,
    '--vq-color-on-pop': inkOn(pop),
    '--vq-color-icon-pop': pop,
    '--vq-color-pop-tint': cool ? '#3c252c' : mix(panel, pop, 0.08),
    '--vq-color-selected': row,
    '--vq-color-hover': row,
    '--vq-color-focus-ring': cool ? '#415066' : mix(panel, accent, 0.18),
    ...(dark ? fixedDark : fixedLight),
  };
}

/** The colour that lies the share `t` of the way from `a` to `b`. */
function mix(a: string, b: string, t: number): string {
  const to = channels(b);
  return fromChannels(channels(a).map((from, i) => from + (to[i]! - from) * t));
}

/** From 1 (the same) to 21 (black on white). */
export function contrast(a: string, b: string): number {
  const [low, high] = [luminance(a), luminance(b)].sort((x, y) => x - y) as [number, number];
  return (high + 0.05) / (low + 0.05);
}

/** White or near black, whichever is easier to read on a colour. */
export const inkOn = (color: string): string =>
  contrast(color, '#FFFFFF') >= contrast(color, '#15130F') ? '#FFFFFF' : '#15130F';

/** A colour moved towards the text's, in tenths, until it can be read on a panel. */
function readableOn(panel: string, color: string, text: string): string {
  let readable = color;
  for (let i = 1; i <= 10 && contrast(panel, readable) < 4.5; i++) readable = mix(color, text, i / 10);
  return readable;
}
