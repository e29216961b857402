// Media that no save has yet. Somebody may delete such a file before one does: temporary folders are cleared, downloads
// tidied away. While it is open here, its bytes can still be read.

import { close, open } from 'node:fs';
import { promisify } from 'node:util';

/** Every process may open so many files, and needs some for other work. */
const most = 1000;

const held = new Map<string, number>();

/** Open files by their paths, for every thread of this process. */
export const heldFiles = (): ReadonlyMap<string, number> => held;

export async function holdFile(path: string): Promise<void> {
  if (held.size >= most) return;
  const file = await promisify(open)(path, 'r').catch(() => undefined);
  if (file === undefined) return;
  // It may be another file by now.
  releaseFiles([path]);
  held.set(path, file);
}

export function releaseFiles(paths: Iterable<string>): void {
  for (const path of paths) {
    const file = held.get(path);
    if (file !== undefined && held.delete(path)) close(file, () => {});
  }
}
