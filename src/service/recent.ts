// What stands in memory as long as there is room for it: whatever was used last.

export class Recent<Value> {
  readonly #sizeOf: (value: Value) => number;
  readonly #most: number;
  /** Who was used last stands last. */
  readonly #held = new Map<string, Value>();

  constructor(most: number, sizeOf: (value: Value) => number) {
    this.#most = most;
    this.#sizeOf = sizeOf;
  }

  get(id: string): Value | undefined {
    const held = this.#held.get(id);
    if (held === undefined) return undefined;
    this.#held.delete(id);
    this.#held.set(id, held);
    return held;
  }

  /** What there is no more room for goes; never the one that has just come. */
  set(id: string, value: Value): void {
    this.#held.delete(id);
    this.#held.set(id, value);
    let size = 0;
    for (const [each, held] of [...this.#held].reverse()) {
      size += this.#sizeOf(held);
      if (size > this.#most && each !== id) this.#held.delete(each);
    }
  }

  clear(): void {
    this.#held.clear();
  }

  [Symbol.iterator] = (): Iterator<[string, Value]> => this.#held.entries();
}
