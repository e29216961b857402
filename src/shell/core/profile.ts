// The profile folder: everything that belongs to one user of this computer.

import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

export function profileFolder(env = process.env, platform = process.platform, home = homedir()): string {
  const test = env['PELLITON_TEST_PROFILE'];
  return test ? resolve(test) : join(applicationData(env, platform, home), 'Pelliton Collaboration Preview');
}

function applicationData(env: NodeJS.ProcessEnv, platform: NodeJS.Platform, home: string): string {
  if (platform === 'win32') return env['APPDATA'] || join(home, 'AppData', 'Roaming');
  if (platform === 'darwin') return join(home, 'Library', 'Application Support');
  return env['XDG_CONFIG_HOME'] || join(home, '.config');
}
