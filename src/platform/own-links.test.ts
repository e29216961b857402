import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { isForeignLink, takeOnLinux } from './own-links.ts';

test('an installed copy is named to the system, wherever it lies', async () => {
  const data = mkdtempSync(join(tmpdir(), 'quillfen-'));
  await takeOnLinux(['/usr/bin/node', '/opt/$HOME/Quill "fen" 100%/main.cjs'], data).catch(() => {});
  const entry = readFileSync(join(data, 'applications/quillfen.desktop'), 'utf8');
  const [, command = ''] = /^Exec=(.*) %u$/m.exec(entry)!;
  // A shell reads these quotes as a desktop does.
  const words = execFileSync('sh', ['-c', `printf '%s|' ${command}`], { encoding: 'utf8' });
  expect(words.replaceAll('%%', '%')).toBe('/usr/bin/node|/opt/$HOME/Quill "fen" 100%/main.cjs|');
  // Where no desktop opens links, xdg-open does, and takes the first word as it stands.
  expect(command).toMatch(/^\/usr\/bin\/node /);
  rmSync(data, { recursive: true });
});

test('a link that a page has made up does nothing', () => {
  const starts = [[], ['quillfen://signin-complete'], ['quillfen://open?file=/etc/passwd']];
  expect(starts.map(isForeignLink)).toEqual([false, false, true]);
});
