/*
 * Works on a library in a temporary folder, with empty files as boards: the library asks whether a
 * scene file is there and doesn't read it. `saved` follows the order that `remember` needs, first
 * the file, then its entry.
 */
import assert from 'node:assert/strict';
import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'vitest';
import { type BoardLibrary, boardLibrary } from './local-boards.ts';

let library: BoardLibrary;
// The library makes its own folder, but not the one above, which `mkdtemp` provides.
beforeEach(async () => void (library = boardLibrary(join(await mkdtemp(join(tmpdir(), 'quillfen-')), 'My boards'))));
afterEach(() => rm(join(library.directory, '..'), { recursive: true }));

async function saved(name: string): Promise<string> {
  const id = library.allocate();
  await writeFile(library.target(id), '');
  await library.remember(id, name);
  return id;
}

test('lists what can be opened, the last saved first', async () => {
  const first = await saved('First');
  const second = await saved(' Second ');
  const gone = await saved('Gone');
  await rm(library.target(gone));
  // A valid id, so the listing tries its entry and has to skip it.
  const damaged = '0'.repeat(36);
  await writeFile(`${library.target(damaged)}.json`, 'damaged');
  // Times are in whole milliseconds; with equal ones, the order would be that of the random ids.
  await new Promise((resolve) => setTimeout(resolve, 2));
  await library.remember(first, 'First');
  assert.deepEqual(
    (await library.list()).map(({ name }) => name),
    ['First', 'Second'],
  );
  for (const id of [gone, damaged, library.allocate()])
    await assert.rejects(library.read(id), { message: 'This local board is unavailable.' });
  assert.equal((await library.identify(library.target(second)))?.name, 'Second');
  assert.equal(await library.identify(join(library.directory, '..', `${second}.pelliton`)), undefined);
});

test('refuses ids that are no ids, names that are too long and boards that were not saved', async () => {
  const id = await saved('x'.repeat(150));
  // `target` throws at once, whereas `remember` rejects.
  assert.throws(() => library.target('../recovery'), { message: 'Choose a saved local board.' });
  await assert.rejects(library.remember(id, 'x'.repeat(151)), { message: 'Name your board using 1–150 characters.' });
  await assert.rejects(library.remember(id, '  '), { message: 'Name your board using 1–150 characters.' });
  await assert.rejects(library.remember(library.allocate(), 'New'), {
    message: 'Save the board before adding it to Home.',
  });
  // The one board's file and its entry: what was refused wrote nothing.
  assert.equal((await readdir(library.directory)).length, 2);
});
