// Stills of pictures, for boards that show many at once: pages ask for "pelmedia://asset/<id>?fit=512". They are kept on
// this computer, and made anew when they have gone.

import { createHash, randomUUID } from 'node:crypto';
import { mkdir, open, readdir, rename, rm, stat, utimes } from 'node:fs/promises';
import { join } from 'node:path';
import { frameAt } from '../frame-at.ts';
import { lanesOf } from '../lanes.ts';

/** In pixels of the longer side. Pages ask for nothing larger. */
const largest = 1280;
/** Of a picture among hundreds. To make it from the file takes a third of the time that a large one does. */
const small = 200;
/** At a time: reading and scaling take the threads that also read the videos. */
const lanes = 3;
/** Of all stills together. */
const mostBytes = 500 * 1024 * 1024;

export type Stills = {
  /**
   * The file of a picture's still; nothing if the picture itself serves as well, or only a browser can read it. Of a
   * moving one it is the frame that shows `time` milliseconds after it began.
   */
  of(path: string, fit: number, time?: number): Promise<string | undefined>;
};

export function stillStore(folder: string): Stills {
  const inLane = lanesOf(lanes);
  const making = new Map<string, Promise<string | undefined>>();
  void prune(folder).catch(() => {});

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
    for (const file of [`${name}.jpg`, `${name}.webp`]) if (await isUsed(join(folder, file))) return join(folder, file);
    return undefined;
  }

  async function scale(source: string, name: string, fit: number, page = 0): Promise<string | undefined> {
    const { sharp, inTurn } = await import('./decoder.ts');
    const picture = sharp(source, { sequentialRead: true, page });
    const known = await picture.metadata();
    const { format, width, height, hasAlpha, space, pages = 1 } = known;
    // Drawings are as sharp as the zoom wants them.
    if (format === 'svg') return undefined;
    // Of a moving picture even a small one has a still.
    if (Math.max(width, height) <= fit && pages === 1) return undefined;
    const scaled = picture.autoOrient().resize({ width: fit, height: fit, fit: 'inside', withoutEnlargement: true });
    // With its own profile the still has the very colours of the picture.
    if (space !== 'cmyk') scaled.keepIccProfile();
    const target = join(folder, `${name}.${hasAlpha ? 'webp' : 'jpg'}`);
    const temporary = `${target}.${randomUUID()}.tmp`;
    const still = hasAlpha ? scaled.webp({ quality: 90, effort: 1 }) : scaled.jpeg({ quality: 88 });
    await mkdir(folder, { recursive: true });
    try {
      await inTurn(known, () => still.toFile(temporary), inLane);
      await rename(temporary, target);
    } finally {
      await rm(temporary, { force: true });
    }
    return target;
  }

  /** A still is made from a larger one, and the largest from the file. */
  async function sourceOf(path: string, key: string, fit: number): Promise<string | undefined> {
    if (fit === largest) return undefined;
    if (fit === small) return kept(`${key}-${largest}`);
    return once(path, key, fit < small ? small : largest);
  }

  /** Whoever asks while a still is being made gets the same one. */
  function once(path: string, key: string, fit: number): Promise<string | undefined> {
    const name = `${key}-${fit}`;
    const made = making.get(name) ?? still(path, key, fit).finally(() => making.delete(name));
    making.set(name, made);
    return made;
  }

  return {
    async of(path, fit, time = 0) {
      if (!Number.isInteger(fit) || fit < 1 || fit > largest) return undefined;
      try {
        const key = await keyOf(path);
        const frame = time > 0 && (await frameOf(path, time));
        return await (frame ? frameStill(path, key, fit, frame) : once(path, key, fit));
      } catch {
        return undefined;
      }
    },
  };
}

/** Is the still there? It then counts as just used. */
async function isUsed(file: string): Promise<boolean> {
  const now = new Date();
  return utimes(file, now, now).then(
    () => true,
    () => false,
  );
}

/** The frame of a moving picture that shows `time` milliseconds after it began. */
async function frameOf(path: string, time: number): Promise<number> {
  const { sharp } = await import('./decoder.ts');
  const { delay = [], loop = 0 } = await sharp(path).metadata();
  return frameAt(time, delay, loop);
}

/** Tells pictures apart by what is in them: a board that is opened again has its files in another place. */
async function keyOf(path: string): Promise<string> {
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
  const names = await readdir(folder);
  const files = await Promise.all(names.map(async (name) => ({ name, ...(await stat(join(folder, name))) })));
  files.sort((a, b) => b.mtimeMs - a.mtimeMs);
  let bytes = 0;
  for (const { name, size } of files) if ((bytes += size) > mostBytes) await rm(join(folder, name), { force: true });
}
