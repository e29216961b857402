// When something new may be heard: each thing once, and no two at the same time.

/** In milliseconds. */
const [memory, pause] = [300_000, 1500];
const mostRemembered = 500;

export class SoundPolicy {
  /** By what it is about, when it was first offered. */
  readonly #offered = new Map<string, number>();
  #last = -Infinity;

  /** `now` is in milliseconds, of a clock that never jumps. */
  accept(id: string, enabled: boolean, now: number): boolean {
    for (const [known, at] of this.#offered) if (now - at > memory) this.#offered.delete(known);
    if (!id || this.#offered.has(id)) return false;
    // Also when nothing may be heard: turned on again, the sounds don't repeat what was.
    this.#offered.set(id, now);
    if (this.#offered.size > mostRemembered) this.#offered.delete(this.#offered.keys().next().value!);
    if (!enabled || now - this.#last < pause) return false;
    this.#last = now;
    return true;
  }
}
