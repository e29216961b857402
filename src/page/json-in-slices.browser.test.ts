/*
 * Runs inSlices in a browser page and holds its text to that of JSON.stringify, once for a large
 * mixed value and then for a marked list that is edited between the calls.
 */
import { expect, test } from 'vitest';
import { openPage } from '../../tests/page.ts';

declare const slices: typeof import('./json-in-slices.ts');

const page = await openPage(import.meta.url, { slices: './json-in-slices.ts' });

test('a large value gets the same text as from JSON, and the page goes on meanwhile', async () => {
  const seen = await page.evaluate(async () => {
    // JSON leaves out `none`, but writes the undefined in the array as null.
    const record = (i: number) => ({ id: `Küste ${i} 🏺`, none: undefined, at: i ? [i / 3, null, undefined] : {} });
    const value = {
      version: 1,
      none: undefined,
      few: record(0),
      long: '✓ '.repeat(1_000_000),
      'a "name"': Array.from({ length: 60_000 }, (_, i) => record(i)),
    };
    let turns = 0;
    // It ticks only while no script runs, so it would stand still if the text were made in one go.
    const ticking = setInterval(() => turns++);
    const text = await (await slices.inSlices<Blob>(value)).text();
    clearInterval(ticking);
    return { isSame: text === JSON.stringify(value), turns };
  });
  expect(seen).toEqual({ isSame: true, turns: expect.toSatisfy((turns: number) => turns > 2) });
});

test('a list whose records never change has the right text whatever came, went or moved since the last time', async () => {
  const texts = await page.evaluate(async () => {
    const record = (name: string) => ({ name, text: 'Küste '.repeat(100) });
    let list = Array.from({ length: 1000 }, (_, i) => record(`${i}`));
    // Their effects add up, and the list keeps at least 400 records, above the 200 from which
    // inSlices treats a marked list differently.
    const edits = [
      () => {},
      () => void (list[500] = record('changed')),
      () => void list.splice(300, 1),
      () => void list.splice(700, 0, record('new')),
      () => void list.push(...list.splice(0, 250)),
      () => void list.unshift(list.pop()!),
      () => (list = list.slice(0, 400)),
    ];
    const same: boolean[] = [];
    for (const edit of edits) {
      edit();
      // The mark belongs to one array, and edits can change `list` in place, so each call gets a
      // marked copy holding the same records.
      const value = { list: slices.neverChanging([...list]), after: 1 };
      same.push((await (await slices.inSlices<Blob>(value)).text()) === JSON.stringify(value));
    }
    return same;
  });
  expect(texts).toEqual(texts.map(() => true));
});
