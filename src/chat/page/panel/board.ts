// The chat on the board's page: its button in the title bar, the board that it is about, and the room that it takes.

import { accessChanged, isBoardComing, teamBoard } from '../../../canvas/page/board/access.ts';
import { addCommand } from '../../../canvas/page/board/command-table.ts';
import { boardLoaded, nameChanged, sceneName } from '../../../canvas/page/board/scene.ts';
import { reviewId, shownChanged } from '../../../canvas/page/board/shown.ts';
import { trays } from '../../../canvas/page/view/focus.ts';
import { decorateShortcut } from '../../../chrome/page/shortcuts.ts';
import { isolated } from '../../../model/isolated.ts';
import { succeeds } from '../../../model/succeeds.ts';
import { hearAll } from '../../../page/announcement.ts';
import { byId } from '../../../page/elements.ts';
import { isKeyboardFree } from '../../../page/keyboard.ts';
import { isOpen as isTableOpen } from '../../../tables/page/state/tables.ts';
import { conversationName, unreadFor } from '../../naming.ts';
import { outgoingChanged, unsentPlaces } from '../composer/outgoing.ts';
import { isAnyUploading } from '../composer/uploads.ts';
import { conversations, inboxChanged, inboxMember, readInbox } from '../inbox.ts';
import { navigate } from '../navigation/navigation.ts';
import { newMessage } from '../navigation/new-message.ts';
import { canvasBoard, comingBoard, context, isOpen, setContext, stateChanged } from '../state.ts';
import { keepUnsent } from '../window/kept-unsent.ts';
import { installPopout } from '../window/popout.ts';
import { takeUnsent } from '../window/snapshot.ts';
import { installChatEvents } from './events.ts';
import { installHover } from './hover.ts';
import {
  closeBoardChat,
  isElsewhere,
  openBoardChat,
  openPanel,
  panelElement,
  panelParts,
  setChatBoard,
  writeInChat,
} from './panel.ts';
import { measureWidth, observeChatClearance } from './width.ts';

export function installBoardChat(): void {
  installPopout();
  installChatEvents();
  keepUnsent();
  panelParts.add(measureWidth);
  installHover({ isTaken: () => !!reviewId || isTableOpen, isBusy: isAnyUploading });

  const button = byId('board-chat-open');
  addCommand('board-chat-open', open);
  const draw = (): void => {
    const unread = unreadFor(conversations, 'direct', undefined);
    const unsent = [...unsentPlaces().values()].map((place) => isolated(conversationName(place, inboxMember)));
    button.classList.toggle('has-unread', unread + unsent.length > 0);
    const news = [unread && `${unread} unread`, unsent.length && `not sent: ${unsent.join(', ')}`].filter(Boolean);
    const label = news.length ? `Messages (${news.join(', ')})` : 'Messages';
    if (button.ariaLabel !== label) {
      button.ariaLabel = button.dataset['shortcutTitle'] = label;
      decorateShortcut(button, 'toggle-chat');
    }
    // In a window of its own it is open, too.
    button.ariaPressed = String(isOpen() || isElsewhere({ isHover: true }));
  };
  hearAll([inboxChanged, stateChanged, outgoingChanged], draw);
  draw();

  const follow = (): void => {
    if (!isBoardComing()) setChatBoard(teamBoard ? { id: teamBoard, name: sceneName } : undefined);
    else if (canvasBoard) setChatBoard(comingBoard);
  };
  hearAll([boardLoaded, nameChanged, accessChanged], follow);
  follow();

  // A board's call has its chat in its own window.
  const besideCall = steppingAside();
  board.onCallChat(({ active, boardId, unsent }) => {
    if (unsent) takeUnsent(unsent);
    if (context?.id === boardId) besideCall(active);
  });
  // The comments of a review stand in the same place.
  const besideReview = steppingAside();
  let isReview = false;
  shownChanged.hear(() => {
    if (isReview === !!reviewId) return;
    isReview = !!reviewId;
    besideReview(isReview);
  });

  let width = 0;
  trays.add(() => width);
  observeChatClearance((next) => {
    width = next;
    if (isTableOpen) dispatchEvent(new Event('resize'));
  });
  document.addEventListener('controls-reveal', (event) => {
    if ((event as CustomEvent<boolean>).detail) {
      if (!isOpen()) void prepare().then((isReady) => isReady && openPanel({ isBeside: true }));
    } else if (!panelElement()?.classList.contains('panel-pinned')) closeBoardChat();
  });
  readInbox().catch(() => {});
}

/** Closes the chat while something else has its place, and opens it again if it was open. Whoever was writing goes on. */
function steppingAside(): (isAside: boolean) => void {
  let wasOpen = false;
  let wasUsed = false;
  return (isAside) => {
    const comesBack = !isAside && wasOpen;
    wasOpen = isAside && isOpen();
    if (isAside) {
      wasUsed = !!panelElement()?.contains(document.activeElement);
      closeBoardChat();
    } else if (comesBack) {
      openPanel({ isInstant: true });
      if (wasUsed && isKeyboardFree()) writeInChat();
    }
  };
}

/** Answers whether there is a conversation to show: the board's, or the one with the newest message. */
async function prepare(): Promise<boolean> {
  // The chat's own window goes on hearing of its conversation.
  if (isElsewhere({ isHover: true })) return false;
  if (!context && !conversations.length) await readInbox().catch(() => {});
  if (!context) setContext(canvasBoard ?? conversations[0]);
  return !!context;
}

async function open(): Promise<void> {
  if (isElsewhere({})) return;
  if (context || isOpen()) {
    openBoardChat();
    return;
  }
  const isSignedIn = await succeeds(readInbox());
  const isReady = await prepare();
  openBoardChat();
  if (isReady) navigate({ isListOpen: true });
  else if (isSignedIn) newMessage();
}
