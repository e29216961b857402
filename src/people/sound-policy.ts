// When something new may be heard: each thing once, and no two at the same time.

import { Recent } from '../model/recent.ts';

/** In milliseconds. */
const [memory, pause] = [300_000, 1500];

export class SoundPolicy {
  /** By what it is about, when it was first offered. */
  readonly #offered = new Recent<number>({ entries: 500 });
  #last = -Infinity;

  /** `now` is in milliseconds, of a clock that never jumps. */
  accept(id: string, enabled: boolean, now: number): boolean {
    for (const [known, at] of this.#offered) if (now - at > memory) this.#offered.delete(known);
    if (!id || this.#offered.get(id) !== undefined) return false;
    // Also when nothing may be heard: turned on again, the sounds don't repeat what was.
    this.#offered.set(id, now);
    if (!enabled || now - this.#last < pause) return false;
    this.#last = now;
    return true;
  }
}
