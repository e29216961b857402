// How much of a file goes over the line at once. What is on its way stands before everything that comes after it, such as
// the words that somebody has just written. So it is never more than passes in a moment, however slow the line is.

/** In milliseconds, beyond what even a small piece takes. */
const moment = 400;
/** In milliseconds: the way to a satellite and back. What takes longer than that has had to wait for others. */
const longestWay = 700;
/** In bytes. */
const [smallest, largest] = [16 * 1024, 4 * 1024 * 1024];

export class Pace {
  /** In bytes: what to send or ask for next. */
  piece = smallest;
  /** In milliseconds: what can't be had faster. */
  #least = longestWay;

  /** A piece of that size has taken so long. */
  took(time: number, size: number): void {
    if (size <= smallest || time < this.#least) this.#least = Math.min(time, longestWay);
    const next = size * Math.min(2, (this.#least + moment) / Math.max(1, time));
    // The end of a file says little of what else could have gone.
    if (size < this.piece && next > size) return;
    this.piece = Math.round(Math.min(largest, Math.max(smallest, next)));
  }
}
