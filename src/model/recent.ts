// What stands in memory as long as there is room for it: whatever was used last.

/** How many there may be, and how large together. */
type Room = { readonly entries?: number; readonly size?: number };

export class Recent<Value> {
  readonly #room: Room;
  readonly #sizeOf: (value: Value) => number;
  /** Who was used last stands last. */
  readonly #held = new Map<string, Value>();

  constructor(room: Room, sizeOf: (value: Value) => number = () => 0) {
    this.#room = room;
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
    const { entries = Infinity, size = Infinity } = this.#room;
    let sum = 0;
    for (const held of this.#held.values()) sum += this.#sizeOf(held);
    for (const [oldest, held] of this.#held) {
      if (oldest === id || (this.#held.size <= entries && sum <= size)) return;
      this.#held.delete(oldest);
      sum -= this.#sizeOf(held);
    }
  }

  delete(id: string): void {
    this.#held.delete(id);
  }

  clear(): void {
    this.#held.clear();
  }

  [Symbol.iterator] = (): MapIterator<[string, Value]> => this.#held.entries();
}
