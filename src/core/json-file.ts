// Small JSON files that are either the old or the new whole, whenever somebody reads them.

import { randomUUID } from 'node:crypto';
import { readFile, rename, writeFile } from 'node:fs/promises';
import { readJson } from '../model/reading.ts';
import { discard, onDrivesOf } from './drives.ts';

/** The file's value; null when it is missing, unreadable or not JSON. */
export const metadata = async (file: string): Promise<unknown> =>
  readJson(await readFile(file, 'utf8').catch(() => undefined)) ?? null;

export const writeMetadata = (file: string, value: unknown): Promise<void> =>
  replaceFile(file, JSON.stringify(value, null, 2));

/** What is in the file; undefined when there is none. */
export const readIfThere = (file: string): Promise<Buffer | undefined> =>
  readFile(file).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return undefined;
    throw error;
  });

/** Puts this in place of what is in the file. */
export async function replaceFile(
  file: string,
  text: string | Uint8Array | Iterable<string | Uint8Array>,
  mode = 0o666,
): Promise<void> {
  const temporary = `${file}.${randomUUID()}.tmp`;
  try {
    await onDrivesOf([file], () => writeFile(temporary, text, { flag: 'wx', flush: true, mode }));
    await onDrivesOf([file], () => rename(temporary, file));
  } finally {
    await discard(temporary);
  }
}
