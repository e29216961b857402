// What this page remembers for its next start. A full or blocked storage only means that it is forgotten then.

import { readJson } from '../model/reading.ts';

export function keep(key: string, value: string): void {
  try {
    localStorage.setItem(key, value);
  } catch {}
}

export function kept(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

/** What was kept as JSON, in whatever form an earlier version wrote it; without fields if it can't be read. */
export const keptFields = (key: string): Record<string, unknown> => Object(readJson(kept(key)));
