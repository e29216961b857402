// How much of a file goes over the line at once. What is on its way stands before everything that comes after it, such as
// the words that somebody has just written. So it is never more than passes in a moment, however slow the line is.

/** In milliseconds, beyond what even a small piece takes. */
const moment = 400;
/** In bytes. */
const [smallest, largest] = [16 * 1024, 4 * 1024 * 1024];
/** After so many pieces a small one shows anew how long the way is: others may have come to the line, or left it. */
const lookEvery = 16;

export class Pace {
  /** In bytes: what to send or ask for next. */
  piece = smallest;
  /** In bytes: what passes in a moment. */
  #size = smallest;
  /** In milliseconds: what can't be had faster. Far away, or from a busy service, that may be seconds. */
  #least = Infinity;
  #count = 0;

  /** Sends the first piece of these bytes, which `choose` answers anew for each line. Answers how long it was. */
  async pass(bytes: Uint8Array, send: (choose: () => Uint8Array) => Promise<unknown>): Promise<number> {
    let [piece, begun] = [bytes, 0];
    await send(() => {
      if (begun) this.lost();
      begun = performance.now();
      return (piece = bytes.subarray(0, this.piece));
    });
    this.took(performance.now() - begun, piece.length);
    return piece.length;
  }

  /** A piece of that size has taken so long. */
  took(time: number, size: number): void {
    if (size <= smallest || time < this.#least) this.#least = time;
    // Where a small piece takes ten seconds, one that takes no longer says that the line has room for more.
    const isQuick = size > smallest && time <= this.#least + moment / 2;
    const next = size * (isQuick ? 2 : Math.min(2, (this.#least + moment) / time));
    // The end of a file says little of what else could have gone.
    if (size >= this.#size || next <= size) this.#size = Math.round(Math.min(largest, Math.max(smallest, next)));
    this.piece = ++this.#count % lookEvery ? this.#size : smallest;
  }

  /** Nobody has answered. The next line may be a slower one. */
  lost(): void {
    this.piece = this.#size = smallest;
  }
}
