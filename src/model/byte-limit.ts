/** A limit as a sentence says it, such as "2 GB" or "128 KB". */
export function byteLimit(bytes: number): string {
  const [power, unit] = bytes >= 2 ** 30 ? [30, 'GB'] : bytes >= 2 ** 20 ? [20, 'MB'] : [10, 'KB'];
  return `${bytes / 2 ** power} ${unit}`;
}
