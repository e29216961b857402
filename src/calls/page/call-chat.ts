// The chat of the board beside the people in its call.

import '../../chrome/page/image-surfaces.ts';
import type { BridgeObject } from '../../bridge/bridge.ts';
import { draftsChanged } from '../../chat/page/composer/drafts.ts';
import { outgoingChanged } from '../../chat/page/composer/outgoing.ts';
import { installChatEvents } from '../../chat/page/panel/events.ts';
import { openBoardChat, openPanel, setChatBoard } from '../../chat/page/panel/panel.ts';
import { isOpen, stateChanged } from '../../chat/page/state.ts';
import { keepCurrent, unsent } from '../../chat/page/window/snapshot.ts';
import { installMenuKeys } from '../../chrome/page/menu-keys.ts';
import { byId } from '../../page/elements.ts';
import { inviteToCall } from '../../people/page/invite.ts';
import type { callChatBridge } from '../bridge.ts';

/** This window's own, under the name that the canvas page's has. */
const core = board as unknown as BridgeObject<typeof callChatBridge>;
/** In milliseconds. */
const checkpoint = 300;

/** What is half written goes on beside the board. */
export const keepUnsent = (): void => core.keepUnsent(unsent());

export function showChat(board: { id: string; name: string }): void {
  installMenuKeys();
  installChatEvents();
  const [chat, invite] = [byId('chat'), byId('invite')];
  stateChanged.hear(() => {
    chat.ariaPressed = String(isOpen());
    document.body.classList.toggle('with-chat', isOpen());
  });
  chat.onclick = () => openBoardChat();
  invite.onclick = () => inviteToCall(board.id);
  for (const button of [chat, invite]) button.hidden = false;
  keepCurrent([draftsChanged, outgoingChanged], checkpoint, keepUnsent);
  setChatBoard(board);
  openPanel({ isInstant: true });
}
