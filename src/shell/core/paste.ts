// The clipboard belongs to the core: it turns what was copied elsewhere into media or text for the board, and
// puts the board's images and files on the clipboard.

import { randomUUID } from 'node:crypto';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';
import type { Clipboard } from '../../platform/host.ts';
import type { PasteResult } from '../board-files.ts';
import { findAsset, registerAsset } from './assets.ts';
import { isLocalFile, registerFiles } from './import-files.ts';

/** The best format first: a picture copied from a page may come as a GIF that moves and a PNG that doesn't. */
const formats = [
  ['image/gif', '.gif'],
  ['image/png', '.png'],
  ['image/jpeg', '.jpg'],
  ['image/webp', '.webp'],
  ['image/bmp', '.bmp'],
] as const;

/** `given` are the copied files that the page knows of. */
export async function readPaste(clipboard: Clipboard, cacheDir: string, given?: unknown): Promise<PasteResult> {
  // Without the list of copied files, pictures can still be pasted.
  const known = await clipboard.readFiles().catch(() => []);
  const files = !known.length && Array.isArray(given) ? given : known;
  if (files.length) return registerFiles(files, 'Only files can be pasted onto the board.');
  const result: PasteResult = { assets: [], errors: [], text: '', empty: false };
  for (const item of await clipboard.read()) {
    const [type, extension] = formats.find(([format]) => item.has(format)) ?? [];
    const bytes = type && item.get(type);
    if (!bytes?.length) continue;
    const path = join(cacheDir, `clipboard-${randomUUID()}${extension}`);
    await writeFile(path, bytes);
    result.assets.push(await registerAsset(path, `Pasted image ${timeOfDay()}${extension}`));
  }
  if (!result.assets.length) result.text = (await clipboard.readText()).slice(0, 20_000);
  result.empty = !result.assets.length && !result.text?.trim();
  return result;
}

const timeOfDay = () => new Date().toLocaleTimeString('en-CA', { hourCycle: 'h23' }).replaceAll(':', '-');

export async function copyImage(clipboard: Clipboard, id: unknown): Promise<true> {
  const asset = findAsset(id);
  if (asset?.type !== 'image') throw new Error('Select an image to copy.');
  const png = await sharp(asset.path)
    .png()
    .toBuffer()
    .catch((cause) => Promise.reject(new Error('This image could not be copied.', { cause })));
  await clipboard.write(new Map([['image/png', png]]));
  return true;
}

/** Copies the file itself, to be pasted in the system's file manager. */
export async function copyAssetFile(clipboard: Clipboard, id: unknown): Promise<true> {
  const asset = findAsset(id);
  if (!asset) throw new Error('Asset unavailable.');
  if (!(await isLocalFile(asset.path))) throw new Error('Asset file unavailable.');
  await clipboard.writeFile(asset.path);
  return true;
}
