// Work that would be slower all at once, such as reading hundreds of pictures.

export type Lanes = {
  <T>(work: () => Promise<T>): Promise<T>;
  /** Does somebody wait for his turn? */
  isAwaited(): boolean;
};

/** Runs `count` jobs at a time; the others wait for their turn. */
export function lanesOf(count: number): Lanes {
  const waiting: (() => void)[] = [];
  let free = count;
  const run = async <T>(work: () => Promise<T>): Promise<T> => {
    if (free) free--;
    else await new Promise<void>((resolve) => waiting.push(resolve));
    try {
      return await work();
    } finally {
      const next = waiting.shift();
      if (next) next();
      else free++;
    }
  };
  return Object.assign(run, { isAwaited: () => waiting.length > 0 });
}
