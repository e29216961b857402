// Which board the canvas shows, as the core knows it. Every switch makes a new record: whoever has to wait compares
// records to learn whether "the" board is still the same.

export type OpenBoard = {
  /** The scene file that it is saved to; null for an untitled board. */
  path: string | null;
  /** How that file was when it was last read or written here. */
  version?: string;
  /** The page's last word on unsaved changes. */
  dirty: boolean;
  /** False until the page shows it: what the page sends before that still belongs to the last board. */
  shown: boolean;
};

let current: OpenBoard = { path: null, dirty: false, shown: true };
export const openBoard = (): OpenBoard => current;

export function switchBoard(path: string | null, { version, dirty = false }: Partial<OpenBoard> = {}): void {
  current = { path, dirty, shown: false, ...(version && { version }) };
}

/** A page tells this after it has loaded a board, and whenever it changes. */
export function heardDirty(dirty: unknown): void {
  current.dirty = Boolean(dirty);
  current.shown = true;
}
