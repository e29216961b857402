// Files of the user's that come onto a board. They are registered where they lie, not copied.

import { stat } from 'node:fs/promises';
import { basename, isAbsolute } from 'node:path';
import type { ImportResult } from '../../boards/board-files.ts';
import type { Dialogs } from '../../platform/host.ts';
import { mediaExtensions } from '../media-types.ts';
import { registerAsset } from './assets.ts';

/** Registers the files that a page names, or those that the user chooses. Answers null when that is cancelled. */
export async function importFiles(dialogs: Dialogs, paths?: unknown): Promise<ImportResult | null> {
  const filters = [{ name: 'References', extensions: mediaExtensions }];
  const chosen = paths ?? (await dialogs.open({ title: 'Import references', several: true, filters }));
  return Array.isArray(chosen) ? registerFiles(chosen, 'Not a local file.') : null;
}

/** `refusal` is said of what is no file: a folder, or a path that leads nowhere. */
export async function registerFiles(paths: unknown[], refusal: string): Promise<ImportResult> {
  const result: ImportResult = { assets: [], errors: [] };
  for (const path of paths) {
    try {
      if (!(await isLocalFile(path))) throw new Error(refusal);
      result.assets.push(await registerAsset(path as string));
    } catch (error) {
      result.errors.push(`${basename(String(path))}: ${(error as Error).message}`);
    }
  }
  return result;
}

export async function isLocalFile(path: unknown): Promise<boolean> {
  if (typeof path !== 'string' || !isAbsolute(path)) return false;
  return stat(path).then(
    (status) => status.isFile(),
    () => false,
  );
}
