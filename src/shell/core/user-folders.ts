// The user's own folders, which file dialogs begin in.

import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

export const documentsFolder = (): string => userFolder('DOCUMENTS', 'Documents');
export const downloadsFolder = (): string => userFolder('DOWNLOAD', 'Downloads');

function userFolder(kind: string, usual: string): string {
  const home = homedir();
  const folder = translated(kind, home) ?? join(home, usual);
  return existsSync(folder) ? folder : home;
}

/** On Linux the folders' names are in the user's language. */
function translated(kind: string, home: string): string | undefined {
  try {
    const names = readFileSync(join(process.env['XDG_CONFIG_HOME'] || join(home, '.config'), 'user-dirs.dirs'), 'utf8');
    return new RegExp(`^XDG_${kind}_DIR="(.+)"`, 'm').exec(names)?.[1]?.replace('$HOME', home);
  } catch {
    return undefined;
  }
}
