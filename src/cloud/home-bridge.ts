// The bridge objects of the Home window: `welcome` for its own pages, and `desk` for what the application adds to the
// online service's.

import type { LocalBoard } from '../boards/board-files.ts';
import { type BridgeObject, event, request } from '../bridge/bridge.ts';
import { updateMembers } from '../updates/bridge.ts';

export type HomeAction = 'signin' | 'new' | 'open' | 'retry' | 'dismiss' | 'quit';

/** "list" answers the boards on this device; "open", with the id of one, whether it was opened. */
const localBoards = request<[action: 'list' | 'open', id?: string], LocalBoard[] | boolean>('local-boards');

export const homeBridge = {
  action: request<[action: HomeAction], void>('board-home-action'),
  /** A sentence about the sign-in, or why Home could not load. */
  status: event<string>('board-home-status'),
  localBoards,
};

/** `current` is the id of the one that is signed in. */
export type Accounts = { accounts: { id: string; name: string; email: string }[]; current?: string };

export const sitePageBridge = {
  /** Only "list" answers something; "switch" needs the id of an account. */
  accounts: request<[action: 'list' | 'switch' | 'add' | 'logout', id?: string], Accounts | undefined>('home-accounts'),
  localBoards,
  ...updateMembers,
};

declare global {
  const welcome: BridgeObject<typeof homeBridge>;
  const desk: BridgeObject<typeof sitePageBridge>;
}
