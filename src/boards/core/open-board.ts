// Which board the canvas shows, as the core knows it. Every switch makes a new record: whoever has to wait compares
// records to learn whether "the" board is still the same.

import type { Access, Autosaved, Saved } from '../board-files.ts';
import type { BoardText } from './board-text.ts';
import type { KnownFile } from './known-file.ts';
import { lacks, type News, newOpening, nextRevision, type Revisions } from './revisions.ts';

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

export type OpenBoard = {
  /** The scene file that it is saved to; null for an untitled board. */
  path: string | null;
  /** The name of the board that it began as a copy of, or that somebody else hosts, as long as it has no file. */
  copyOf?: string | undefined;
  /** Absent for boards of this computer. */
  team?: TeamBoard | undefined;
  place?: BoardPlace | undefined;
  /** How that file was when it was last read or written here. */
  file?: KnownFile | undefined;
  /** When that file was last written or read, and how long it took, in milliseconds. */
  copied?: { at: number; took: number } | undefined;
  /** All of it that has come here: what was in the archive that it was opened from, and what the page has sent since. */
  revisions: Revisions;
  /** The last of these that the recovery copy has; 0 when that isn't this board's. */
  copy: number;
  /** It is about to go: whatever it costs, its file gets what it lacks. */
  isLeaving?: boolean;
  /** The page's last word on unsaved changes. */
  dirty: News | false;
  /** False until the page shows it: what the page sends before that still belongs to the last board. */
  shown: boolean;
};

const opened = (path: string | null, { revisions, ...known }: Partial<OpenBoard> = {}): OpenBoard => ({
  ...{ path, dirty: false, shown: false, copy: 0, ...known },
  revisions: { ...revisions, [newOpening()]: 0 },
});

let current = opened(null, { shown: true });
export const openBoard = (): OpenBoard => current;

/** `revisions` are those of the archive that it comes from. */
export function switchBoard(path: string | null, known?: Partial<OpenBoard>): void {
  current.place?.leave?.();
  current = opened(path, known);
}

/** The name of this time that the board is open. */
export const openingOf = ({ revisions }: OpenBoard): string => Object.keys(revisions).at(-1)!;

const withNews = ({ revisions }: OpenBoard, opening: string, news: News): Revisions => ({
  ...revisions,
  [opening]: nextRevision(revisions[opening]!, news),
});

/** The page has sent what is new. Answers which revision it is. */
export function takeNews(board: OpenBoard, news: News): number {
  const opening = openingOf(board);
  board.revisions = withNews(board, opening, news);
  return board.revisions[opening]!;
}

/** What an archive must have to hold all that is on the board now, also what the page hasn't sent yet. */
export const allOf = (board: OpenBoard): Revisions =>
  board.dirty ? withNews(board, openingOf(board), board.dirty) : board.revisions;

/** What the board's own file lacks: all of its media may have had to be copied again for it. */
export const behind = ({ path, file, revisions }: OpenBoard): News | undefined =>
  path ? lacks(file?.has, revisions) : undefined;

/** A page tells this on every change of it, and calls each board that it has loaded clean. */
export function heardDirty(dirty: unknown): void {
  current.dirty = dirty === 'view' ? 'view' : dirty ? 'work' : false;
  // Until then the user may still be changing the last board.
  if (!dirty) current.shown = true;
}
