// Requests with many pictures stay in memory until the model has answered. They aren't read before there is room for them,
// so nobody can fill it; small ones never wait.

import type { IncomingMessage } from 'node:http';

const megabyte = 1024 * 1024;
const small = 2 * megabyte;
/** A single request may always fill the share of its sender. */
const [ofOne, ofAll] = [64 * megabyte, 128 * megabyte];

export function createRoom() {
  const inside = new Set<{ sender: string; size: number }>();
  const waiting = new Set<() => void>();
  const sum = (sizes: readonly { size: number }[]) => sizes.reduce((sum, { size }) => sum + size, 0);

  function fits(sender: string, size: number): boolean {
    const all = [...inside];
    return sum(all) + size <= ofAll && sum(all.filter((each) => each.sender === sender)) + size <= ofOne;
  }

  /** Resolves once the body may be read. Whoever has entered has to leave. */
  return async (sender: string, { headers }: IncomingMessage): Promise<() => void> => {
    const size = Math.min(Number(headers['content-length'] ?? ofOne), ofOne);
    if (size <= small) return () => {};
    while (!fits(sender, size))
      await new Promise<void>((resolve) => {
        waiting.add(resolve);
      });
    const place = { sender, size };
    inside.add(place);
    return () => {
      inside.delete(place);
      const next = [...waiting];
      waiting.clear();
      for (const look of next) look();
    };
  };
}
