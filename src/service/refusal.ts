// What the service doesn't do, with the sentence that the user reads. Statuses that the application acts on: 401 signs
// the user out, 503 offers the offline copy of a board, 409 tells that somebody was faster.

export class Refusal extends Error {
  readonly status: number;
  /** The field of a form that it is about. */
  readonly about: string | undefined;

  constructor(status: number, sentence: string, { about, ...options }: ErrorOptions & { about?: string } = {}) {
    super(sentence, options);
    this.status = status;
    this.about = about;
  }
}

/** Status and sentence of any failure. */
export function refusalOf(error: unknown): Refusal {
  if (error instanceof Refusal) return error;
  const { code = '', status = 0, message } = Object(error) as NodeJS.ErrnoException & { status?: number };
  // The rules that the application has as well refuse with a status of their own.
  if (status >= 400 && status < 500) return new Refusal(status, message, { cause: error });
  if (isDiskFull(error)) return new Refusal(503, 'The disk of the online service is full.', { cause: error });
  if (code.startsWith('SQLITE_BUSY') || code.startsWith('SQLITE_LOCKED'))
    return new Refusal(503, 'The online service is busy. Try again in a moment.', { cause: error });
  return new Refusal(500, 'Something went wrong in the online service. Try again in a moment.', { cause: error });
}

export function isDiskFull(error: unknown): boolean {
  const { code = '' } = Object(error) as NodeJS.ErrnoException;
  return code === 'ENOSPC' || code === 'EDQUOT' || code === 'SQLITE_FULL';
}
