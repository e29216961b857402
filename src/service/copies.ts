// Whole copies of the database, beside it: one of each day, and one from before the last update. Copying the folder while
// the service works may catch the database itself half written, but never these.

import { stat, statfs } from 'node:fs/promises';
import { join } from 'node:path';
import type { Migrations, Store } from './store.ts';
import type { Service } from './subject.ts';

const day = 24 * 60 * 60 * 1000;
const dailyCopy = (folder: string): string => join(folder, 'service-copy.sqlite');
const updateCopy = (folder: string): string => join(folder, 'service-before-update.sqlite');

const madeAt = (file: string): Promise<number> =>
  stat(file).then(
    ({ mtimeMs }) => mtimeMs,
    () => 0,
  );

export const copiedAt = ({ files }: Pick<Service, 'files'>): Promise<number> => madeAt(dailyCopy(files.folder));

export async function copyDaily({ store, files, now }: Service): Promise<void> {
  if (now() - (await copiedAt({ files })) < day) return;
  const [{ size }, { bavail, bsize }] = [await stat(store.file), await statfs(files.folder)];
  // Edits need the room more.
  if (bavail * bsize < 2 * size) throw new Error('There is no room for a copy of the database.');
  await store.copy(dailyCopy(files.folder));
}

/** Without room for it, the copy of the last day has to do. */
export async function copyBeforeUpdate(
  store: Store,
  folder: string,
  subjects: readonly { name: string; tables: Migrations }[],
): Promise<void> {
  if (store.isOlder(subjects)) await store.copy(updateCopy(folder)).catch(console.error);
}

/** Whoever restores a copy needs the files that it names, also those that have been replaced since. */
export async function dropReplaced({ files }: Service, kind: string, id: string): Promise<void> {
  const copied = Math.max(await madeAt(dailyCopy(files.folder)), await madeAt(updateCopy(files.folder)));
  if ((await madeAt(files.path(kind, id))) > copied) await files.drop(kind, id);
}
