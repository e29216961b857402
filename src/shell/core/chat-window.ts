// The window of its own that the chat can move into, and back. What the page hands over on the way (drafts, messages,
// places) is kept here while neither of the two shows it, and is never read.

import { setTimeout as wait } from 'node:timers/promises';
import type { PlayerFrames } from '../../chat/core/player-frames.ts';
import type { ChatSnapshot, Unsent } from '../../chat/snapshot.ts';
import type { Session } from '../../cloud/core/session.ts';
import { answer } from '../../core/answers.ts';
import type { Host, HostWindow } from '../../platform/host.ts';
import { boardBridge } from '../board-bridge.ts';
import { chatWindowBridge } from '../chat-window-bridge.ts';

export type ChatWindowOptions = {
  host: Pick<Host, 'open'>;
  canvas(): HostWindow;
  background(): string;
  session: Pick<Session, 'user' | 'onChange'>;
  players: PlayerFrames;
  /** Hears of each new window. */
  opened(window: HostWindow): void;
};

/** In milliseconds: so long a window that closes may take to hand over what it has. */
const patience = 1800;

/** Answers the way to that window, while there is one. */
export function chatWindow({
  host,
  canvas,
  background,
  session,
  players,
  opened,
}: ChatWindowOptions): () => HostWindow | undefined {
  let current: HostWindow | undefined;
  let opening: Promise<HostWindow> | undefined;
  let kept: ChatSnapshot | undefined;
  let isOnTop = false;
  /** Somebody else has signed in: what the page hands over on its way out is of the account before. */
  let isForeign = false;

  async function create(): Promise<HostWindow> {
    const window = await host.open({
      page: 'chat-window',
      title: 'Messages - Quillfen',
      size: { w: 460, h: 780 },
      least: { w: 340, h: 420 },
      background: background(),
      frame: true,
      onTop: isOnTop,
      mayShow: players,
      bridge: { name: 'board', members: chatWindowBridge },
    });
    current = window;
    isForeign = false;
    opened(window);
    let mayClose = false;
    window.beforeClose = () => {
      if (mayClose) return true;
      mayClose = true;
      window.tell(chatWindowBridge.onChatDockRequest.channel, null);
      void wait(patience).then(() => window.destroy());
      return false;
    };
    window.on('crashed', () => void window.destroy());
    const board = canvas();
    const stop = board.on('closed', () => void window.destroy());
    window.on('closed', () => {
      stop();
      current = opening = undefined;
      if (!board.isOpen()) return;
      board.tell(boardBridge.onChatWindowReturn.channel, kept ?? null);
      tellUnsent(null);
    });
    return window;
  }

  const tellUnsent = (unsent: Unsent | null): void => {
    const board = canvas();
    if (board.isOpen()) board.tell(boardBridge.onUnsentElsewhere.channel, { window: 'chat', unsent });
  };
  answer(chatWindowBridge.keepUnsent, (unsent) => {
    if (!isForeign) tellUnsent(unsent);
  });

  answer(boardBridge.chatWindow, async (...[action, data]) => {
    if (action === 'context') {
      if (kept) kept = { ...kept, canvasBoard: data ?? undefined };
      current?.tell(chatWindowBridge.onChatWindowContext.channel, data);
      return;
    }
    if (current?.isOpen()) {
      const conversation = data?.context?.kind && data.conversations.find(({ id }) => id === data.context?.id);
      if (conversation) current.tell(chatWindowBridge.onDirectEvent.channel, { type: 'open', conversation });
      await current.show();
      return;
    }
    kept = data ?? kept;
    if (kept) tellUnsent({ member: kept.member, drafts: kept.drafts, outgoing: kept.outgoing });
    opening ??= create();
    await opening.then(
      (window) => window.loaded,
      (error) => {
        opening = undefined;
        throw error;
      },
    );
  });
  answer(chatWindowBridge.chatWindow, async (action, snapshot) => {
    if (action === 'bootstrap') return kept ?? null;
    if ((action === 'state' || action === 'dock') && !isForeign) kept = snapshot ?? kept;
    if (action === 'dock') await current?.destroy();
    if (action === 'pin') {
      isOnTop = !isOnTop;
      await current?.setOnTop(isOnTop);
    }
    return isOnTop;
  });
  let member = session.user()?.id;
  session.onChange(() => {
    const before = member;
    member = session.user()?.id;
    if (!before || before === member) return;
    // Nothing of one account is shown to another.
    kept = undefined;
    isForeign = true;
    void current?.destroy();
  });
  return () => current;
}
