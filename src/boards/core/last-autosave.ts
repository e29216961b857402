// What was saved last before the application started, or its page crashed, stands where the next board saves itself. It
// is kept as a recovery copy first. A full disk may refuse that: then nothing takes its place until it has worked.

import { access, rm, writeFile } from 'node:fs/promises';
import { inBackground } from './in-background.ts';
import { autosaveFile, listRecoveries, placedBehind, unnamedFile } from './recovery-startup.ts';
import { queueWrite, writesDone } from './write-queue.ts';

let isKept = false;

const keep = (profile: string): Promise<unknown> => inBackground([autosaveFile(profile)], 'preserveStartup', profile);

/** `job` keeps it; what fails is tried again before the next autosave. */
export const keepAutosave = (profile: string, job = () => keep(profile)): Promise<void> =>
  queueWrite(async () => {
    isKept = false;
    await job();
    isKept = true;
  }).catch(() => {});

/** Only in the queue of writes. */
export async function requireKept(profile: string): Promise<void> {
  if (!isKept) await keep(profile);
  isKept = true;
}

/** Without it, the way back to such a board is only harder to find. `name` is that of the board that it is a copy of. */
export const markUnnamed = (profile: string, isUnnamed: boolean, name = ''): Promise<void> =>
  (isUnnamed ? writeFile(unnamedFile(profile), name) : rm(unnamedFile(profile), { force: true })).catch(() => {});

/** Is the board that saved itself last, or its last changes, nowhere but among the recovery copies? */
export async function hasUnnamed(profile: string): Promise<boolean> {
  // Right after a start, the copy may still be on its way there.
  await writesDone();
  const isThere = await access(unnamedFile(profile)).then(
    () => true,
    async () => !!(await placedBehind(profile)),
  );
  return isThere && (await listRecoveries(profile)).length > 0;
}
