// Waits until a check holds. A busy computer may take its time.

import { vi } from 'vitest';

export const soon = <T>(check: () => T | Promise<T>): Promise<T> =>
  vi.waitFor(check, { timeout: 20_000, interval: 20 }) as Promise<T>;
