// What this page remembers for its next start. A full or blocked storage only means that it is forgotten then.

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
export function keptFields(key: string): Record<string, unknown> {
  try {
    return Object(JSON.parse(kept(key) ?? '{}'));
  } catch {
    return {};
  }
}
