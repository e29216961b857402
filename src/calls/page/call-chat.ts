// The chat of the board beside the people in its call.

import '../../chrome/page/image-surfaces.ts';
import { installChatEvents } from '../../chat/page/panel/events.ts';
import { openBoardChat, openPanel, setChatBoard } from '../../chat/page/panel/panel.ts';
import { isOpen, stateChanged } from '../../chat/page/state.ts';
import { installMenuKeys } from '../../chrome/page/menu-keys.ts';
import { byId } from '../../page/elements.ts';
import { inviteToCall } from '../../people/page/invite.ts';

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
  setChatBoard(board);
  openPanel({ isInstant: true });
}
