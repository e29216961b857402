// How much of a media file goes into one answer. Players ask for all that is left of it, and often go elsewhere after
// the first bytes.

/** In bytes: so that ten playing videos leave room for everything else. */
const longest = 2 * 1024 * 1024;
/** After a seek. A player that leaves in the middle of an answer has to connect anew, which takes longer. */
const shortest = 32 * 1024;

/** Cuts ranges short, for each file by itself; the player asks for the next part when it needs it. */
export function pacing(): (path: string, range: string) => string {
  /** Where the last answer for a file ended, and how long it could be. */
  const last = new Map<string, { next: number; length: number }>();
  return (path, range) => {
    const [, first, end] = /^bytes=(\d+)-(\d*)$/.exec(range) ?? [];
    // Who says where it ends waits until all of it is there, as the reader of PDFs does.
    if (first === undefined || end) return range;
    const from = Number(first);
    const before = last.get(path);
    const length = before?.next !== from ? shortest : Math.min(longest, before.length * 4);
    const to = from + length - 1;
    last.set(path, { next: to + 1, length });
    return `bytes=${from}-${to}`;
  };
}
