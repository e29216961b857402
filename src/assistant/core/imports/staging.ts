// Files that wait to be saved with a board: what is kept of each, and under which extension.

import { createHash } from 'node:crypto';
import { open } from 'node:fs/promises';
import { extname } from 'node:path';
import { mediaExtensions } from '../../../media/media-types.ts';

export type StagedFile = {
  path: string;
  /** What the user reads. */
  name: string;
  /** Its own address, where it came with others. */
  source?: string;
  copyKind?: 'review' | 'original';
  /** The names of the folders that it lay in, the outermost first. */
  relativePath?: readonly string[];
};

/** In bytes: what isn't downloaded before the user has said so. */
export const largeFile = 100 * 1024 * 1024;

/** Files that are no media stand on the board as files, whatever they are. */
export const stagedExtension = (extension: string): string => (isMedium(extension) ? extension : '.bin');

export const isMedium = (extension: string): boolean => mediaExtensions.includes(extension.slice(1).toLowerCase());

/** What systems leave in folders. */
export const isSystemFile = (name: string): boolean => ['.DS_Store', 'Thumbs.db', 'desktop.ini'].includes(name);

export const isPdf = ({ path }: StagedFile): boolean => extname(path).toLowerCase() === '.pdf';

/** SHA-256 in hexadecimal digits. */
export async function digestOf(path: string): Promise<string> {
  const hash = createHash('sha256');
  // One for the whole file: thousands of them would keep the core busy with clearing up.
  const part = Buffer.allocUnsafe(256 * 1024);
  const file = await open(path);
  try {
    for (;;) {
      const { bytesRead } = await file.read(part, 0, part.length);
      if (!bytesRead) return hash.digest('hex');
      hash.update(part.subarray(0, bytesRead));
    }
  } finally {
    await file.close();
  }
}
