// What the host of a board and the people on it tell each other: over HTTP what is asked, over one WebSocket for each
// person what happens. Other versions of the application speak it too, so fields are only ever added.

import type { Access } from '../boards/board-files.ts';
import { type Bytes, get, post, put } from '../bridge/route.ts';
import { assetType } from '../media/media-types.ts';
import type { Change, Shared } from '../model/changes.ts';
import { isText } from '../model/reading.ts';

export const portIsTaken = 'The collaboration port is already in use by another program.';
export const protocolVersion = 3;
/** On the loopback address alone. */
export const usualPort = 43187;

/** Why a connection has ended: nobody hosts the board any more. */
export const hostEnds = 1001;

/** In bytes. */
export const largestMedium = 80 * 1024 * 1024;
export const largestMessage = 8 * 1024 * 1024;
/** Of changes, with room for what stands around them in a message. */
export const largestList = largestMessage - 1024;
/** Media go to the host in parts of this size, so that a line that breaks costs no more than one. */
export const mediumPart = 1024 * 1024;

export type Member = { id: string; board: string; name: string; role: Access };
export type HostedMedium = { id: string; name: string; type: string; extension: string; size: number };
export type StoredMedium = HostedMedium & {
  /** Something on the board shows it. */
  used: boolean;
  /** It may be removed. */
  eligible: boolean;
};

/** The whole board, as the host has it. */
export type BoardView = { id: string; name: string; revision: number; scene: Shared; assets: HostedMedium[] };

/** What is asked over HTTP, in the form of every routes.ts. */
export const hostRoutes = {
  /** For the user of the host's own computer alone, as is `stop`. */
  create: post('/create')<{ body: { name: string; user: string }; answer: { board: string; token: string } }>(),
  stop: post('/stop')<{ answer: { ok: true } }>(),
  /** An invitation counts once. `guest` is the same for whoever has never heard the answer. */
  redeem: post('/redeem', 'again')<{
    body: { invite: string; name: string; guest: string };
    answer: { board: string; token: string };
  }>(),
  board: get('/board')<{ answer: BoardView & { member: Member } }>(),
  invite: post('/invite')<{ body: { role: string }; answer: { invite: string } }>(),
  /** Everybody who may come to the board. Older hosts don't say. */
  people: get('/people')<{ answer: Pick<Member, 'id' | 'name' | 'role'>[] }>(),
  storage: get('/storage')<{ answer: StoredMedium[] }>(),
  cleanup: post('/cleanup')<{ body: { ids: readonly string[] }; answer: { removed: number } }>(),
  medium: get('/assets/:medium')<{ answer: Bytes }>(),
  /** For older hosts, which take whole files alone. */
  sendMedium: put('/assets/:medium', 'waits')<{ body: Bytes; answer: { ok: true } }>(),
  sendPart: put('/assets/:medium/:from', 'waits')<{ body: Bytes; answer: { ok: true; received: number } }>(),
};

/** What everybody is to hear of an edit. The sender alone hears of one that the board has no room for. */
export type Edited = { revision: number; changes: readonly Change[]; refusal?: string; isPassing?: true };

export type HostMessage =
  /**
   * Once, when the connection has opened. As long as `run` stays the same, the host carries out no list twice: whoever has
   * lost the line sends again what may not have arrived. Older hosts don't say.
   */
  | ({ type: 'snapshot'; member: Member; run?: string } & BoardView)
  /**
   * To everybody, the sender included: `id` is the sender's. Words in `changes` are as the host has merged them. With a
   * `refusal`, the edit has changed nothing, and only the sender hears of it. With `isPassing`, it may come again: the host
   * has no room just now.
   */
  | ({ type: 'edit'; id: string; actor: string } & Edited)
  /** Media that the host no longer has. Whoever puts one of them back on the board has to send it again. */
  | { type: 'removed'; ids: string[] }
  | { type: 'presence'; people: Pick<Member, 'id' | 'name' | 'role'>[] }
  | { type: 'cursor'; id: string; name: string; x: number; y: number }
  | { type: 'error'; error: string };

/** Boards and media are named by it in addresses and paths. */
export const isId = (value: unknown): value is string => isText(value) && /^[A-Za-z0-9-]{1,100}$/.test(value);

export const mediumTypes = ['image', 'video', 'audio', 'pdf'] as const;

/** Does a host take files with this extension? */
export const isHostable = (extension: unknown): extension is string =>
  isText(extension) &&
  extension === extension.toLowerCase() &&
  (mediumTypes as readonly unknown[]).includes(assetType(extension));
