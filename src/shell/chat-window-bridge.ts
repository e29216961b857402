// The bridge object `board` of the chat's own window: what the chat uses of the canvas page's, and the way back.

import type { ChatSnapshot } from '../chat/snapshot.ts';
import { boardBridge } from './board-bridge.ts';
import { event, request } from './bridge.ts';

const { chat, onChatEvent, onChatProgress, chatPreview, direct, onDirectEvent, onDirectInbox } = boardBridge;
const { copyChatImage, openLink, boardLink, cloudHome, filePath, theme } = boardBridge;

export const chatWindowBridge = {
  ...{ chat, onChatEvent, onChatProgress, chatPreview, direct, onDirectEvent, onDirectInbox },
  ...{ copyChatImage, openLink, boardLink, cloudHome, filePath, theme },
  /**
   * "bootstrap" answers what the canvas has handed over, "state" keeps what there is now, "dock" goes back with it. "pin"
   * toggles whether the window is kept on top; that and "pin-state" answer whether it is.
   */
  chatWindow: request<
    [action: 'bootstrap' | 'state' | 'dock' | 'pin' | 'pin-state', snapshot?: ChatSnapshot],
    ChatSnapshot | boolean | null
  >('chat-window'),
  /** The canvas shows another team board, or none. */
  onChatWindowContext: event<{ id: string; name: string } | null>('chat-window-context'),
  /** The window is about to close. */
  onChatDockRequest: event<null>('chat-window-dock-request'),
};
