// Refuses what the assistant asked for, in a sentence that the user and the model both read.

export class Refusal extends Error {
  /** By which the program tells refusals apart, such as "NEEDS_DESTINATION". */
  readonly code: string;
  /** In the manner of HTTP, where one belongs to the refusal. */
  readonly status?: number;

  constructor(message: string, code: string, status?: number) {
    super(message);
    this.code = code;
    if (status) this.status = status;
  }
}
