// A mention that the user has opened: the chat goes to the message, once the canvas shows its board.

import type { MemberNotification } from '../../../cloud/notification.ts';
import { notificationOpened } from '../../../people/page/news.ts';
import { showMessage } from '../messages/jump.ts';
import { canvasBoard, context, place, runInChat, setContext, stateChanged } from '../state.ts';
import { isElsewhere, writeInChat } from './panel.ts';

export function installNotified(): void {
  let wanted: MemberNotification | undefined;
  const show = runInChat(async () => {
    if (!wanted || canvasBoard?.id !== wanted.board_id) return;
    const { message_id, parent_id } = wanted;
    wanted = undefined;
    // In another window, perhaps, which has heard of it, too.
    if (isElsewhere({})) return;
    if (context?.id !== canvasBoard.id) setContext(canvasBoard);
    writeInChat();
    await showMessage({ messageId: message_id, ...(parent_id && { parentId: parent_id }) });
  });
  notificationOpened.hear((notification) => {
    wanted = notification.kind === 'mention' && place !== 'call' ? notification : undefined;
    void show();
  });
  stateChanged.hear(() => void show());
  // Its board can take seconds to come: whoever writes meanwhile stays where he is.
  addEventListener('beforeinput', () => (wanted = undefined), true);
}
