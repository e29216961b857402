// What was saved last before the application started, or its page crashed, stands where the next board saves itself. It
// is kept as a recovery copy first. A full disk may refuse that: then nothing takes its place until it has worked.

import { inBackground } from './in-background.ts';
import { autosaveFile } from './recovery-startup.ts';
import { queueWrite } from './write-queue.ts';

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
