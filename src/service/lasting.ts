// What is remembered for a while, such as who has tried what. Strangers can fill it no faster than it forgets.

/** Looked through whenever it has doubled, so that each entry costs the same however many there are. */
export class Lasting<Value extends { readonly until: number }> {
  readonly #entries = new Map<string, Value>();
  #most = 10_000;

  /** Also of what has ended, as long as nobody has looked through. */
  get = (key: string): Value | undefined => this.#entries.get(key);

  set(key: string, value: Value, now: number): void {
    this.#entries.set(key, value);
    if (this.#entries.size <= this.#most) return;
    for (const [each, { until }] of this.#entries) if (until < now) this.#entries.delete(each);
    this.#most = Math.max(10_000, 2 * this.#entries.size);
  }

  delete(key: string): void {
    this.#entries.delete(key);
  }
}
