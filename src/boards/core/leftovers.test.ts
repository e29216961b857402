/*
 * Lays out real files in a fresh temporary folder that serves as the profile, runs a clearing
 * function and compares the sorted paths that remain. Age decides what goes, so the tests shift
 * the start given to `clearLeftovers` or set the files' own times back. A journal under
 * `team-board-cache` holds back media whose names stand in its text.
 */
import assert from 'node:assert/strict';
import { mkdir, mkdtemp, readdir, rm, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, test } from 'vitest';
import { clearLeftovers, clearUnfinished } from './leftovers.ts';

let folder = '';
beforeEach(async () => void (folder = await mkdtemp(join(tmpdir(), 'quillfen-'))));
afterEach(() => rm(folder, { recursive: true }));

async function write(...files: string[]): Promise<void> {
  for (const file of files) {
    await mkdir(dirname(join(folder, file)), { recursive: true });
    await writeFile(join(folder, file), '');
  }
}
/**
 * Answers files by their path within the folder; a folder left empty doesn't show.
 */
const files = async () => {
  const all = await readdir(folder, { recursive: true, withFileTypes: true });
  return all.flatMap((file) => (file.isFile() ? join(file.parentPath, file.name).slice(folder.length + 1) : [])).sort();
};
/**
 * Has the shape that the patterns for names ask for: id(1) is a UUID of ones. It takes a single
 * digit, as two would make it too long.
 */
const id = (digit: number) => '00000000-0000-0000-0000-000000000000'.replaceAll('0', `${digit}`);

test('a new run clears what the last ones left, and keeps what is still needed', async () => {
  const kept = [
    'My boards/a.pelliton',
    'media-cache/live-cache/a.png',
    `media-cache/${id(2)}/a.png`,
    'recovery.pelliton',
  ];
  const journal = 'team-board-cache/live-cache/x/board.live-pending.json';
  await write(...kept, journal);
  await writeFile(join(folder, journal), JSON.stringify({ path: join(folder, 'media-cache', id(2), 'a.png') }));
  await write('spare.pelliton', `recovery.pelliton.${id(1)}.tmp`, `My boards/a.pelliton.json.${id(1)}.tmp`);
  await write(`assistant-workbench/a.enc.${id(1)}.tmp`, `team-board-cache/live-cache/x/board.json.${id(1)}.tmp`);
  await write(`media-cache/${id(1)}/a.png`, `media-cache/clipboard-${id(1)}.png`, `media-cache/snip-${id(1)}.png`);
  // With a start one second ahead, even what was just written counts as older.
  await clearLeftovers(folder, Date.now() + 1000);
  assert.deepEqual(await files(), [...kept, journal].sort());
  const begun = Date.now() - 1000;
  await write(`media-cache/clipboard-${id(3)}.png`, `appearance.json.${id(3)}.tmp`);
  await clearLeftovers(folder, begun);
  // Four kept files, the journal and two new ones make seven. The new ones have names that would
  // be cleared, but are younger than `begun`.
  assert.equal((await files()).length, kept.length + 3);
});

test('what has come of a film counts after the run was killed, and goes when nobody wants the rest for a week', async () => {
  const film = 'shared-cache/x/film.mp4.4000000';
  const [week, now] = [7 * 24 * 3600, Date.now() / 1000];
  await write(
    `${film}.${id(1)}.download`,
    `media-cache/y/old.mp4.5.part`,
    `team-board-cache/a.pelliton.${id(2)}.download`,
  );
  await utimes(join(folder, 'media-cache/y/old.mp4.5.part'), now - week - 60, now - week - 60);
  await clearLeftovers(folder, Date.now() + 1000);
  // The film's download lost its UUID and became a `.part`. The board's has no size before the
  // UUID, so it was deleted.
  assert.deepEqual(await files(), [`${film}.part`]);
});

test('what the assistant brought goes after a day, unless an upload waits for it', async () => {
  const brought = ['a.png', 'b.png', 'c.png'].map((name) => `media-cache/assistant-imports/${name}`);
  const journal = 'team-board-cache/x/board.live-pending.json';
  await write(...brought, journal);
  await writeFile(join(folder, journal), JSON.stringify({ path: brought[1] }));
  const now = Date.now();
  // 100,000 seconds are almost 28 hours, more than the day allowed. Of the two old files, the
  // journal names b.png.
  for (const file of brought.slice(0, 2)) await utimes(join(folder, file), now / 1000 - 100_000, now / 1000 - 100_000);
  await clearLeftovers(folder, now + 1000);
  assert.deepEqual(await files(), [...brought.slice(1), journal]);
});

test('beside a board only saves that died are cleared', async () => {
  await write('a.pelliton', `a.pelliton.${id(1)}.tmp`, `a.pelliton.${id(2)}.tmp`, `b.pelliton.${id(1)}.tmp`);
  // Both get a time in 1970, but b's belongs to another board.
  for (const file of ['a', 'b']) await utimes(join(folder, `${file}.pelliton.${id(1)}.tmp`), 1, 1);
  await clearUnfinished(join(folder, 'a.pelliton'));
  assert.deepEqual(await files(), ['a.pelliton', `a.pelliton.${id(2)}.tmp`, `b.pelliton.${id(1)}.tmp`]);
});
