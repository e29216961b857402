// Sizes as the limits on tables count them.

/** The length in bytes of a record's JSON text as UTF-8. */
export function jsonBytes(value: unknown): number {
  return new TextEncoder().encode(JSON.stringify(value)).length;
}
