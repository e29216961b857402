// Brings an installer here, whole or not at all. What has arrived before a cut is kept and continued.

import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { mkdir, open, readdir, rename, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { Release } from './manifest.ts';

type File = Release['files'][0];

/** A feed that sends nothing for so long has gone away, in milliseconds. */
const patience = 60_000;

/** Answers the path of the file, which is what the signed manifest says it is. */
export async function downloadFile(
  wanted: File,
  base: string,
  folder: string,
  onProgress: (percent: number) => void,
): Promise<string> {
  const { url, size } = wanted;
  await mkdir(folder, { recursive: true });
  // The manifest check has fixed `url` to a plain file name, so both paths lie directly in the
  // folder.
  const [file, part] = [join(folder, url), join(folder, `${url}.part`)];
  // Those of earlier versions.
  for (const name of await readdir(folder)) if (!name.startsWith(url)) await rm(join(folder, name), { force: true });
  // A file that was loaded earlier is used again without asking the feed.
  if (await isWhole(file, wanted)) return file;

  // Too long a part can't be continued. One of exactly the right size skips the feed and goes
  // straight to the check below.
  if ((await sizeOf(part)) > size) await rm(part);
  if ((await sizeOf(part)) < size) await fetchRest(new URL(url, base), part, size, onProgress);
  // A damaged part has to go, or the next attempt would continue it and fail again.
  if (!(await isWhole(part, wanted))) {
    await rm(part, { force: true });
    throw new Error('The update has arrived damaged.');
  }
  await rename(part, file);
  return file;
}

/**
 * The size is compared first, so a file of another length is refused without being read.
 */
export const isWhole = async (file: string, { size, sha512 }: File): Promise<boolean> =>
  (await sizeOf(file)) === size && (await digestOf(file)) === sha512;

/**
 * A missing file counts as empty; as a release's size is at least 1, it is not taken for whole.
 */
const sizeOf = async (file: string): Promise<number> =>
  stat(file).then(
    ({ size }) => size,
    () => 0,
  );

async function digestOf(file: string): Promise<string> {
  const hash = createHash('sha512');
  for await (const chunk of createReadStream(file)) hash.update(chunk);
  return hash.digest('base64');
}

async function fetchRest(address: URL, part: string, size: number, onProgress: (percent: number) => void) {
  const had = await sizeOf(part);
  const ending = new AbortController();
  let timer = setTimeout(() => ending.abort(), patience);
  const answer = await fetch(address, {
    redirect: 'error',
    signal: ending.signal,
    headers: { 'Accept-Encoding': 'identity', ...(had && { Range: `bytes=${had}-` }) },
  });
  // A 206 must begin where the part ends. A plain 200 brings the whole file, so the part is then
  // overwritten and counted from 0.
  const goesOn = answer.status === 206 && answer.headers.get('content-range')?.startsWith(`bytes ${had}-`);
  if (!answer.ok || !answer.body || (answer.status === 206 && !goesOn))
    throw new Error(`The feed has answered ${answer.status}.`);
  let at = goesOn ? had : 0;
  const file = await open(part, goesOn ? 'a' : 'w');
  try {
    for await (const chunk of answer.body) {
      clearTimeout(timer);
      // Each chunk starts the wait anew: a slow download may take long, a silent one may not.
      timer = setTimeout(() => ending.abort(), patience);
      at += chunk.length;
      // Checked before writing, so the part doesn't grow beyond the announced size.
      if (at > size) throw new Error('The feed sends more than it has announced.');
      await file.write(chunk);
      onProgress((at / size) * 100);
    }
    await file.sync();
  } finally {
    clearTimeout(timer);
    ending.abort();
    await file.close();
  }
}
