// The profile folder: everything that belongs to one user of this computer.

import { accessSync, chmodSync, constants, mkdirSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

export function profileFolder(): string {
  const test = process.env['PELLITON_TEST_PROFILE'];
  return test ? resolve(test) : join(applicationData(), 'Pelliton Collaboration Preview');
}

function applicationData(): string {
  const { env, platform } = process;
  const home = homedir();
  if (platform === 'win32') return env['APPDATA'] || join(home, 'AppData', 'Roaming');
  if (platform === 'darwin') return join(home, 'Library', 'Application Support');
  return env['XDG_CONFIG_HOME'] || join(home, '.config');
}

export function makeProfile(folder: string): void {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    // Nobody else on this computer looks into it. Earlier versions let them.
    chmodSync(folder, 0o700);
    accessSync(folder, constants.W_OK);
  } catch (cause) {
    throw new Error(`Quillfen can't write to its folder ${folder}. Check who owns it and whether the disk is full.`, {
      cause,
    });
  }
}

const uploadedMark = /^([0-9a-f-]+\.(?:mp4|mov|m4v|png|jpe?g|gif|webp|pdf|webm|avif|bmp|mkv|ogv))\.uploaded$/i;

/** What a killed run has left of a page that it read. */
const sharePage = /^frame-(fetch|project)-[0-9a-f-]+$/;

/** An import into a table is kept until its board has it; the mark beside the file says that it has. */
export async function removeUploadedImports(mediaCache: string): Promise<void> {
  const folder = join(mediaCache, 'project-imports');
  for (const mark of await readdir(folder).catch(() => [])) {
    if (sharePage.test(mark)) await rm(join(folder, mark), { recursive: true, force: true }).catch(() => {});
    const [, file] = uploadedMark.exec(mark) ?? [];
    if (!file) continue;
    // A file that can't be removed keeps its mark, and goes at the next start.
    await rm(join(folder, file), { force: true })
      .then(() => rm(join(folder, mark)))
      .catch(() => {});
  }
}
