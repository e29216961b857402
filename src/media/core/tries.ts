// How files of strangers are tried: one at a time, and what takes long waits until the others are done. Only what used up
// the computer is refused for good: a busy one takes nothing away.

import { usedUp } from '../../platform/costs.ts';
import type { lanesOf } from '../lanes.ts';

/** In milliseconds of the processor's time: for the first try, and for another one once the turn comes again. */
const efforts = [1000, 15_000];

/** Answers nothing for what used up the computer. */
export async function inTries<Done>(
  inTurn: ReturnType<typeof lanesOf>,
  work: (effort: number) => Promise<Done>,
): Promise<Done | undefined> {
  for (const effort of efforts) {
    try {
      return await inTurn(() => work(effort));
    } catch (error) {
      const reason = usedUp(error);
      if (!reason) throw error;
      if (reason === 'memory') break;
    }
  }
  return undefined;
}
