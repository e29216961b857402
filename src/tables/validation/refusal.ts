// How invalid table data is refused, and the small questions that reading it asks. A refusal names the place
// and what to do there; the assistant reads these sentences too, and corrects itself by them.

import { isText } from '../../model/reading.ts';

export class TableValidationError extends Error {
  readonly code = 'INVALID_TABLE';
  /** In the manner of HTTP: 400 for invalid data, 403 for what the member may not do. */
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

export function refuse(location: string, property?: string, reason = unnamedFault): never {
  throw new TableValidationError(400, `${property ? `${location}.${property}` : location}: ${reason}`);
}
const unnamedFault = 'Invalid value. Check the field type, valid IDs and supported values.';

/** Text that says something: not only white space. */
export function isFilled(value: unknown, longest: number): value is string {
  return isText(value, longest) && value.trim() !== '';
}

/** A list of at most `longest` different entries, each of them accepted. */
export function isSet<Entry>(
  value: unknown,
  longest: number,
  accept: (entry: unknown) => entry is Entry,
): value is readonly Entry[] {
  if (!Array.isArray(value) || value.length > longest) return false;
  for (let index = 0; index < value.length; index++)
    if (!accept(value[index]) || (index > 0 && value.indexOf(value[index]) < index)) return false;
  return true;
}
