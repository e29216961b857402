// The bridge objects of the Home window: `welcome` for its own pages, and `desk` for what the application adds to the
// online service's.

import type { LocalBoard } from '../boards/board-files.ts';
import { actions, type BridgeObject, event, request } from '../bridge/bridge.ts';
import { updateMembers } from '../updates/bridge.ts';

export type HomeAction = 'signin' | 'new' | 'open' | 'retry' | 'dismiss' | 'quit';

/** Whose service a sign-in leads to: no `name` is the one of this computer. `last` is the team that was left for it. */
export type Team = { name: string; last: string };
/** Each answers how things stand then. */
export type TeamActions = {
  look(): Team;
  /** Goes where the link of an invitation leads, or the address of a team. */
  join(link: string): Team;
  leave(): Team;
  /** To the team that was left. */
  return(): Team;
  /** Puts the address of the page that waits in the browser on the clipboard. */
  copyPage(): Team;
};

/** "list" answers the boards on this device; "open", with the id of one, whether it was opened. */
const localBoards = request<[action: 'list' | 'open', id?: string], LocalBoard[] | boolean>('local-boards');

export const homeBridge = {
  action: request<[action: HomeAction], void>('board-home-action'),
  /** A sentence about the sign-in, or why Home could not load. */
  status: event<string>('board-home-status'),
  /** The code in that sentence, while a page in the browser waits for it. */
  code: event<string>('board-home-code'),
  team: actions<TeamActions>('board-home-team', 'team'),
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
