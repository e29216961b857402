// Whether updates can be installed over this copy of the application, and what to say where they can't.

import { existsSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';

type Copy = {
  /** The folder of the application's scripts, and the one that an installer puts its own files into. */
  app: string;
  resources: string;
  executable: string;
  platform: NodeJS.Platform;
  isTest: boolean;
};

/** On a Mac, only a copy that lies among the applications can be replaced. */
export function macUpdateLocation(executable: string): boolean {
  const bundle = dirname(dirname(dirname(executable)));
  return (
    basename(bundle) === 'Quillfen Beta.app' &&
    basename(dirname(bundle)) === 'Applications' &&
    !executable.startsWith('/Volumes/') &&
    !executable.includes('/AppTranslocation/')
  );
}

export function updatesOf({ app, resources, executable, platform, isTest }: Copy): { isActive: boolean; why: string } {
  if (existsSync(join(app, 'project-lab.json')))
    return { isActive: false, why: 'Dev builds use the isolated lab and do not receive Beta updates.' };
  const uninstallers = ['Uninstall Quillfen Beta.exe', 'Uninstall Pelliton Beta.exe'];
  const isInPlace =
    platform === 'darwin'
      ? macUpdateLocation(executable)
      : platform === 'win32' && uninstallers.some((name) => existsSync(join(dirname(executable), name)));
  if (!isTest && isInPlace && existsSync(join(resources, 'app-update.yml'))) return { isActive: true, why: '' };
  return {
    isActive: false,
    why: platform === 'darwin' ? 'Move Quillfen Beta into Applications to enable updates.' : '',
  };
}
