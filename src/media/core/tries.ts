// How files of strangers are tried: one at a time, and what takes long waits until the others are done. Only what used up
// the computer is refused for good: a busy one takes nothing away.

import { usedUp } from '../../platform/costs.ts';
import type { lanesOf } from '../lanes.ts';

/**
 * Answers nothing for what used up the computer. `efforts` are milliseconds of the processor's time: for the first try, and
 * for another one whenever the turn comes again.
 */
export async function inTries<Done>(
  inTurn: ReturnType<typeof lanesOf>,
  work: (effort: number) => Promise<Done>,
  efforts: readonly number[] = [1000, 15_000],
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
