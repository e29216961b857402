// What a portable scene file may hold, and how one is named. A ".pelliton" file is a ZIP archive with the
// board in "scene.json" and each of its media files once, as "media/<uuid><ext>".

import { startInBytes, startOf } from '../model/start-of.ts';

export const archiveExtension = '.pelliton';

export const ARCHIVE_LIMITS = {
  /** The whole file, in bytes. */
  archive: 2 ** 31,
  /** One medium. */
  entry: 2 ** 30,
  /** All entries together, unpacked. */
  total: 2 ** 32,
  /** "scene.json". */
  metadata: 2 ** 25,
  entries: 10_001,
} as const;
export type ArchiveLimits = { readonly [Limit in keyof typeof ARCHIVE_LIMITS]: number };

/** True for the name of a medium within an archive, and for nothing that leads out of its folder. */
export function isMediaName(name: unknown): name is string {
  return typeof name === 'string' && /^media\/(?!\.+$)[A-Za-z0-9._-]+$/.test(name);
}

/** The name with `by` in place of each character that some system refuses in file names. */
export const fileNameWith = (by: string, name: string): string =>
  [...name].map((sign) => (sign < ' ' || '<>:"/\\|?*'.includes(sign) ? by : sign)).join('');

/** Of a recovery copy, what it is a copy of. The rest of its name tells copies apart in a folder. */
export const recoveryLabel = (name: string): string => name.replace(/ - recovered [\dTZ-]+ [\da-f]{8}$/, '');

const deviceName = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\..*)?$/i;

/** A file name that every system takes, for a board of any name. */
export function portableSceneName(name?: string): string {
  const whole = fileNameWith('-', name ?? '')
    .replace(/[.\s]+$/, '')
    .trim();
  // File systems count bytes: 120 Chinese signs would not fit.
  const safe = startInBytes(startOf(whole, 120), 200);
  const stem = !safe || deviceName.test(safe) ? 'Untitled' : safe;
  return (stem.replace(/\.pelliton$/i, '') || 'Untitled') + archiveExtension;
}

/** The path with the ending of a scene file, whatever the user typed. */
export function withArchiveExtension(path: string): string {
  return path.toLowerCase().endsWith(archiveExtension) ? path : path + archiveExtension;
}
