// The folder that file dialogs begin in.

import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

export function documentsFolder(home = homedir()): string {
  const folder = translated(home) ?? join(home, 'Documents');
  return existsSync(folder) ? folder : home;
}

/** On Linux the folder's name is in the user's language. */
function translated(home: string): string | undefined {
  try {
    const names = readFileSync(join(process.env['XDG_CONFIG_HOME'] || join(home, '.config'), 'user-dirs.dirs'), 'utf8');
    return /^XDG_DOCUMENTS_DIR="(.+)"/m.exec(names)?.[1]?.replace('$HOME', home);
  } catch {
    return undefined;
  }
}
