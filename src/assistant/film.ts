// What a page that nobody sees finds out about a film, for the core.

/** A picture as a data URL, and the second of the film that it shows. */
export type Still = { time: number; url: string };

export type ReadFilm = {
  /** In seconds. */
  duration: number;
  width: number;
  height: number;
  frames: Still[];
  /** All of them on one sheet, with their times. */
  url: string;
};
