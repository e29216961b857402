// What pages ask about calls, and the bridge objects of the windows that show one.

import { actions, event, filePath, request, send } from '../bridge/bridge.ts';
import type { SharedPicture } from '../bridge/shared-picture.ts';
import { chatMembers } from '../chat/bridge.ts';
import type { Unsent } from '../chat/snapshot.ts';
import { peopleMembers } from '../people/bridge.ts';
import type { CallServer, DirectCall, SeatNews } from './calls.ts';

/** In every window from which calls begin. */
export const callMembers = {
  /** Joins the call of the open team board, in a window of its own. */
  openCall: request<[boardId: string], true>('board-call-open'),
  openDirectCall: request<[conversationId: string], void>('direct-call-open'),
  /** The chat of a board stands in its call's window as long as there is one. `unsent` is what was left there. */
  onCallChat: event<{ active: boolean; boardId: string; unsent?: Unsent | undefined }>('call-chat-location'),
};

export type Connection = {
  readonly boardId: string;
  readonly clientId: string;
  /** Of the board. */
  readonly name: string;
  /** Of the meeting: `isDirect` tells how to connect. */
  readonly token: string;
  /** May end the call for everybody. */
  readonly canEnd: boolean;
  readonly servers: readonly CallServer[];
};
/** A screen or a window that may be shown to the others; its picture is a data address. */
export type Source = { readonly id: string; readonly name: string; readonly thumbnail: string };
export type Device = 'audio' | 'video';

/** What any page with a meeting asks. */
export type MeetingActions = {
  heartbeat(): unknown;
  /** To the page with that seat. */
  signal(data: { to: string; signal: object }): unknown;
};

export type CallActions = MeetingActions & {
  bootstrap(): Connection;
  /** For everybody. */
  end(): boolean;
  leave(): boolean;
  fullscreen(data: boolean): boolean;
  minimize(): boolean;
  /** From then on the page may use it. */
  media(data: Device): boolean;
  sources(): Source[];
  share(data: string): boolean;
  /** Begins to look at what was chosen. */
  capture(): boolean;
  /** The next picture of it, or nothing when it stays as it is. */
  picture(): SharedPicture | undefined;
  'stop-capture'(): boolean;
};

export type DirectConnection = { readonly call: DirectCall; readonly clientId: string; readonly callSounds: boolean };
export type DirectCallActions = MeetingActions & {
  bootstrap(): DirectConnection;
  status(): DirectCall & { callSounds: boolean };
  media(): undefined;
  accept(): { call: DirectCall };
  join(): { token: string; servers: CallServer[] };
  decline(): undefined;
  cancel(): undefined;
  end(): undefined;
  close(): undefined;
};

const news = event<SeatNews>('call-news');

export const callBridge = {
  action: actions<CallActions>('call-action'),
  onNews: news,
  onFullscreen: event<boolean>('call-fullscreen'),
};

export const directCallBridge = {
  action: actions<DirectCallActions>('direct-call-action'),
  onNews: news,
};

/** The `board` of a call's window: what the chat beside the tiles needs. */
export const callChatBridge = {
  ...chatMembers,
  ...peopleMembers,
  /** For the case that the window closes. */
  keepUnsent: send<[unsent: Unsent]>('call-chat-unsent'),
  openLink: request<[address: string], void>('open-link'),
  copyChatImage: request<[address: string], true>('chat-copy-image'),
  filePath: filePath(),
};
