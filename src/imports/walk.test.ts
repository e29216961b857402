/*
 * Runs the walk over small invented shares, with `list` standing in for the reading of a folder.
 * Together the tests cover repeated and unreadable folders, the limit on files and the limit on
 * depth. In each, what was not taken must turn up among the failures.
 */
import { expect, test } from 'vitest';
import { type SharedEntry, walk } from './walk.ts';

const entry = (url: string, folder = false): SharedEntry => ({ id: url, folder, name: url.replace(/.*\//, ''), url });

test('folders are read from above, each once, and a file keeps its way there', async () => {
  // `day` leads back to `top` and repeats `top/a`, so both folders and files meet a duplicate;
  // `lost` has no entry and makes `list` throw.
  const folders: Record<string, SharedEntry[]> = {
    top: [entry('day', true), entry('top/a'), entry('lost', true)],
    day: [entry('top', true), entry('day/b'), entry('top/a')],
  };
  const list = async (url: string) => {
    if (!folders[url]) throw new Error('Gone.');
    return { name: url === 'top' ? 'Film' : url, entries: folders[url] };
  };
  const { assets, folders: read, failures } = await walk({ url: 'top', list });
  expect(assets.map(({ url, relativePath, directoryURL }) => [url, relativePath.join('/'), directoryURL])).toEqual([
    ['top/a', 'Film', 'top'],
    ['day/b', 'Film/day', 'day'],
  ]);
  // The root takes its name from the listing, "Film"; deeper parts come from the entries. `lost`
  // is missing because a folder is added only after it was listed.
  expect(read.map(({ path }) => path.join('/'))).toEqual(['Film', 'Film/day']);
  expect(failures).toEqual([{ source: 'lost', error: 'Gone.' }]);
});

test('of 300 files 200 are taken, and the others are named', async () => {
  // The addresses differ and serve as ids, so no file is dropped as a duplicate before the limit.
  const entries = Array.from({ length: 300 }, (_, at) => entry(`files/${at}`));
  const { assets, failures } = await walk({ url: 'top', list: async () => ({ name: 'Film', entries }) });
  expect(assets).toHaveLength(200);
  const error = 'File inventory limit reached; this file was not imported.';
  expect(failures).toEqual(entries.slice(200).map(({ name, url: source }) => ({ name, source, error })));
});

test('a share without an end is left at some depth', async () => {
  const list = async (url: string) => ({ name: 'Film', entries: [entry(`${url}/x`, true), entry(`${url}/a`)] });
  const { folders, failures } = await walk({ url: 'top', list });
  // Depths 0 to 30 are read, which makes 31 folders. The one at depth 31 is refused without being
  // listed, so the chain ends with a single failure.
  expect(folders).toHaveLength(31);
  expect(failures).toEqual([
    { source: `top${'/x'.repeat(31)}`, error: 'Folder traversal limit reached; this subtree was not scanned.' },
  ]);
});
