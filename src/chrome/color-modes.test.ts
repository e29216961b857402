import { expect, test } from 'vitest';
import { colorMode, colorModes, partner, readAppearance } from './color-modes.ts';

test.each([
  ['its own record', colorModes['warm-dark'], 'warm-dark'],
  ['nothing', undefined, 'dark'],
  ['a middle grey board', { bg: '#808080' }, 'dark'],
  ['a board just brighter than that', { bg: '#818181' }, 'light'],
  ['a warm accent in small letters', { bg: '#F6F4F0', accent: '#c2552d' }, 'warm-light'],
  ['the light warm accent on a dark board', { bg: '#0F1115', accent: '#C2552D' }, 'dark'],
])('%s has its colour mode', (_, look, mode) => {
  expect(colorMode(look)).toBe(mode);
});

test('a mode has a partner of the same family', () => {
  expect((['light', 'dark', 'warm-light', 'warm-dark'] as const).map(partner)).toEqual([
    'dark',
    'light',
    'warm-dark',
    'warm-light',
  ]);
});

test('an appearance from outside keeps its five colours and nothing else', () => {
  const { name, ...colors } = colorModes.light;
  expect(readAppearance({ ...colors, name, dots: '#CeD1d5' })).toEqual({ ...colors, dots: '#CeD1d5' });
  for (const value of [undefined, {}, { ...colors, bg: '#fff' }, { ...colors, text: undefined }])
    expect(() => readAppearance(value)).toThrow('Invalid appearance.');
});
