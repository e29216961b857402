/*
 * Tests the GIF picker in a browser page whose board is faked: connecting a workspace with a key,
 * then searching, paging and choosing. Searches stay unanswered until a test answers them, which
 * lets it decide their order and the number of results. The tests share one page, and beforeEach
 * closes a picker left open and resets what was recorded. Key, searches and chosen GIFs live in
 * the page and are read through page.evaluate.
 */
import { beforeEach, expect, test } from 'vitest';
import { openPage } from '../../../../tests/page.ts';
import type { GifSearch } from '../../gifs.ts';
import type { Gif } from '../../messages.ts';

/**
 * Known only inside the page, thus only to functions that page.evaluate runs there.
 */
declare const state: typeof import('../state.ts');
declare const picker: typeof import('./picker.ts');
/** What was asked of GIPHY, and how the service knows the workspace. */
declare const searches: (GifSearch & { answer(many: number): void })[];
declare const connection: { key: string; canConfigure: boolean };
declare const chosen: Gif[];

const page = await openPage(
  import.meta.url,
  { state: '../state.ts', picker: './picker.ts' },
  {
    markup: '<main><div></div><div id="composer"></div></main><button id="gif">GIF</button>',
    before: () => {
      const searches: object[] = [];
      const connection = { key: '', canConfigure: false };
      const chat = async (action: string, data: { key?: string }) => {
        // The one place where the key is stored, so its value later tells whether the picker
        // really connected.
        if (action === 'giphy-connect') connection.key = data.key!;
        // A copy, so that the picker can't change the connection by way of the answer.
        return { ok: true, value: action === 'giphy-config' ? { ...connection } : { members: [] } };
      };
      // The promise stays open until a test calls answer, which travels with the recorded search.
      const findGifs = (search: GifSearch) =>
        new Promise((done) => {
          const answer = (many: number): void => {
            // The query becomes the title, so a result shows which search it came from.
            const one = { title: search.query || 'popular', width: 200, height: 100 };
            const address = 'https://media.giphy.com/a.gif';
            const value = Array.from({ length: many }, (_, at) => ({
              ...one,
              id: `${at}`,
              url: address,
              preview: address,
            }));
            // The key "wrong" is refused however many results were asked for.
            done(search.key === 'wrong' ? { ok: false, error: 'Check the key.' } : { ok: true, value });
          };
          searches.push({ ...search, answer });
        });
      Object.assign(globalThis, { __quillfenSecret: 'secret', searches, connection, chosen: [] });
      Object.assign(globalThis, { board: { chat, findGifs } });
    },
  },
);
const section = page.locator('section');
const results = section.locator('.bc-giphy-result');
/**
 * Waits until a search has been made, answers the oldest and hands back what it asked for.
 */
const answer = async (many: number) => {
  await expect.poll(() => page.evaluate(() => searches.length)).toBeGreaterThan(0);
  return page.evaluate((many) => {
    const { answer, key, query, offset } = searches.shift()!;
    answer(many);
    return { key, query, offset };
  }, many);
};

beforeEach(async () => {
  // Done through the button, while its handler from the test before is still in place.
  if (await section.count()) await page.click('#gif');
  await page.evaluate(() => {
    // Emptied in place, as the faked board holds this same array; the connection is overwritten
    // rather than replaced for the same reason.
    searches.length = chosen.length = 0;
    Object.assign(connection, { key: '', canConfigure: false });
    state.setContext({ id: 'kiln', name: 'Kiln' });
    const [composer, button] = ['composer', 'gif'].map((id) => document.getElementById(id)!);
    button!.onclick = () => picker.toggleGifPicker(composer!, button!, (gif) => chosen.push(gif));
  });
});

test('a workspace is connected once, by its owner, with a key that works', async () => {
  await page.click('#gif');
  await expect.poll(() => section.textContent()).toContain('Ask your team owner to add an integration key.');
  await page.click('#gif');
  // Changed while the picker is closed; the next opening has to ask for the connection again to
  // see it.
  await page.evaluate(() => (connection.canConfigure = true));
  await page.click('#gif');
  const key = section.getByLabel('GIPHY API key');
  await key.fill('wrong');
  await section.getByRole('button', { name: 'Connect GIPHY' }).click();
  // The key is tried with a search first. The number plays no part, since this key is refused.
  await answer(0);
  await expect.poll(() => section.getByRole('status').textContent()).toBe('Check the key.');
  // A key that failed its search must not be stored.
  expect(await page.evaluate(() => connection.key)).toBe('');
  // The spaces around it are to be cut off before it is stored.
  await key.fill(' good ');
  await section.getByRole('button', { name: 'Connect GIPHY' }).click();
  // This one answer both proves the key and fills the first page.
  await answer(12);
  await expect.poll(() => results.count()).toBe(12);
  expect(await page.evaluate(() => connection.key)).toBe('good');
});

test('only the latest search counts; more are there as long as whole pages come', async () => {
  await page.evaluate(() => (connection.key = 'good'));
  await page.click('#gif');
  await answer(12);
  const more = section.getByRole('button', { name: 'Load more' });
  await more.click();
  // The offset is the number of results already there. Eleven is less than a whole page of 12, so
  // the total is 23 and no more are offered.
  expect(await answer(11)).toMatchObject({ query: '', offset: 12 });
  await expect.poll(() => results.count()).toBe(23);
  expect(await more.isVisible()).toBe(false);

  const field = section.getByLabel('Search GIPHY');
  await field.fill('old');
  await field.press('Enter');
  await field.fill('new');
  await field.press('Enter');
  // Takes the newest search, so "new" is answered while "old" still waits.
  await page.evaluate(() => searches.pop()!.answer(2));
  await expect.poll(() => results.count()).toBe(2);
  // Now the older search answers, too late. Had it counted, the first title below would be "old".
  await answer(12);
  expect(await results.first().getAttribute('title')).toBe('new');
  await results.first().click();
  expect(await page.evaluate(() => chosen.map(({ title }) => title))).toEqual(['new']);
  expect(await section.count()).toBe(0);
});
