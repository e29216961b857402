/*
 * Checks which media are refused for lack of room, using real files registered as assets.
 */
import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { registerAsset } from '../../media/core/assets.ts';
import { beyondRoom } from './beyond-room.ts';

const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
afterAll(() => rmSync(folder, { recursive: true }));

async function film(name: string, megabytes: number): Promise<string> {
  const path = join(folder, `${name}.mp4`);
  writeFileSync(path, '');
  // Sets the length without writing any data, so files of many hundred megabytes are quick to
  // make.
  truncateSync(path, megabytes * 2 ** 20);
  return (await registerAsset(path)).id;
}

test('what a board’s file can’t hold is named with the limit, also the last of many; the same file counts once', async () => {
  const [long, ...parts] = [await film('Long', 1200), await film('A', 900), await film('B', 900), await film('C', 900)];
  const again = await registerAsset(join(folder, 'A.mp4'));
  // A, already there, and B make 1800 MB; C would make it 2700. Long fails by its own size and
  // adds nothing to the sum.
  expect(beyondRoom([parts[0]], [long, again.id, parts[1], parts[2]])).toEqual({
    [long!]: 'A board of this computer takes files of up to 1 GB. “Long.mp4” is larger.',
    [parts[2]!]: 'A board of this computer holds up to 2 GB. “C.mp4” has no room left.',
  });
});
