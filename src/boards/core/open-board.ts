// Which board the canvas shows, as the core knows it. Every switch makes a new record: whoever has to wait compares
// records to learn whether "the" board is still the same.

import type { Access, Autosaved, Saved } from '../board-files.ts';
import type { BoardText } from './board-text.ts';
import type { KnownFile } from './known-file.ts';

/** Where a board is kept that is no scene file of this computer. Its saves come in their turn. */
export type BoardPlace = {
  save(scene: BoardText): Promise<Saved>;
  autosave(scene: BoardText): Promise<Autosaved>;
  /** Is what hasn't been sent yet safe on this computer? Then the board may go, and no save waits for the network. */
  isKept?(): Promise<boolean>;
  /** Another board has taken its place. */
  leave?(): void;
};

/** A board of the online service. `access` follows what the service says. */
export type TeamBoard = { readonly id: string; readonly name: string; access: Access };

/** "view": only how the user looks at it has changed. */
export type News = 'view' | 'work';

export type OpenBoard = {
  /** The scene file that it is saved to; null for an untitled board. */
  path: string | null;
  /** The name of the board that it began as a copy of, as long as it has no file. */
  copyOf?: string | undefined;
  /** Absent for boards of this computer. */
  team?: TeamBoard | undefined;
  place?: BoardPlace | undefined;
  /** How that file was when it was last read or written here. */
  file?: KnownFile | undefined;
  /** When that file was last written or read, and how long it took, in milliseconds. */
  copied?: { at: number; took: number } | undefined;
  /** What that file lacks, because all of its media would have had to be copied again. */
  behind?: News | undefined;
  /** The last autosave is this board's. */
  hasAutosave?: boolean;
  /** It is about to go: whatever it costs, its file gets what it lacks. */
  isLeaving?: boolean;
  /** The page's last word on unsaved changes. */
  dirty: News | false;
  /** False until the page shows it: what the page sends before that still belongs to the last board. */
  shown: boolean;
};

let current: OpenBoard = { path: null, dirty: false, shown: true };
export const openBoard = (): OpenBoard => current;

export function switchBoard(path: string | null, known: Partial<OpenBoard> = {}): void {
  current.place?.leave?.();
  current = { path, dirty: false, shown: false, ...known };
}

/** A page tells this on every change of it, and calls each board that it has loaded clean. */
export function heardDirty(dirty: unknown): void {
  current.dirty = dirty === 'view' ? 'view' : dirty ? 'work' : false;
  // Until then the user may still be changing the last board.
  if (!dirty) current.shown = true;
}
