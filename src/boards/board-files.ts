// What the core and its pages tell each other about boards that are opened, saved and recovered, and about media
// that come in.

import type { Asset, Scene } from '../model/scene.ts';

/** A board of the library "My boards" on this computer. */
export type LocalBoard = { id: string; name: string /** Milliseconds. */; updatedAt: number; storage: 'local' };

/** A board of the account's workspace. */
export type RecentBoard = { id: string; name: string };

/** A recovery copy. `id` is its file name; pages never see where it lies. */
export type Recovery = { id: string; name: string /** Milliseconds. */; modified: number };

/** What somebody may do on a board. Members who only edit what is assigned to them count as viewers here. */
export type Access = 'owner' | 'editor' | 'viewer';

/** A board handed to the page to take the place of the one it shows. */
export type BoardLoad = {
  scene: Scene;
  assets: Asset[];
  name: string;
  /** The scene comes without its drawings, which the page then fetches by this name. */
  drawings?: string;
  /** It is saved where it came from, without a question. */
  hasPlace?: true;
  /** "local": opened as a copy of its own, so that nothing online is touched. */
  /** "newer": it has changes that its file lacks. */
  recovery?: 'resume' | 'local' | 'completed' | 'server' | 'newer';
} & (
  | { cloud?: false; boardId?: string }
  | { cloud: true; boardId: string; access: Access; liveCanvas?: true; canvasRevision?: number }
);

/** Where a board that has no file yet is to be saved. */
export type SaveChoice = { name: string; destination: 'local' | 'cloud'; accountId?: string };
export type SaveOptions =
  { needsName: false } | { needsName: true; cloud: boolean; accountId?: string; workspace: string };

export type Saved =
  /** `homeSaved`: the file belongs to the library that Home shows. `moved`: the board had another one until now. */
  | { path: string; name: string; homeSaved: boolean; moved?: true }
  | { name: string; cloud: true; live?: true; opened?: BoardLoad };
/** Drawings that follow each other: their place in the last autosave, or how many bytes of their text come along. */
export type SentDrawings = { last: number } | { bytes: number };
export type Autosaved =
  /** `again`: the file lacks what only the recovery copy has so far, and may be written in so many milliseconds. */
  { path: string | null; again?: number } | { cloud: true; name?: string; live?: true; viewer?: true };

/** What the core tells the canvas to do. A name is that of a button. */
export type Command =
  | 'new'
  | 'open'
  | 'save'
  | 'saveAs'
  | 'import'
  | 'undo'
  | 'redo'
  | 'focus'
  | 'fit'
  | { type: 'board-opening' }
  | { type: 'board-opening-failed' }
  /** Another program has written over this medium before anything had kept it. */
  | { type: 'media-overwritten'; value: string }
  /** What has just made way, or would have been lost, is a recovery copy of this name now. */
  | { type: 'board-kept'; value: string }
  | { type: 'cloud-board'; value: BoardLoad };
