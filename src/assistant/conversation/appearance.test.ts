/*
 * Checks the text colour, the cover of the surface and the ink that `palette` finds for given
 * colours.
 */
import { expect, test } from 'vitest';
import { palette } from './appearance.ts';

// Grey on grey misses the contrast of 4.8, so black takes over, and the fill climbs from 72 until
// black reads over black too.
test.each([
  ['nothing known', {}, '#e6e8ec', '72%', '#17191e'],
  ['a text that can hardly be read', { surface: '#808080', text: '#777777' }, '#000000', '92%', '#17191e'],
  ['black on white', { surface: '#ffffff', text: '#000000' }, '#000000', '72%', '#17191e'],
  ['a dark accent, and something that is no colour', { accent: '#102030', text: 'red' }, '#e6e8ec', '72%', '#ffffff'],
])('%s', (_, colors, text, fill, ink) => {
  const found = palette(colors);
  expect([found['--assistant-text'], found['--assistant-fill'], found['--assistant-ink']]).toEqual([text, fill, ink]);
});
