// The clipboard belongs to the core: it turns what was copied elsewhere into media or text for the board, and
// puts the board's images and files on the clipboard.

import { randomUUID } from 'node:crypto';
import { basename, extname, join } from 'node:path';
import { onDrivesOf } from '../../core/drives.ts';
import { fileFailure, writeNewFile } from '../../core/file-failure.ts';
import type { Asset } from '../../model/scene.ts';
import { startOf } from '../../model/start-of.ts';
import type { Clipboard } from '../../platform/host.ts';
import type { PasteResult, RichText } from '../incoming.ts';
import { assetType } from '../media-types.ts';
import { registerAsset } from './assets.ts';
import { isLocalFile, registerFiles } from './import-files.ts';
import { intactAsset } from './intact.ts';
import { pngOf } from './png.ts';
import type { Sight } from './safe-drawings.ts';

/** The best format first: a picture copied from a page may come as a GIF that moves and a PNG that doesn't. */
const formats = [
  ['image/gif', '.gif'],
  ['image/png', '.png'],
  ['image/jpeg', '.jpg'],
  ['image/webp', '.webp'],
  ['image/bmp', '.bmp'],
] as const;

const longestText = 20_000;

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
    await writeNewFile(path, bytes, 'paste this picture');
    result.assets.push(await registerAsset(path, `Pasted image ${timeOfDay()}${extension}`));
  }
  if (!result.assets.length) {
    const text = await clipboard.readText();
    result.text = startOf(text, longestText);
    result.isCut = result.text !== text;
  }
  result.empty = !result.assets.length && !result.text?.trim();
  return result;
}

/** Keeps a picture that was dragged here from another program, under the name that it had there. */
export async function importDropped(cacheDir: string, data: Promise<Uint8Array>, name: unknown): Promise<Asset> {
  const called = basename(String(name));
  const extension = extname(called);
  const bytes = await data;
  if (!assetType(extension)) throw new Error(`Unsupported file: ${called}`);
  const path = join(cacheDir, `clipboard-${randomUUID()}${extension}`);
  await writeNewFile(path, bytes, 'add this picture');
  return registerAsset(path, called);
}

const timeOfDay = () => new Date().toLocaleTimeString('en-CA', { hourCycle: 'h23' }).replaceAll(':', '-');

/** The last copy counts, whoever has made it. A large picture takes seconds, so it claims its place at once. */
let copies = 0;

async function copyPicture(clipboard: Clipboard, picture: Promise<Uint8Array>): Promise<true> {
  const mine = ++copies;
  const [png, isFree] = await Promise.all([picture, clipboard.claim().catch(() => undefined)]);
  if (mine === copies && (!isFree || (await isFree()))) await clipboard.write(new Map([['image/png', png]]));
  return true;
}

export const copyImage = (
  clipboard: Clipboard,
  id: unknown,
  sightOf: (path: string) => Promise<Sight> = async () => 'whole',
): Promise<true> => copyPicture(clipboard, pictureOf(id, sightOf));

async function pictureOf(id: unknown, sightOf: (path: string) => Promise<Sight>): Promise<Uint8Array> {
  const asset = await intactAsset(id);
  if (asset?.type !== 'image') throw new Error('Select an image to copy.');
  return onDrivesOf([asset.path], async () => {
    const sight = await sightOf(asset.path);
    if (sight === 'nothing') throw new Error(notCopied);
    return pngOf((sight !== 'whole' && sight.still) || asset.path, notCopied);
  }).catch((error) => {
    throw fileFailure(error, 'copy this image');
  });
}

const notCopied = 'This image could not be copied.';
const shownImage = /^data:image\/(?:png|jpeg|webp|gif|avif);base64,/;

/** Copies a picture that a page shows, given as its data address. */
export async function copyShownImage(clipboard: Clipboard, address: unknown): Promise<true> {
  const [start] = (typeof address === 'string' && address.length <= 2 ** 25 && shownImage.exec(address)) || [];
  if (!start) throw new Error('Wait for this image to load before copying.');
  return copyPicture(clipboard, pngOf(Buffer.from((address as string).slice(start.length), 'base64'), notCopied));
}

/** Copies a text in two forms: other programs take the one that they can use. */
export async function copyRichText(clipboard: Clipboard, data: unknown): Promise<true> {
  const { text, html } = Object(data) as Partial<RichText>;
  const isShort = (value: unknown, most: number) => typeof value === 'string' && value.length <= most;
  if (!isShort(text, 200_000) || !isShort(html, 500_000)) throw new Error('Invalid clipboard content.');
  copies++;
  const formats = { 'text/plain': text!, 'text/html': html! };
  await clipboard.write(new Map(Object.entries(formats).map(([type, value]) => [type, Buffer.from(value)])));
  return true;
}

/** Copies the file itself, to be pasted in the system's file manager. */
export async function copyAssetFile(clipboard: Clipboard, id: unknown): Promise<true> {
  const asset = await intactAsset(id);
  if (!asset) throw new Error('Asset unavailable.');
  if (!(await onDrivesOf([asset.path], () => isLocalFile(asset.path)))) throw new Error('Asset file unavailable.');
  copies++;
  await clipboard.writeFile(asset.path);
  return true;
}
