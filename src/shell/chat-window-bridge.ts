// The bridge object `board` of the chat's own window: what the chat uses of the canvas page's, and the way back.

import { event, request, send } from '../bridge/bridge.ts';
import { callMembers } from '../calls/bridge.ts';
import { chatMembers, directMembers } from '../chat/bridge.ts';
import type { ChatSnapshot, Unsent } from '../chat/snapshot.ts';
import { peopleMembers } from '../people/bridge.ts';
import { boardBridge } from './board-bridge.ts';

const { copyChatImage, openLink, boardLink, cloudHome, filePath, theme } = boardBridge;

export const chatWindowBridge = {
  ...chatMembers,
  ...directMembers,
  ...callMembers,
  ...peopleMembers,
  ...{ copyChatImage, openLink, boardLink, cloudHome, filePath, theme },
  /**
   * "bootstrap" answers what the canvas has handed over, "state" keeps what there is now, "dock" goes back with it. "pin"
   * toggles whether the window is kept on top; that and "pin-state" answer whether it is.
   */
  chatWindow: request<
    [action: 'bootstrap' | 'state' | 'dock' | 'pin' | 'pin-state', snapshot?: ChatSnapshot],
    ChatSnapshot | boolean | null
  >('chat-window'),
  /** What is half written here is kept by the canvas page, too. */
  keepUnsent: send<[unsent: Unsent]>('chat-window-unsent'),
  /** The canvas shows another team board, or none. */
  onChatWindowContext: event<{ id: string; name: string } | null>('chat-window-context'),
  /** The window is about to close. */
  onChatDockRequest: event<null>('chat-window-dock-request'),
};
