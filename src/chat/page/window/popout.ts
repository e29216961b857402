// The chat moves into a window of its own, and comes back when that closes.

import { signButton } from '../../../page/dialog.ts';
import { call } from '../../../page/results.ts';
import { clearDrafts } from '../composer/drafts.ts';
import { clearOutgoing } from '../composer/outgoing.ts';
import { panelButtons } from '../panel/header.ts';
import { closeBoardChat, otherWindows } from '../panel/panel.ts';
import { canvasBoard, context, runInChat, setContext, stateChanged } from '../state.ts';
import { chatSnapshot, isSteady, restoreChatWindow } from './snapshot.ts';

/** The chat is in its own window. */
let isDetached = false;

export function installPopout(): void {
  panelButtons.add(() => {
    const button = signButton('popout', 'Pop chat into a window', runInChat(popOut));
    // The press must not take the caret out of what is being written.
    button.addEventListener('pointerdown', (event) => event.preventDefault());
    return button;
  });
  otherWindows.add(({ isHover, conversation }) => {
    if (isDetached && !isHover)
      void call(board.chatWindow('open', conversation && { ...chatSnapshot(), context: conversation }));
    return isDetached;
  });
  let told: string | undefined;
  stateChanged.hear(() => {
    if (!isDetached || told === canvasBoard?.id) return;
    told = canvasBoard?.id;
    void call(board.chatWindow('context', canvasBoard ? { id: canvasBoard.id, name: canvasBoard.name } : null));
  });
  board.onChatWindowReturn((snapshot) => {
    isDetached = false;
    restoreChatWindow(snapshot && { ...snapshot, canvasBoard });
    if (!context) setContext(canvasBoard);
  });
}

async function popOut(): Promise<void> {
  if (!isSteady()) throw new Error('Finish sending or uploading before popping out chat.');
  const snapshot = chatSnapshot();
  isDetached = true;
  // They come back with the chat.
  clearDrafts();
  clearOutgoing();
  closeBoardChat(true);
  // Only one window hears of a conversation.
  setContext(undefined);
  try {
    await call(board.chatWindow('open', snapshot));
  } catch (error) {
    isDetached = false;
    restoreChatWindow(snapshot);
    throw error;
  }
}
