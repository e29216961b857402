/*
 * Checks the derived colours of each mode by exact value, then by contrast, and lastly the style
 * text that a theme makes of them. The first two tests take their modes from the keys of
 * `colorModes`, so a new mode fails the exact test until its row is added; the theme test lists
 * its modes by hand.
 */
import { expect, test } from 'vitest';
import { type ColorMode, colorModes } from './color-modes.ts';
import { contrast, inkOn, palette } from './palette.ts';
import { themeOf } from './theme.ts';

const modes = Object.keys(colorModes) as ColorMode[];
/**
 * Token names must match in full, so "text" never finds "text-muted"; an unknown name throws here.
 */
const of = (mode: ColorMode, names: string): string =>
  names
    .split(' ')
    .map((name) => Object.entries(palette(mode)).find(([token]) => token === `--vq-color-${name}`)![1])
    .join(' ');

test('colours that follow from others come out as drawn', () => {
  const derived = 'canvas-dot frame on-accent on-pop accent-text accent-tint pop-tint selected hover focus-ring';
  // Accent texts equal their accents because each already reaches 4.5 on its panel, so
  // `readableOn` mixes nothing.
  expect(Object.fromEntries(modes.map((mode) => [mode, of(mode, derived)]))).toEqual({
    light: '#ced1d5 #f9fafb #FFFFFF #15130F #1D3557 #edeff2 #fdeff0 #e4e7eb #e4e7eb #d6dbe1',
    dark: '#333539 #13161b #15130F #15130F #8FB4E8 #28303c #3c252c #2f3948 #2f3948 #415066',
    'warm-light': '#d3d1cd #fbfaf8 #FFFFFF #15130F #C2552D #faf1ee #f7faf9 #f8ebe6 #f8ebe6 #f4e0d9',
    'warm-dark': '#373634 #181615 #15130F #15130F #E07A50 #2c221c #272825 #432d23 #432d23 #3f2b22',
  });
  // A near tie: white reaches about 4.5 on this grey, the dark ink about 4.2.
  expect(inkOn('#777777')).toBe('#FFFFFF');
});

const readable = [
  // text, on what, least contrast
  ['text', 'canvas panel field frame accent-tint pop-tint selected hover', 7],
  ['text-muted', 'canvas panel field frame accent-tint pop-tint', 4.5],
  ['accent-text danger success', 'panel', 4.5],
  ['inverse-text', 'inverse-bg', 4.5],
  ['on-accent', 'accent', 4.5],
  // Short words on a row or badge that stands out by itself.
  ['text-muted accent-text danger', 'selected hover', 3],
  ['on-pop', 'pop', 3],
] as const;

test.each(modes)('text can be read in %s', (mode) => {
  // Gathers each failing pair by name, so one run shows them all; exactly the least contrast
  // passes.
  const poor = readable.flatMap(([texts, grounds, least]) =>
    texts.split(' ').flatMap((text) =>
      grounds
        .split(' ')
        .filter((ground) => contrast(of(mode, text), of(mode, ground)) < least)
        .map((ground) => `${text} on ${ground}`),
    ),
  );
  expect(poor).toEqual([]);
});

// The inks differ only in warm-dark: on #E07A50 dark ink has about 5.9 against 3.0 for white, yet
// the accent stays under the brightness limit of `appInk`.
test.each([
  ['light', 'light', '#ffffff', '#ffffff'],
  ['dark', 'dark', '#17191e', '#17191e'],
  ['warm-light', 'light', '#ffffff', '#ffffff'],
  ['warm-dark', 'dark', '#17191e', '#ffffff'],
] as const)('the theme of %s says how bright it is and what can be read on its accent', (mode, scheme, brand, app) => {
  const { css, marks } = themeOf(colorModes[mode]);
  expect(marks).toEqual({ theme: scheme, colorMode: mode });
  expect(css).toContain(`color-scheme:${scheme}!important`);
  expect(css).toContain(`--vq-ink:${brand}!important`);
  // The semicolon directly after the value proves that this one is not important.
  expect(css).toContain(`--app-ink:${app};`);
  // The board's dots are the mode's own, not those of the record.
  expect(css).toContain(`--canvas-dots:${of(mode, 'canvas-dot')}!important`);
});
