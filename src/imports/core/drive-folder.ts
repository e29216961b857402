// A folder that somebody shares on Google Drive, with all that lies below it. The online service lists it; the files
// come through whatever downloads single ones.

import type { OnProgress } from '../../bridge/progress.ts';
import type { Api } from '../../cloud/core/api.ts';
import { ask } from '../../cloud/core/ask.ts';
import { spoken } from '../../core/file-failure.ts';
import { type AcquisitionPolicy, acquisitionKind, staysLink } from '../acquisition-policy.ts';
import { type FileReview, FileReviewError } from '../file-policy.ts';
import { linkKey } from '../project-links.ts';
import { type DriveEntry, driveFolder } from '../routes.ts';
import type { Failure } from '../walk.ts';

/**
 * The folder flag is gone because only files get this far.
 */
type DriveFile = Omit<DriveEntry, 'folder'> & {
  /** The names of the folders around it, from the shared one down. */
  readonly relativePath: readonly string[];
};

/** `size` in bytes; null if nobody knows it. */
export type LinkTicket = {
  readonly kind: 'link';
  readonly url: string;
  readonly name: string;
  readonly size: number | null;
};

export type DownloadedFile = { readonly path: string; readonly name: string };
/**
 * One ticket may bring several files, or failures next to files. The walk takes over all three
 * lists.
 */
export type Downloaded = {
  readonly files: readonly DownloadedFile[];
  readonly failures: readonly Failure[];
  readonly deferred?: readonly FileReview[];
};

/**
 * Apart from the downloader and the two limits, this is what the caller hands in, and it goes on
 * to each download.
 */
type Passed = {
  readonly api: Api;
  /** Where the files are put. */
  readonly dir: string;
  readonly progress?: OnProgress | undefined;
  readonly allowLarge?: boolean;
  readonly acquisitionPolicy?: AcquisitionPolicy | null;
};
/**
 * Throwing a FileReviewError puts the file off for the user to decide on; any other error makes it
 * a failure. Neither stops the files after it.
 */
export type DownloadFile = (ticket: LinkTicket, options: Passed) => Promise<Downloaded>;

type Placed = { readonly source: string; readonly relativePath: readonly string[] };
export type ImportedFolder = {
  files: (DownloadedFile & Placed)[];
  failures: Failure[];
  /** Large files, for the user to decide on. */
  deferred: (FileReview & Placed)[];
  /**
   * Each file once, by its id, whatever became of its download. Files beyond maxFiles are not in
   * here, only among the failures.
   */
  inventory: DriveFile[];
  /** Files that stay links, as the policy wants it. */
  references: { name: string; url: string; description: string; relativePath: readonly string[] }[];
};

/**
 * Counted in names on the path, the shared folder's own included: a folder with 30 names is still
 * read, one with 31 is not.
 */
const deepest = 30;

/** Never fails for a folder or a file: each ends in one of the lists. */
export async function folderProject(
  link: string,
  {
    downloadFile,
    maxFiles = 200,
    maxFolders = 200,
    ...passed
  }: Passed & { readonly downloadFile: DownloadFile; readonly maxFiles?: number; readonly maxFolders?: number },
): Promise<ImportedFolder> {
  const { api, progress, allowLarge = false, acquisitionPolicy = null } = passed;
  const answer: ImportedFolder = { files: [], failures: [], deferred: [], inventory: [], references: [] };
  const { files, failures, deferred, inventory, references } = answer;
  // Keys of links, not the links themselves, so that two spellings with one key count as one
  // folder.
  const visited = new Set<string>();
  // A file that lies in several folders keeps the place where it was found first.
  const known = new Set<string>();

  /** Enters what a page of the folder lists. Answers the folders in it. */
  function enter(entries: readonly DriveEntry[], path: readonly string[]): { url: string; path: string[] }[] {
    const folders: { url: string; path: string[] }[] = [];
    for (const { folder, ...file } of entries) {
      const { id, name, url } = file;
      // Folders are not checked here; the loop over the queue drops those it has visited.
      if (folder) folders.push({ url, path: [...path, name] });
      else if (known.has(id)) continue;
      else if (inventory.length >= maxFiles)
        failures.push({ name, source: url, error: 'File inventory limit reached; file not imported.' });
      else {
        // Remembered only when it enters the inventory. A file turned away by the limit is
        // reported again if it is listed again.
        known.add(id);
        inventory.push({ ...file, relativePath: path });
      }
    }
    return folders;
  }

  // The loop below also reaches what is pushed while it runs, which makes the walk go breadth
  // first. The first link has no path yet, as the folder's name comes only with its first page.
  const queue: { url: string; path?: readonly string[] }[] = [{ url: link }];
  for (const { url, path: above } of queue) {
    try {
      const key = linkKey(url);
      if (visited.has(key)) continue;
      // Checked before the folder is marked, so visited never grows beyond maxFolders. Folders
      // already in the queue still come up, and each new one is reported as not scanned.
      if (visited.size >= maxFolders || (above?.length ?? 0) > deepest)
        throw new Error('Folder traversal limit reached; subtree not scanned.');
      // Marked before it is read: a folder that contains itself is not read again, and one that
      // failed is not tried a second time through another link.
      visited.add(key);
      const tokens = new Set<string>();
      for (let pageToken: string | undefined; ; ) {
        const page = await ask(api, driveFolder, { body: { url, pageToken } });
        // Entered page by page, so what earlier pages listed stays even if a later one fails.
        queue.push(...enter(page.entries, above ?? [page.name]));
        const found = `${visited.size} folders checked · ${inventory.length} files found`;
        progress?.({ stage: `Drive: ${found}` });
        pageToken = page.nextPageToken;
        if (!pageToken) break;
        // Without this, a service that answers with the same token again and again would keep the
        // loop running forever.
        if (tokens.has(pageToken)) throw new Error('Provider repeated a folder page token.');
        tokens.add(pageToken);
      }
    } catch (error) {
      failures.push({ source: url, error: spoken(error) });
    }
  }

  for (const file of inventory) {
    const { name, url, relativePath } = file;
    // The source is the file's own link, not that of the folder it was found in.
    const place = { source: url, relativePath };
    if (staysLink(file, acquisitionPolicy)) {
      const description = `${acquisitionKind(file)} asset; link retained as requested instead of downloading.`;
      references.push({ name, url, description, relativePath });
      continue;
    }
    // The listing gives sizes as text: "500" becomes 500, while a missing, zero or unreadable size
    // becomes null.
    const size = Number(file.size) > 0 ? Number(file.size) : null;
    try {
      // The two defaults are set again after the spread, since passed may lack them or hold
      // undefined.
      const saved = await downloadFile({ kind: 'link', url, name, size }, { ...passed, allowLarge, acquisitionPolicy });
      files.push(...saved.files.map((each) => ({ ...each, ...place })));
      failures.push(...saved.failures);
      deferred.push(...(saved.deferred ?? []).map((each) => ({ ...each, ...place })));
    } catch (error) {
      // A question to the user, not a failure, so it carries the file's place along and stays out
      // of the failures.
      if (error instanceof FileReviewError) deferred.push({ ...error.review, ...place });
      else failures.push({ name, source: url, error: spoken(error) });
    }
  }
  return answer;
}
