// The chat moves into a window of its own, and comes back when that closes.

import { make } from '../../../page/elements.ts';
import { iconButton } from '../../../page/icons.ts';
import { call } from '../../../page/results.ts';
import { panelButtons } from '../panel/header.ts';
import { closeBoardChat, openers } from '../panel/panel.ts';
import { askFor, canvasBoard, context, runInChat, stateChanged } from '../state.ts';
import { chatSnapshot, isSteady, restoreChatWindow } from './snapshot.ts';

/** The chat is in its own window. */
let isDetached = false;

export function installPopout(): void {
  panelButtons.add(() => {
    const button = iconButton(make('button', { type: 'button' }), 'popout', 'Pop chat into a window')!;
    // The press must not take the caret out of what is being written.
    button.addEventListener('pointerdown', (event) => event.preventDefault());
    button.addEventListener('click', runInChat(popOut));
    return button;
  });
  openers.add(({ isHover }) => {
    if (isDetached && !isHover) void call(board.chatWindow('open'));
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
  });
}

async function popOut(): Promise<void> {
  if (!isSteady()) throw new Error('Finish sending or uploading before popping out chat.');
  const snapshot = chatSnapshot();
  isDetached = true;
  if (context?.kind) void askFor('unsubscribe', context, {}).catch(() => {});
  closeBoardChat(true);
  try {
    await call(board.chatWindow('open', snapshot));
  } catch (error) {
    isDetached = false;
    restoreChatWindow(snapshot);
    throw error;
  }
}
