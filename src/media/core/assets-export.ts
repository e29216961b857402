// Saves a medium of the board, or a still of a video, as a file of the user's choice.

import { constants } from 'node:fs';
import { copyFile, writeFile } from 'node:fs/promises';
import { basename, extname, join, resolve } from 'node:path';
import { onDrivesOf } from '../../core/drives.ts';
import { saveWhole } from '../../core/unfinished.ts';
import { downloadsFolder } from '../../core/user-folders.ts';
import type { Dialogs } from '../../platform/host.ts';
import type { AssetRecord } from './assets.ts';
import { intactAsset } from './intact.ts';
import { pngOf } from './png.ts';

/** `still` is a PNG data address. Answers false when the user cancels. */
export async function exportAsset(dialogs: Dialogs, id: unknown, still?: unknown): Promise<boolean> {
  const asset = await intactAsset(id);
  if (!asset) throw new Error('Asset unavailable.');
  const frame = still ? await readStill(still) : undefined;
  const name = frame ? `${basename(asset.name, extname(asset.name))}-frame.png` : fileName(asset);
  const title = frame ? 'Download still' : 'Download asset';
  const target = await dialogs.save({ title, path: join(await downloadsFolder(), name), filters: [] });
  if (!target) return false;
  if (!frame && resolve(target) === resolve(asset.path)) return true;
  await saveWhole(target, (temporary) =>
    frame
      ? writeFile(temporary, frame, { flag: 'wx' })
      : onDrivesOf([asset.path], () =>
          copyFile(asset.path, temporary, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE),
        ),
  );
  return true;
}

/** Users rename what lies on a board, and other programs know files by their ending. */
function fileName({ name, path }: AssetRecord): string {
  const ending = extname(path);
  return basename(name) + (name.toLowerCase().endsWith(ending.toLowerCase()) ? '' : ending);
}

const stillPrefix = 'data:image/png;base64,';

async function readStill(address: unknown): Promise<Buffer> {
  if (typeof address !== 'string' || address.length > 2 ** 25 || !address.startsWith(stillPrefix))
    throw new Error('Invalid frame image.');
  return pngOf(Buffer.from(address.slice(stillPrefix.length), 'base64'), 'Frame unavailable.');
}
