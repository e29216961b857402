import { chmodSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { macCamera, requirePermission } from './screen.ts';

const display = { id: '1', bounds: { x: -1440, y: 120, w: 1440, h: 900 }, scale: 2 };

/** Stands in for the system's own program, and notes how it was called. */
function standIn(script: string): { program: string; calls: () => string } {
  const folder = mkdtempSync(join(tmpdir(), 'quillfen-test-'));
  const program = join(folder, 'screencapture');
  writeFileSync(program, `#!/bin/sh\necho "$@" > ${folder}/calls\n${script}\n`);
  chmodSync(program, 0o755);
  return { program, calls: () => readFileSync(join(folder, 'calls'), 'utf8') };
}

test('on macOS the system takes the picture of each screen by its place', async () => {
  const { program, calls } = standIn('for last; do :; done; printf picture > "$last"');
  expect(String(await macCamera(program)(display, 0))).toBe('picture');
  expect(calls()).toMatch(/^-x -t png -R-1440,120,1440,900 \S+screen\.png\n$/);
});

test('without permission there is no picture, and the user is told where to allow it', async () => {
  const camera = macCamera(standIn('exit 1').program);
  expect(await camera(display, 0)).toHaveLength(0);
  await expect(requirePermission(camera)).rejects.toThrow(/^Allow Quillfen in System Settings/);
});
