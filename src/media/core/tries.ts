// How files of strangers are tried: few at a time, and what takes long waits until the others are done. Only what used up
// the computer is refused for good: a busy one takes nothing away.

import type { LimitFunction } from 'p-limit';
import { type Costs, usedUp } from '../../platform/costs.ts';

/**
 * Answers nothing for what used up the computer. `efforts` are milliseconds of the processor's time: for the first try, and
 * for another one whenever the turn comes again. As long as nobody waits, a try may go on for the longest.
 */
export async function inTries<Done>(
  inTurn: LimitFunction,
  work: (effort: Costs['effort']) => Promise<Done>,
  efforts: readonly number[] = [1000, 15_000],
): Promise<Done | undefined> {
  const longest = Math.max(...efforts);
  for (const effort of efforts) {
    let allowed = effort;
    try {
      return await inTurn(() => work(() => (allowed = inTurn.pendingCount > 0 ? effort : longest)));
    } catch (error) {
      const reason = usedUp(error);
      if (!reason) throw error;
      if (reason === 'memory' || allowed === longest) break;
    }
  }
  return undefined;
}
