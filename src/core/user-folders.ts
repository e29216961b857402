// The user's own folders, which file dialogs begin in.

import { readFile, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { succeeds } from '../model/succeeds.ts';
import { onDrivesOf } from './drives.ts';

/** `last` is another one to begin in, if it is still there. */
export const documentsFolder = (last?: string): Promise<string> => userFolder('DOCUMENTS', 'Documents', last);
export const downloadsFolder = (): Promise<string> => userFolder('DOWNLOAD', 'Downloads');

async function userFolder(kind: string, usual: string, last?: string): Promise<string> {
  const home = homedir();
  if (last && (await isThere(last))) return last;
  const folder = (await translated(kind, home)) ?? join(home, usual);
  return (await isThere(folder)) ? folder : home;
}

/** In milliseconds. Many companies keep these folders in the network, and nobody waits so long for a dialog. */
const patience = 1500;

/** A dialog would hang in one that doesn't answer. */
export const isThere = (folder: string): Promise<boolean> =>
  Promise.race([
    succeeds(onDrivesOf([join(folder, 'any')], () => stat(folder))),
    wait(patience, false, { ref: false }),
  ]);

/** On Linux the folders' names are in the user's language. */
async function translated(kind: string, home: string): Promise<string | undefined> {
  const file = join(process.env['XDG_CONFIG_HOME'] || join(home, '.config'), 'user-dirs.dirs');
  const names = await readFile(file, 'utf8').catch(() => '');
  return new RegExp(`^XDG_${kind}_DIR="(.+)"`, 'm').exec(names)?.[1]?.replace('$HOME', home);
}
