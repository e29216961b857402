// What the windows that show the chat have in their bridge objects. All of them call that object `board`.

import { actions, event, request } from '../bridge/bridge.ts';
import type { ShownInbox } from './conversations.ts';
import type { GifSearch } from './gifs.ts';
import type { LinkPreview } from './link-preview.ts';
import type { Gif } from './messages.ts';
import type { BoardChatActions, ChatEvent, ChatProgress, ConversationActions, DirectEvent } from './requests.ts';
import type { Unsent } from './snapshot.ts';

export const chatMembers = {
  chat: actions<BoardChatActions>('board-chat', 'Unknown chat action.'),
  onChatEvent: event<ChatEvent>('board-chat-event'),
  onChatProgress: event<ChatProgress>('board-chat-progress'),
  /** `get` answers nothing when there is no preview in time; `id` is the page's own for one card. */
  chatPreview: request<
    | [action: 'get', data: { id: string; url: string }]
    | [action: 'cancel', data: { id?: string }]
    | [action: 'open', data: { url: string }],
    LinkPreview | undefined
  >('chat-preview'),
  /** A dozen GIFs at GIPHY. */
  findGifs: request<[search: GifSearch], Gif[]>('find-gifs'),
};

/** Not in the window of a board's call. */
export const directMembers = {
  direct: actions<ConversationActions>('direct-chat', 'Unknown messaging action.'),
  onDirectEvent: event<DirectEvent>('direct-chat-event'),
  onDirectInbox: event<ShownInbox>('direct-inbox'),
};

/** For the page of the board, which keeps it through the end of the application. */
export const unsentMembers = {
  /** What is half written in another window; null once that has closed. */
  onUnsentElsewhere: event<{ window: 'chat' | 'call'; unsent: Unsent | null }>('chat-unsent-elsewhere'),
};
