// The bridge object `welcome` of the Home window's own pages.

import type { LocalBoard } from '../boards/board-files.ts';
import { type BridgeObject, event, request } from './bridge.ts';

export type HomeAction = 'signin' | 'new' | 'open' | 'retry' | 'dismiss' | 'quit';

export const homeBridge = {
  action: request<[action: HomeAction], void>('board-home-action'),
  /** A sentence about the sign-in. */
  status: event<string>('board-home-status'),
  /** "list" answers the boards on this device; "open", with the id of one, whether it was opened. */
  localBoards: request<[action: 'list' | 'open', id?: string], LocalBoard[] | boolean>('local-boards'),
};

declare global {
  const welcome: BridgeObject<typeof homeBridge>;
}
