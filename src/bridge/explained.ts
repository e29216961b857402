// A failure of which whoever asked over a bridge learns more than a sentence. No other error passes its fields on: those of
// files have a `code`, too, and name paths.

export type Explanation = {
  /** In the manner of HTTP. */
  readonly status?: number;
  /** By which the program tells such failures apart. */
  readonly code?: string;
  /** What is shown of it, where that is more than the sentence. */
  readonly failure?: object;
};

export class Explained extends Error implements Explanation {
  declare readonly status?: number;
  declare readonly code?: string;
  declare readonly failure?: object;

  constructor(message: string, explanation: Explanation) {
    super(message);
    Object.assign(this, explanation);
  }
}
