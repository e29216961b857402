// Whole copies of a database, beside it: one of the last hour or day, and one from before the last update. Copying the
// folder while the service works may catch the database itself half written, but never these.

import { stat, statfs } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Migrations, Store } from './store.ts';
import type { Service } from './subject.ts';

/** Each hour it is looked whether a copy is due, and never to the second. */
const [hour, day] = [50 * 60 * 1000, 24 * 60 * 60 * 1000];
/** In bytes. Copying so much takes a moment: nobody has to lose a day for it, and least of all the first one. */
const small = 256e6;
const lastCopy = (folder: string): string => join(folder, 'service-copy.sqlite');
const updateCopy = (folder: string): string => join(folder, 'service-before-update.sqlite');

const madeAt = (file: string): Promise<number> =>
  stat(file).then(
    ({ mtimeMs }) => mtimeMs,
    () => 0,
  );

export const copiedAt = ({ files }: Pick<Service, 'files'>): Promise<number> => madeAt(lastCopy(files.folder));

export const copyRegularly = ({ store, files, now }: Service): Promise<void> =>
  copyIfDue(store, lastCopy(files.folder), now());

async function copyIfDue(store: Store, to: string, now: number): Promise<void> {
  const { size } = await stat(store.file);
  if (now - (await madeAt(to)) < (size < small ? hour : day)) return;
  const { bavail, bsize } = await statfs(dirname(to));
  // Edits need the room more.
  if (bavail * bsize < 2 * size) throw new Error('There is no room for a copy of the database.');
  await store.copy(to);
}

/** For a database that may rest for weeks. */
export async function copyNews(store: Store, to: string, now: number): Promise<void> {
  const written = Math.max(await madeAt(store.file), await madeAt(`${store.file}-wal`));
  if (written > (await madeAt(to))) await copyIfDue(store, to, now);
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
  const copied = Math.max(await madeAt(lastCopy(files.folder)), await madeAt(updateCopy(files.folder)));
  if ((await madeAt(files.path(kind, id))) > copied) await files.drop(kind, id);
}
