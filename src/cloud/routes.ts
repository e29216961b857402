// What the online service answers about accounts and boards. Every subject has such a list of its routes: where each is,
// what is sent there and what is answered. A row arrives together with its handler in src/<subject>/service, which `on`
// registers; the application calls it with `ask`.

import type { Access } from '../boards/board-files.ts';
import { type Bytes, type Done, get, post, put, remove } from '../bridge/route.ts';
import type { Change, Shared } from '../model/changes.ts';

export type Identity = {
  user: {
    id: string;
    name: string;
    display_name: string;
    email: string;
    avatar: string;
    role: 'owner' | 'member';
    isTest: boolean;
    isWorkspaceOwner: boolean;
  };
  isWorkspaceOwner: boolean;
  canCreateBoards: boolean;
  team: { name: string };
  /** Where others reach the service. */
  address: string;
};

export type Profile = {
  id: string;
  name: string;
  /** A data URL; empty without a picture. */
  avatar: string;
  email: string;
  website: string;
  /** JSON text of names and addresses. */
  socials: string;
};

/** What a member may change of himself; what is left out stays. */
export type ProfileFields = Partial<Omit<Profile, 'id'>>;

export const accountRoutes = {
  startPairing: post('/auth/desktop/start')<{ answer: { id: string; displayCode: string; verifier: string } }>(),
  /** Without `token` until the sign-in has been confirmed in the browser. */
  pollPairing: post('/auth/desktop/poll')<{ body: { id: string; verifier: string }; answer: { token?: string } }>(),
  /** Whether an account can be made with the code of an invitation. */
  invitation: get('/api/invitation')<{ query: { code?: string }; answer: { isOpen: boolean } }>(),
  /** Ends the session of the token that it comes with. */
  signOut: remove('/api/session')<{ answer: Done }>(),
  me: get('/api/me')<{ answer: Identity }>(),
  profile: get('/api/profile')<{ answer: { profile: Profile } }>(),
  changeProfile: put('/api/profile', 'in turn')<{ body: ProfileFields; answer: Done }>(),
};

export type Visibility = 'private' | 'team';

export type { Access };

/** `owner` is the name of somebody else. */
export type ListedBoard = { id: string; name: string; visibility: Visibility; access: Access; owner?: string };

export type BoardView = 'mine' | 'team' | 'invited';

export const boardRoutes = {
  /** The one visited last comes first. */
  boards: get('/api/boards')<{ query: { view?: BoardView; q?: string }; answer: { boards: ListedBoard[] } }>(),
  /** With the same `operationId` there is one board, however often it is asked for; it has the name that came last. */
  createBoard: post('/api/boards', 'named')<{
    body: { name: string; visibility: Visibility; operationId?: string };
    answer: { board: { id: string } };
  }>(),
  board: get('/api/boards/:board')<{
    answer: { board: { id: string; name: string; access: Access; owner_id: string } };
  }>(),
  visit: post('/api/boards/:board/visit')<{ answer: Done }>(),
  /** The archive as it was uploaded, with `X-Scene-Revision`; status 204 while there is none. */
  scene: get('/api/boards/:board/scene')<{ answer: Bytes }>(),
};

/** One line of JSON for each event; see src/service/streams.ts. */
export const eventRoutes = {
  /** Of a place where people meet: `:kind` is "boards" or "conversations". */
  place: get('/api/:kind/:place/chat/events', 'fails')<{ answer: Bytes }>(),
  /** What a seat in a call hears of the others; `after` is the number of the last signal that came. */
  seat: get('/api/call-seats/:seat/events', 'fails')<{ query: { after?: string }; answer: Bytes }>(),
  /** What the caller has to read anew, wherever it happened. */
  account: get('/api/events', 'fails')<{ answer: Bytes }>(),
};

/** A file on a live board; the extension has its dot. */
export type BoardMedium = { id: string; name: string; extension: string; size: number };

export const boardMediaRoutes = {
  /** `ready` when the bytes needn't be sent. */
  declare: post('/api/boards/:board/canvas/assets', 'again')<{ body: BoardMedium; answer: { ready: boolean } }>(),
  medium: get('/api/boards/:board/canvas/assets/:medium')<{ answer: Bytes }>(),
};

/**
 * What the service says of a live board: all of it, or what is new since a revision. Of the media it names those that
 * came with this and whose bytes it has.
 */
export type LiveState = {
  revision: number;
  access: Access;
  assets: BoardMedium[];
  /** Those that somebody is still sending. */
  arriving: BoardMedium[];
  /** The service has gone back to a copy from before the revision that the caller has. */
  isOlder?: true;
} & ({ scene: Shared } | { since: number; changes: readonly Change[] });

export type LiveAnswer =
  /** The board is still kept as an archive. */
  { initialized: false; access: Access } | { unchanged: true; access: Access } | ({ initialized: true } & LiveState);

/** Why a list of changes is refused for good. */
export const boardIsFull = 'This board is full. Your last change has been taken back.';

/**
 * Whoever names the revision that he has as `since` gets only what is new, where the service still knows it. Whoever opens the
 * board says which one his copy `had`.
 */
export const liveRoutes = {
  live: get('/api/boards/:board/canvas')<{
    query: { revision?: string; since?: string; had?: string };
    answer: LiveAnswer;
  }>(),
  /** Makes a live board of an archive; `archiveRevision` is 0 for a new board. */
  goLive: post('/api/boards/:board/canvas/init', 'again')<{
    body: { scene: unknown; archiveRevision: number };
    answer: LiveAnswer;
  }>(),
  /** A list of changes counts once, however often it comes. */
  change: post('/api/boards/:board/canvas/ops', 'again')<{
    body: { id: string; changes: readonly Change[]; since?: number };
    answer: LiveAnswer;
  }>(),
};

export const uploadRoutes = {
  /** Further fields belong to the kind. */
  startUpload: post('/api/media-uploads')<{
    body: { kind: string; target: string; size: number } & Record<string, unknown>;
    answer: { id: string; partSize: number; inPieces?: boolean };
  }>(),
  /** Parts count from 1; all but the last have the size that was answered. */
  uploadPart: put('/api/media-uploads/:upload/:part', 'waits')<{ body: Bytes; answer: Done }>(),
  /** With `inPieces` a part may also come in several calls, one after the other; `:from` is the byte at which one begins. */
  uploadPiece: put('/api/media-uploads/:upload/:part/:from', 'waits')<{ body: Bytes; answer: Done }>(),
  /** Answers what the kind says. */
  completeUpload: post('/api/media-uploads/:upload/complete', 'waits')<{ answer: Record<string, unknown> }>(),
  cancelUpload: remove('/api/media-uploads/:upload', 'waits')<{ answer: Done }>(),
};

export const usageRoutes = {
  alerts: get('/api/admin/usage/alerts')<{ answer: { alerts: { id: string; message: string }[] } }>(),
};
