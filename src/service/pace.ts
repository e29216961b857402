// Holds one sender to what a person does, so that nobody can fill what others use as well.

import { Lasting } from './lasting.ts';
import { Refusal } from './refusal.ts';

const day = 24 * 60 * 60 * 1000;

/** So many things at once, then one every so many milliseconds, and so many a day. */
type Habit = { atOnce: number; every: number; aDay: number };

/** Nobody writes faster, and what everybody keeps has an end. */
export const writing: Habit = { atOnce: 200, every: 1000, aDay: 10_000 };

/** What an application tells of by itself, about once a second for each window. Everybody who is there hears of it. */
export const telling: Habit = { atOnce: 50, every: 100, aDay: Number.POSITIVE_INFINITY };

export class Pace {
  readonly #habit: Habit;
  readonly #senders = new Lasting<{ left: number; at: number; today: number; until: number }>();

  constructor(habit: Habit = { atOnce: 20, every: 3000, aDay: 500 }) {
    this.#habit = habit;
  }

  /** Counts more, if there is room for it. Answers whether there was. */
  tryTake(sender: string, now: number, count = 1): boolean {
    const { atOnce, every, aDay } = this.#habit;
    const known = this.#senders.get(sender);
    const { left, at, today, until } =
      known && known.until > now ? known : { left: atOnce, at: now, today: 0, until: now + day };
    // A clock that was ahead and has been put right gives no time, but takes none either.
    const free = Math.min(atOnce, left + Math.max(0, now - at) / every);
    if (free < count || today + count > aDay) return false;
    this.#senders.set(sender, { left: free - count, at: now, today: today + count, until }, now);
    return true;
  }

  take(sender: string, now: number): void {
    if (!this.tryTake(sender, now)) throw new Refusal(429, 'That was a lot at once. Try again in a moment.');
  }
}

/** One for each service, for what is done in several places. */
export function paceOf(habit?: Habit): (store: object) => Pace {
  const paces = new WeakMap<object, Pace>();
  return (store) => {
    const pace = paces.get(store) ?? new Pace(habit);
    paces.set(store, pace);
    return pace;
  };
}
