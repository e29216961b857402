// Sends original files of a board to the user's Dropbox, through the online service. One that was broken off goes on where it
// was, and one that is there already isn't sent.

import { createHash } from 'node:crypto';
import { type FileHandle, open, stat } from 'node:fs/promises';
import type { Api } from '../../../cloud/core/api.ts';
import { ask } from '../../../cloud/core/ask.ts';
import { onDrivesOf } from '../../../core/drives.ts';
import { spoken } from '../../../core/file-failure.ts';
import type { AssetRecord } from '../../../media/core/assets.ts';
import { isolated } from '../../../model/isolated.ts';
import { demand, isList, isText } from '../../../model/reading.ts';
import type { Uploaded } from '../../bridge.ts';
import type { AssistantProgress } from '../../imported.ts';
import { sourceRoutes } from '../../routes.ts';

/** In bytes. */
const block = 4 * 1024 * 1024;
/**
 * A file of 8 MiB and 5 bytes goes up in two parts, the second of 5 bytes.
 */
const largestChunk = 2 * block;
/** In milliseconds, for each part on its way through the service. */
const longest = 175_000;

/** Dropbox's own digest of a file, by which it is known to be there already. */
export const contentHash = (path: string): Promise<string> =>
  onDrivesOf([path], async () => {
    const file = await open(path);
    try {
      const whole = createHash('sha256');
      // Each block is digested by itself, and the result is the digest of those digests in order.
      // A short block ends the file. At exactly 4 MiB a second, empty read ends it and must add no
      // digest, or the hash would differ from Dropbox's.
      for (let at = 0; ; at += block) {
        const bytes = await read(file, at, block);
        if (bytes.length) whole.update(createHash('sha256').update(bytes).digest());
        if (bytes.length < block) return whole.digest('hex');
      }
    } finally {
      await file.close();
    }
  });

/** As many bytes as there are, up to so many. */
async function read(file: FileHandle, at: number, most: number): Promise<Buffer> {
  // This memory isn't cleared, so only the part that was filled may be handed out.
  const bytes = Buffer.allocUnsafe(most);
  let length = 0;
  // One read may give fewer bytes than asked for. Going on until the end of the file is what lets
  // contentHash take a short result for the end.
  while (length < most) {
    const { bytesRead } = await file.read(bytes, length, most - length, at + length);
    if (!bytesRead) break;
    length += bytesRead;
  }
  return bytes.subarray(0, length);
}

/**
 * Either "" or a path from the root. Control characters, backslashes and the parts "." and ".."
 * are refused; a slash at the end is allowed.
 */
const isFolder = (folder: unknown): folder is string =>
  isText(folder, 1400) &&
  /^(\/|$)/.test(folder) &&
  !/[\p{Cc}\\]/u.test(folder) &&
  !folder.split('/').some((part) => part === '.' || part === '..');

/**
 * Rejects before anything is sent if the request or one of its files is wrong. After that, files
 * go one at a time, and a failure is put in the answer beside the results.
 */
export async function upload({
  api,
  getAsset,
  ids,
  folder,
  progress,
  signal,
}: {
  api: Api;
  getAsset(id: unknown): Promise<Pick<AssetRecord, 'path' | 'name'> | undefined>;
  ids: unknown;
  /** Of Dropbox; "" is its root. */
  folder: unknown;
  progress(event: AssistantProgress): void;
  signal?: AbortSignal;
}): Promise<Uploaded> {
  demand(
    isList(ids, 200) && ids.length > 0 && ids.every((id) => isText(id)) && isFolder(folder),
    'Choose files and a valid Dropbox folder.',
  );
  const assets = await Promise.all(
    ids.map(async (id) => {
      // An unknown id, a failing stat and a folder all end in the same refusal.
      const asset = await getAsset(id);
      const isThere =
        asset && (await onDrivesOf([asset.path], () => stat(asset.path)).catch(() => undefined))?.isFile();
      demand(!!isThere, 'A selected file is unavailable.');
      return asset;
    }),
  );
  const answer: Uploaded = { results: [], failures: [] };
  // An abort surfaces here, between two chunks, as a failure of the current file. The files after
  // it then fail at the check in the loop, so the caller still gets an answer with what was
  // finished.
  const told = (event: AssistantProgress): void => {
    signal?.throwIfAborted();
    progress(event);
  };
  for (const { path, name } of assets)
    try {
      signal?.throwIfAborted();
      // The slash at the end goes, since send adds one: "/Lamps/" becomes "/Lamps", and "/"
      // becomes "", the root.
      answer.results.push(await send(api, path, name, folder.replace(/\/$/, ''), told));
    } catch (error) {
      answer.failures.push({ name, error: spoken(error, 'read this file') });
    }
  return answer;
}

/**
 * Keeps what follows the last slash that has something after it, then replaces what a name can't
 * hold: "x/Gr\ß.png" becomes "Gr_ß.png", and "a/" becomes "a_".
 */
const nameIn = (name: string): string => name.replace(/^.*\/(?=.)/s, '').replace(/[\p{Cc}\\/]/gu, '_');

async function send(
  api: Api,
  path: string,
  assetName: string,
  folder: string,
  progress: (event: AssistantProgress) => void,
): Promise<Uploaded['results'][number]> {
  const look = () => onDrivesOf([path], () => stat(path));
  // Taken before the hash, so that a change during hashing or sending shows in the comparison at
  // the end.
  const { size, mtimeMs } = await look();
  const name = nameIn(assetName);
  const body = { path: `${folder}/${name}`, size, hash: await contentHash(path) };
  const begun = await ask(api, sourceRoutes.startUpload, { body });
  // The service knows the file by its path, size and hash, so none of its bytes are sent.
  if ('complete' in begun) return { name, path: begun.result.path_display, alreadyPresent: true };

  const { id } = begun;
  const file = await open(path);
  try {
    // Starts where an earlier upload stopped, if the service names an offset. An empty file skips
    // the loop and goes straight to the finish.
    for (let offset = begun.offset ?? 0; offset < size; ) {
      const bytes = await onDrivesOf([path], () => read(file, offset, largestChunk));
      demand(bytes.length > 0, 'The local file changed during upload.');
      const query = { id, offset: String(offset) };
      const { offset: next } = await ask(api, sourceRoutes.uploadChunk, { query, body: bytes }, { longest });
      // The service's position decides where the next read starts, even if it took less than was
      // sent. It must grow each time, or the loop might never end.
      demand(next > offset && next <= size, 'Dropbox upload position could not be verified.');
      offset = next;
      progress({ stage: `Uploading ${isolated(name)}`, loaded: offset, total: size });
    }
  } finally {
    await file.close();
  }
  // Must come before the finish, so that a mixture of two states of the file isn't completed in
  // Dropbox.
  const now = await look();
  demand(now.size === size && now.mtimeMs === mtimeMs, 'The file changed during upload.');
  const finished = await ask(api, sourceRoutes.finishUpload, { query: { id }, body: {} });
  demand(finished.complete, 'Dropbox did not confirm the upload.');
  return { name, path: finished.result.path_display };
}
