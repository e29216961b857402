// Recovery copies: what a board was before something else took its place. A copy counts only when it is known to
// hold the same bytes, and nothing here ever overwrites or deletes one.

import { createHash, randomUUID } from 'node:crypto';
import { constants, createReadStream, existsSync, renameSync } from 'node:fs';
import { copyFile, mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { fileFailure } from '../../core/file-failure.ts';
import { startInBytes, startOf } from '../../model/start-of.ts';
import { archiveExtension, fileNameWith } from '../archive.ts';
import { giveSecondName } from './second-name.ts';

export const recoveryFolder = (profile: string): string => join(profile, 'local-recoveries');

/** The SHA-256 of a file's bytes, in hexadecimal digits. */
export async function hashFile(file: string): Promise<string> {
  const hash = createHash('sha256');
  await pipeline(createReadStream(file, { highWaterMark: 1024 * 1024 }), hash);
  return hash.digest('hex');
}

/** Copies the file into the folder under a new name made of `name` and the time, and answers the copy's path. */
export async function preserveRecovery(file: string, folder: string, name: string): Promise<string> {
  const copy = join(folder, copyName(name));
  try {
    await mkdir(folder, { recursive: true });
    if (!(await giveSecondName(file, copy))) await copyWhole(file, copy);
    return copy;
  } catch (error) {
    throw fileFailure(error, 'keep a recovery copy');
  }
}

/** Gives the file a second name, in the place of what had it before. Answers false if there is no file. */
export async function keepAs(file: string, name: string): Promise<boolean> {
  if (!existsSync(file)) return false;
  await rm(name, { force: true });
  if (!(await giveSecondName(file, name))) await copyFile(file, name);
  return true;
}

async function copyWhole(file: string, copy: string): Promise<void> {
  const hash = await hashFile(file);
  await copyFile(file, copy, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
  for (const each of [copy, file])
    if ((await hashFile(each)) !== hash)
      throw new Error('The recovery file changed while opening. Your snapshot was preserved; try again.');
}

function copyName(name: string): string {
  // File systems count bytes: 80 Chinese signs would not fit.
  const label = startInBytes(startOf(fileNameWith(' ', name).trim(), 80), 180) || 'Board';
  const time = new Date().toISOString().replaceAll(/[:.]/g, '-');
  return `${label} - recovered ${time} ${randomUUID().slice(0, 8)}${archiveExtension}`;
}

/** Sets an interrupted upload aside, beside its verified copy. */
export function archivePending(pending: string, copy: string): void {
  renameSync(pending, `${copy}.original-pending`);
  if (existsSync(`${pending}.json`)) renameSync(`${pending}.json`, `${copy}.upload.json`);
}
