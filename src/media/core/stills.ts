// Stills of pictures, for boards that show many at once: pages ask for "pelmedia://asset/<id>?fit=512". They are kept on
// this computer, and made anew when they have gone.

import { createHash, randomUUID } from 'node:crypto';
import { mkdir, open, readdir, rename, rm, stat, utimes } from 'node:fs/promises';
import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import pLimit from 'p-limit';
import type { Metadata, Sharp } from 'sharp';
import { onDrivesOf } from '../../core/drives.ts';
import type { Rect } from '../../model/scene.ts';
import { succeeds } from '../../model/succeeds.ts';
import { frameAt } from '../frame-at.ts';
import { mostPixels, pixelsOf } from '../resource-policy.ts';
import { copyToCut, cutOut } from './picture-part.ts';
import { largeSize } from './picture-size.ts';

/** In pixels of the longer side. */
const largest = 1280;
/** Of a picture that is seen larger than that, on a board whose originals are too much for a page. */
const fullStill = 2560;
/** Of a picture among hundreds. To make it from the file takes a third of the time that a large one does. */
const small = 200;
/** At a time: reading and scaling take the threads that also read the videos, and the page needs a core of its own. */
const lanes = Math.min(3, Math.max(1, availableParallelism() - 1));
/** Pictures looked at at a time. Those on a drive that hangs must not take all threads of this process. */
const looks = 8;
/** Of all stills together. */
const mostBytes = 500 * 1024 * 1024;

export type Stills = {
  /**
   * The file of a picture's still; nothing if the picture itself serves as well, or only a browser can read it. Of a
   * moving one it is the frame that shows `time` milliseconds after it began.
   */
  of(path: string, fit: number, time?: number): Promise<string | undefined>;
  /**
   * A part of a picture, given in pixels of the upright one, as a PNG with a longer side of at most `fit` pixels. Nothing
   * if it can't be had.
   */
  part(path: string, part: Rect, fit: number): Promise<Uint8Array | undefined>;
};

export function stillStore(folder: string): Stills {
  const inLane = pLimit(lanes);
  const inPartLane = pLimit(1);
  const look = pLimit(looks);
  const keyOf = (path: string): Promise<string> => look(() => onDrivesOf([path], () => hashOf(path)));
  const making = new Map<string, Promise<string | undefined>>();
  void prune(folder).catch(() => {});
  /** In bytes, since the last look at all of them: the application may be open for weeks. */
  let added = 0;
  async function count(file: string): Promise<void> {
    added += (await stat(file)).size;
    if (added < mostBytes / 5) return;
    added = 0;
    await prune(folder);
  }

  async function still(path: string, key: string, fit: number): Promise<string | undefined> {
    const known = await kept(`${key}-${fit}`);
    if (known) return known;
    const source = await sourceOf(path, key, fit);
    return (await scale(source ?? path, `${key}-${fit}`, fit)) ?? source;
  }

  async function frameStill(path: string, key: string, fit: number, frame: number): Promise<string | undefined> {
    const name = `${key}-${fit}-${frame}`;
    return (await kept(name)) ?? scale(path, name, fit, frame);
  }

  async function kept(name: string): Promise<string | undefined> {
    for (const extension of ['jpg', 'webp', 'png']) {
      const file = join(folder, `${name}.${extension}`);
      if (await isUsed(file)) return file;
    }
    return undefined;
  }

  async function scale(source: string, name: string, fit: number, page = 0): Promise<string | undefined> {
    const { sharp, anySize } = await import('./decoder.ts');
    const picture = sharp(source, { ...anySize, page });
    const known = await picture.metadata();
    const { format, width, height, hasAlpha, space, pages = 1 } = known;
    // Of a moving picture even a small one has a still.
    if (Math.max(width, height) <= fit && pages === 1) return undefined;
    const scaled = picture.autoOrient().resize({ width: fit, height: fit, fit: 'inside', withoutEnlargement: true });
    // With its own profile the still has the very colours of the picture.
    if (space !== 'cmyk') scaled.keepIccProfile();
    // Such a file is scaled while it is read.
    const read = format === 'webp' ? { ...known, width: fit, height: fit } : known;
    // Where a thin line can be seen, it keeps its colour.
    const chromaSubsampling = fit > small ? '4:4:4' : '4:2:0';
    return hasAlpha
      ? keep(source, `${name}.webp`, read, scaled.webp({ quality: 90, effort: 1 }))
      : keep(source, `${name}.jpg`, read, scaled.jpeg({ quality: 88, chromaSubsampling }));
  }

  async function keep(source: string, file: string, known: Metadata, picture: Sharp): Promise<string> {
    const { inTurn } = await import('./decoder.ts');
    const target = join(folder, file);
    const temporary = `${target}.${randomUUID()}.tmp`;
    await mkdir(folder, { recursive: true });
    try {
      await inTurn(known, () => onDrivesOf([source], () => picture.toFile(temporary)), inLane);
      await rename(temporary, target);
    } finally {
      await rm(temporary, { force: true });
    }
    void count(target).catch(() => {});
    return target;
  }

  /** A still is made from a larger one, and the largest from the file. */
  async function sourceOf(path: string, key: string, fit: number): Promise<string | undefined> {
    if (fit === fullStill) return kept(`${key}-whole`);
    if (fit === largest) return kept(`${key}-${fullStill}`);
    // To read the largest ones again for the next size would take seconds.
    if (fit === small && pixelsOf(await largeSize(path)) < mostPixels) return kept(`${key}-${largest}`);
    return once(path, key, fit < small ? small : largest);
  }

  /** Whoever asks while a still is being made gets the same one. */
  function once(path: string, key: string, fit: number): Promise<string | undefined> {
    return onlyOnce(`${key}-${fit}`, () => still(path, key, fit));
  }

  function onlyOnce(name: string, make: () => Promise<string | undefined>): Promise<string | undefined> {
    const made = making.get(name) ?? make().finally(() => making.delete(name));
    making.set(name, made);
    return made;
  }

  /** The picture, or its copy. */
  async function sourceOfParts(path: string): Promise<string> {
    const name = `${await keyOf(path)}-whole`;
    const made = await onlyOnce(name, async () => {
      const known = await kept(name);
      if (known) return known;
      const made = await copyToCut(path);
      return made && keep(path, `${name}.${made.extension}`, made.known, made.copy);
    });
    return made ?? path;
  }

  return {
    async of(path, fit, time = 0) {
      if (!Number.isInteger(fit) || fit < 1 || fit > fullStill) return undefined;
      try {
        const key = await keyOf(path);
        const frame = time > 0 && (await frameOf(path, time));
        return await (frame ? frameStill(path, key, fit, frame) : once(path, key, fit));
      } catch {
        return undefined;
      }
    },
    async part(path, part, fit) {
      try {
        const source = await sourceOfParts(path);
        return await inPartLane(() => onDrivesOf([source], () => cutOut(source, part, fit)));
      } catch {
        return undefined;
      }
    },
  };
}

/** Is the still there? It then counts as just used. */
async function isUsed(file: string): Promise<boolean> {
  const now = new Date();
  return succeeds(utimes(file, now, now));
}

/** The frame of a moving picture that shows `time` milliseconds after it began. */
async function frameOf(path: string, time: number): Promise<number> {
  const { sharp } = await import('./decoder.ts');
  const { delay = [], loop = 0 } = await sharp(path).metadata();
  return frameAt(time, delay, loop);
}

/** Tells pictures apart by what is in them: a board that is opened again has its files in another place. */
async function hashOf(path: string): Promise<string> {
  const file = await open(path);
  try {
    const { size } = await file.stat();
    const length = 64 * 1024;
    const hash = createHash('sha256').update(String(size));
    for (const position of [0, Math.max(0, size - length)]) {
      const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, position);
      hash.update(buffer.subarray(0, bytesRead));
    }
    return hash.digest('hex').slice(0, 40);
  } finally {
    await file.close();
  }
}

/** Deletes those that were not used for the longest time. */
async function prune(folder: string): Promise<void> {
  // One that is being made may go any moment.
  const names = (await readdir(folder)).filter((name) => !name.endsWith('.tmp'));
  const files = await Promise.all(names.map(async (name) => ({ name, ...(await stat(join(folder, name))) })));
  files.sort((a, b) => b.mtimeMs - a.mtimeMs);
  let bytes = 0;
  for (const { name, size } of files) if ((bytes += size) > mostBytes) await rm(join(folder, name), { force: true });
}
