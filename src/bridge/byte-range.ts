// The Range header of a media request. Only one range is served; anything else can't be satisfied.

/** The first and the last byte, both included. */
type ByteRange = { start: number; end: number };

/** Answers undefined for the whole file and null for a range that can't be satisfied. */
export function byteRange(header: string | null | undefined, size: number): ByteRange | null | undefined {
  if (!header) return undefined;
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(header) ?? [];
  if (!first && !last) return null;
  const start = first ? Number(first) : Math.max(0, size - Number(last));
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1;
  return start < size && end >= start ? { start, end } : null;
}
