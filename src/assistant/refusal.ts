// Refuses what the assistant asked for, in a sentence that the user and the model both read.

import { Explained } from '../bridge/explained.ts';

export class Refusal extends Explained {
  /** Such as "NEEDS_DESTINATION". */
  declare readonly code: string;

  constructor(message: string, code: string, status?: number) {
    super(message, { code, ...(status && { status }) });
  }
}
