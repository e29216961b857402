// The application as users start it. A test program that attaches to the browser wakes what the application may have
// left asleep, so here nothing does: the screen and the saved file tell what has happened.

import { chmodSync, existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { expect, test } from 'vitest';
import { openArchive } from '../src/boards/core/open-archive.ts';
import type { Scene } from '../src/model/scene.ts';
import { startPlain } from './app.ts';
import { startDesktop } from './desktop.ts';

test.runIf(process.platform === 'linux')('a PDF shows its page, and a video is saved with its still', async () => {
  const { display, press, pointsOf } = await startDesktop();
  const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
  const profile = join(folder, 'profile');
  mkdirSync(profile);
  // The file dialog is a program of the system's, and answers with what was chosen.
  const media = ['three-pages.pdf', 'red-then-blue.mp4'].map((name) => resolve(import.meta.dirname, 'media', name));
  writeFileSync(join(folder, 'zenity'), `#!/bin/sh\ntouch '${folder}/asked'; echo '${media.join('//')}'\n`);
  chmodSync(join(folder, 'zenity'), 0o755);
  const env = { PATH: `${folder}:${process.env['PATH']}` };
  const { core, ended } = await startPlain({ profile, display, env });
  const saved = (): Promise<Scene | undefined> =>
    openArchive(join(profile, 'recovery.pelliton'), join(folder, 'cache'), async (id, name) => ({
      ...{ id, name, type: 'image', url: '' },
    })).catch(() => undefined);
  try {
    // Until the page listens, keys do nothing.
    const isAsked = async () => {
      if (!existsSync(join(folder, 'asked'))) await press('Control', 'i');
      return existsSync(join(folder, 'asked'));
    };
    await expect.poll(isAsked, { interval: 1000, timeout: 60_000 }).toBe(true);
    await expect.poll(() => pointsOf([204, 51, 51])).toBeGreaterThan(10_000);
    // It is saved with the next change, such as the same files once more.
    const still = async () => {
      const found = (await saved())?.items.find(({ type }) => type === 'video')?.thumbnail;
      if (!found) await press('Control', 'i');
      return found;
    };
    await expect.poll(still, { interval: 3000, timeout: 60_000 }).toMatch(/^data:image\/jpeg/);
  } finally {
    core.kill();
    await ended;
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
});
