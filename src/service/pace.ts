// Holds one sender to what a person does: twenty things at once, then one every three seconds, and 500 a day. So nobody can
// fill what others use as well.

import { Lasting } from './lasting.ts';
import { Refusal } from './refusal.ts';

const day = 24 * 60 * 60 * 1000;

export class Pace {
  readonly #senders = new Lasting<{ left: number; at: number; today: number; until: number }>();

  /** Counts one more, if there is room for it. Answers whether there was. */
  tryTake(sender: string, now: number): boolean {
    const known = this.#senders.get(sender);
    const { left, at, today, until } =
      known && known.until > now ? known : { left: 20, at: now, today: 0, until: now + day };
    // A clock that was ahead and has been put right gives no time, but takes none either.
    const free = Math.min(20, left + Math.max(0, now - at) / 3000);
    if (free < 1 || today >= 500) return false;
    this.#senders.set(sender, { left: free - 1, at: now, today: today + 1, until }, now);
    return true;
  }

  take(sender: string, now: number): void {
    if (!this.tryTake(sender, now)) throw new Refusal(429, 'That was a lot at once. Try again in a moment.');
  }
}
