/*
 * Fills a temporary import folder, runs the clean-up once and checks what remains.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { removeUploadedImports } from './profile.ts';

test('of imports, only those go at the start that their board has', async () => {
  const cache = mkdtempSync(join(tmpdir(), 'quillfen-'));
  const folder = join(cache, 'project-imports');
  mkdirSync(join(folder, 'frame-fetch-0a-1b/downloads'), { recursive: true });
  // The first file goes together with its mark. 0a-2c.mp4 has no mark and stays, and note.uploaded
  // names no media file, so it isn't taken for a mark.
  for (const name of ['0a-1b.mp4', '0a-1b.mp4.uploaded', '0a-2c.mp4', 'note.uploaded'])
    writeFileSync(join(folder, name), '');
  await removeUploadedImports(cache);
  expect(readdirSync(folder)).toEqual(['0a-2c.mp4', 'note.uploaded']);
  rmSync(cache, { recursive: true });
});
