// How the lower parts of a page reach the higher ones: the lower announces, whoever cares listens.
// Listeners run in the order in which they were added, lower parts first.

type Announcement<T> = {
  tell(news: T): void;
  /** Answers the way to stop listening. */
  hear(listener: (news: T) => void): () => void;
};

export function announcement<T = void>(): Announcement<T> {
  const listeners = new Set<(news: T) => void>();
  return {
    tell(news) {
      for (const listener of listeners) {
        try {
          listener(news);
        } catch (error) {
          // One broken listener must not keep the rest of the page from following the board.
          reportError(error);
        }
      }
    },
    hear(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

/** Hears several announcements, whatever each of them tells. */
export function hearAll(all: readonly { hear(listener: () => void): unknown }[], listener: () => void): void {
  for (const news of all) news.hear(listener);
}

/** A list that a lower module asks and higher ones add to. Adding answers the way to take it out again. */
export type OpenList<T> = Iterable<T> & { add(entry: T): () => void };

export function openList<T>(): OpenList<T> {
  const entries = new Set<T>();
  return {
    add(entry) {
      entries.add(entry);
      return () => entries.delete(entry);
    },
    [Symbol.iterator]: () => entries[Symbol.iterator](),
  };
}
