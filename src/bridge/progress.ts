// What an import tells of itself while it works.

export type ImportProgress = {
  readonly stage: string;
  /** In bytes. `total` is 0 while nobody knows it; both are missing where nothing is counted. */
  readonly loaded?: number;
  readonly total?: number;
  /** The link that the stage is about. */
  readonly source?: string;
};
export type OnProgress = (progress: ImportProgress) => void;
