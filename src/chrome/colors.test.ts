import fc from 'fast-check';
import { expect, test } from 'vitest';
import { fromHsv, harmonyColors, toHsv } from './color-harmony.ts';
import { importLibrary, readLibrary } from './color-library.ts';
import { paletteColors } from './palette-colors.ts';

test.each([
  ['#FF0000', 'pair', ['#ff0000', '#00ffff']],
  ['#FF0000', 'nearby', ['#ff0080', '#ff0000', '#ff8000']],
  ['#ff0000', 'trio', ['#ff0000', '#00ff00', '#0000ff']],
  ['#808080', 'split', ['#808080', '#808080', '#808080']],
  ['#abc', 'pair', []],
  ['#ff0000', 'toString', []],
])('%s goes by %s with %o', (color, rule, expected) => {
  expect(harmonyColors(color, rule)).toEqual(expected);
});

test('a colour survives the way through hue, saturation and value', () => {
  fc.assert(
    fc.property(fc.integer({ min: 0, max: 0xffffff }), (n) => {
      const color = `#${n.toString(16).padStart(6, '0')}`;
      const { hue = 0, ...rest } = toHsv(color);
      expect(fromHsv({ hue, ...rest })).toBe(color);
    }),
  );
});

// '#ff0000*3' is three pixels of red; '#ff000000' is a transparent one.
function sample(text: string): number[] {
  return text.split(' ').flatMap((part) => {
    const [color = '', count = '1'] = part.split('*');
    const bytes = (color.length === 7 ? `${color}ff` : color)
      .match(/[0-9a-f]{2}/g)!
      .map((hex) => Number.parseInt(hex, 16));
    return Array.from({ length: Number(count) }, () => bytes).flat();
  });
}

test.each([
  ['nothing', [], []],
  ['only transparent pixels', ['#ff00007f*9'], []],
  ['one flat colour', ['#ff0000*9'], ['#FF0000']],
  ['two colours exactly 32 apart', ['#000000*2 #200000*3'], ['#200000']],
  ['two colours 33 apart', ['#000000*2 #210000*3'], ['#210000', '#000000']],
  ['two equally frequent ones', ['#00ff00 #0000ff', '#0000ff #00ff00'], ['#00FF00', '#0000FF']],
  ['shades of one bin', ['#000000 #030000'], ['#020000']],
])('the palette of %s', (_, samples, expected) => {
  expect(paletteColors(samples.map(sample))).toEqual(expected);
});

test('a palette holds at most eight colours, the far ones before the near', () => {
  const channels = ['00', '80', 'ff'];
  const many = channels.flatMap((r) => channels.flatMap((g) => channels.map((b) => `#${r}${g}${b}`))).join(' ');
  expect(paletteColors([sample(many)])).toHaveLength(8);
  expect(paletteColors([sample('#000000*9 #300000*4 #ffffff')], 2)).toEqual(['#000000', '#FFFFFF']);
});

test('a damaged colour library keeps what can be read of it', () => {
  const stored = {
    swatches: ['#abcdef', 'red', 7],
    palettes: [{ name: 'Sea', colors: ['#000000', null] }, 'no', { colors: [] }],
    later: 1,
  };
  expect(readLibrary(JSON.stringify(stored))).toEqual({
    swatches: ['#abcdef'],
    palettes: [{ name: 'Sea', colors: ['#000000'] }],
    later: 1,
  });
  for (const text of [null, '{', '[]', 'null', '5']) expect(readLibrary(text)).toEqual({ swatches: [], palettes: [] });
});

test('importing a library twice adds nothing the second time', () => {
  const library = readLibrary('{"swatches":["#111111"],"palettes":[{"name":"Sea","colors":["#222222"]}]}');
  const earlier = readLibrary(
    '{"swatches":["#333333","#111111"],"palettes":[{"name":"Sea","colors":["#222222"]},{"name":"Sea","colors":[]}]}',
  );
  importLibrary(library, earlier);
  importLibrary(library, earlier);
  expect(library.swatches).toEqual(['#111111', '#333333']);
  expect(library.palettes.map(({ colors }) => colors)).toEqual([['#222222'], []]);
});
