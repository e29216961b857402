/** Lets the oldest entries go until few enough are left, and small enough together. The newest one always stays. */
export function keepLatest<Key, Value>(
  kept: Map<Key, Value>,
  most: { entries: number; size: number },
  sizeOf: (value: Value) => number,
): void {
  let size = 0;
  for (const each of kept.values()) size += sizeOf(each);
  for (const [oldest, each] of kept) {
    if (kept.size === 1 || (kept.size <= most.entries && size <= most.size)) return;
    kept.delete(oldest);
    size -= sizeOf(each);
  }
}
