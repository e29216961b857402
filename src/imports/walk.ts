// Walks the folders of a share, the upper ones first, and keeps a list of what lies in them.

import type { OnProgress } from '../bridge/progress.ts';

/** `id` may be empty; then the address tells files apart. */
export type SharedEntry = {
  readonly id: string;
  readonly folder: boolean;
  readonly name: string;
  readonly url: string;
};
export type Listing = { readonly name: string; readonly entries: readonly SharedEntry[] };

/** `relativePath`: the names of the folders around it, from the shared one down. */
export type SharedAsset = SharedEntry & { readonly directoryURL: string; readonly relativePath: readonly string[] };
/** `name` only of a file. */
export type Failure = { readonly name?: string; readonly source: string; readonly error: string };

export type Walked = {
  readonly assets: SharedAsset[];
  readonly folders: { readonly source: string; readonly path: readonly string[] }[];
  readonly failures: Failure[];
};

export type WalkOptions = { maxFiles?: number; maxFolders?: number; maxDepth?: number; progress?: OnProgress };

/** A folder that can't be listed becomes a failure, and the walk goes on. */
export async function walk(
  { url, list }: { url: string; list(folder: string): Promise<Listing> },
  { maxFiles = 200, maxFolders = 200, maxDepth = 30, progress }: WalkOptions = {},
): Promise<Walked> {
  const found: Walked = { assets: [], folders: [], failures: [] };
  const visited = new Set<string>();
  const known = new Set<string>();
  const queue: { source: string; path: readonly string[]; depth: number }[] = [{ source: url, path: [], depth: 0 }];
  for (const { source, path: above, depth } of queue) {
    if (visited.has(source)) continue;
    if (depth > maxDepth || visited.size >= maxFolders) {
      const error = 'Folder traversal limit reached; this subtree was not scanned.';
      found.failures.push({ source, error });
      continue;
    }
    visited.add(source);
    try {
      const { name, entries } = await list(source);
      const path = depth ? above : [name || 'Frame.io'];
      found.folders.push({ source, path });
      for (const entry of entries) {
        const key = entry.id || entry.url;
        if (entry.folder) queue.push({ source: entry.url, path: [...path, entry.name], depth: depth + 1 });
        else if (known.has(key)) continue;
        else if (known.size >= maxFiles) {
          const error = 'File inventory limit reached; this file was not imported.';
          found.failures.push({ name: entry.name, source: entry.url, error });
        } else {
          known.add(key);
          found.assets.push({ ...entry, directoryURL: source, relativePath: path });
        }
      }
    } catch (error) {
      found.failures.push({ source, error: (error as Error).message });
    }
    const [folders, files] = [visited.size, known.size];
    progress?.({ stage: `Frame.io: ${folders} folders checked · ${files} files found` });
  }
  return found;
}
