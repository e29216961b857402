// The chat's panel: one element for the life of the page, which comes and goes at the board's right edge. In a window of
// its own it is all there is.

import { shortcutAction } from '../../../chrome/page/shortcuts.ts';
import { openList } from '../../../page/announcement.ts';
import { button } from '../../../page/dialog.ts';
import { hearDrag, make } from '../../../page/elements.ts';
import { dropKeys } from '../../../page/hold-keys.ts';
import { keepKeyboard, takeKeyboard } from '../../../page/keyboard.ts';
import { call } from '../../../page/results.ts';
import { kindOf } from '../../naming.ts';
import { type Composer, makeComposer } from '../composer/composer.ts';
import { draftOf, draftsChanged, moveDraft } from '../composer/drafts.ts';
import { upload } from '../composer/uploads.ts';
import { type Feed, messageFeed } from '../messages/feed.ts';
import { leaveThread, refresh } from '../messages/loaded.ts';
import { isListOpen, isOffered, navigate, setOffered } from '../navigation/navigation.ts';
import { sidebar } from '../navigation/sidebar.ts';
import {
  type ChatContext,
  canvasBoard,
  comingBoard,
  context,
  contextChanged,
  conversationWanted,
  isOpen,
  outdateStatus,
  place,
  runInChat,
  setCanvasBoard,
  setContext,
  setOpen,
  setPassing,
  showStatus,
  stateChanged,
  threadId,
} from '../state.ts';
import { header } from './header.ts';
import { statusLine } from './status-line.ts';

export type Opening = {
  /** The pointer has only come near: the panel goes again by itself. */
  readonly isHover?: boolean;
  /** Without sliding in. */
  readonly isInstant?: boolean;
  /** The user goes on with the board: its keys must not be taken for words. */
  readonly isBeside?: boolean;
  /** Somebody wants to write there. */
  readonly conversation?: ChatContext;
};

/** Whoever shows the chat elsewhere does so, and answers true. */
export const otherWindows = openList<(opening: Opening) => boolean>();
export const isElsewhere = (opening: Opening): boolean => [...otherWindows].some((shows) => shows(opening));
/** Called once, when the panel has been made: adds what belongs to it. */
export const panelParts = openList<(panel: HTMLElement) => void>();

/** In milliseconds; chat.css has the same. */
const exit = 160;

type Panel = { readonly element: HTMLElement; readonly feed: Feed; readonly composer: Composer };
let panel: Panel | undefined;
let leaving = 0;

export const panelElement = (): HTMLElement | undefined => (isOpen() ? panel?.element : undefined);
export const feed = (): Feed | undefined => panel?.feed;
export const composer = (): Composer | undefined => panel?.composer;

function makePanel(): Panel {
  const element = make('section', { id: 'board-chat', className: 'floats', tabIndex: -1 });
  const messages = messageFeed();
  const empty = noConversation();
  const body = make('div', { className: 'bc-main' }, empty, messages.element, sidebar());
  const composer = makeComposer();
  element.append(
    header(element, () => closeBoardChat()),
    body,
    composer.element,
    statusLine(),
  );
  // What is written would stand below them, unseen.
  composer.element.addEventListener('focusin', () => {
    setOffered(false);
    if (isListOpen) navigate({ isListOpen: false });
  });
  messages.element.addEventListener('pointerdown', () => setOffered(false));
  let thread: string | undefined;
  const draw = (): void => {
    if (threadId && threadId !== thread && isOpen()) composer.focus();
    thread = threadId;
    element.ariaLabel = kindOf(context?.kind);
    element.classList.toggle('thread', !!threadId);
    empty.hidden = !!context;
    messages.element.hidden = !context;
  };
  stateChanged.hear(draw);
  contextChanged.hear(draw);
  draw();

  for (const type of ['pointerdown', 'keydown', 'wheel'])
    element.addEventListener(type, () => setPassing(false), { capture: true, passive: true });
  // Whoever comes back has done something about it, such as leaving a call.
  addEventListener('focus', outdateStatus);
  element.addEventListener('pointerdown', outdateStatus);
  // What is pressed here is nothing for the board.
  for (const type of ['pointerdown', 'keydown', 'keyup', 'paste', 'copy', 'cut'])
    element.addEventListener(type, (event) => event.stopPropagation());
  element.addEventListener('contextmenu', (event) => event.preventDefault());
  element.addEventListener('keydown', (event) => {
    // Fields keep their keys from the page, and the one in which messages are written has the focus.
    const isToggle = shortcutAction(event) === 'toggle-chat';
    if (!isToggle && (event.key !== 'Escape' || event.defaultPrevented || event.isComposing)) return;
    event.preventDefault();
    if (threadId && !isToggle) {
      leaveThread();
      void refresh();
    } else if (place !== 'window') closeBoardChat();
  });
  takeFiles(element);
  keepKeyboard(element, () => {
    // Over the list of conversations nothing is written.
    if (isListOpen || !context) element.focus({ preventScroll: true });
    else if (isOffered) element.querySelector<HTMLElement>('[role=tab][aria-selected=true]')?.focus();
    else composer.focus();
  });
  return { element, feed: messages, composer };
}

/** Files that are dropped here are attached to what is being written, and none of the board's business. */
function takeFiles(element: HTMLElement): void {
  const mark = (isOver: boolean): void => void element.classList.toggle('dropping', isOver);
  hearDrag(element, (event) => {
    if (!event.dataTransfer?.types.includes('Files')) return;
    event.preventDefault();
    event.stopPropagation();
    event.dataTransfer.dropEffect = 'copy';
    mark(true);
  });
  element.addEventListener('dragleave', ({ relatedTarget }) => {
    if (!element.contains(relatedTarget as Node | null)) mark(false);
  });
  element.addEventListener(
    'drop',
    runInChat(async (event: DragEvent) => {
      mark(false);
      const files = [...(event.dataTransfer?.files ?? [])];
      if (!files.length || !context) return;
      event.preventDefault();
      event.stopPropagation();
      const paths = (await Promise.all(files.map((file) => board.filePath(file)))).filter(Boolean);
      if (paths.length) await upload(paths);
    }),
  );
}

function noConversation(): HTMLElement {
  const showBoards = runInChat(() => dropKeys(call(board.cloudHome())));
  const text =
    'Open a shared board to start a conversation. Chat and files are private to the people who can access that board.';
  return make('div', { className: 'bc-none' }, make('p', {}, text), button('Your boards', showBoards));
}

export function openPanel({ isHover = false, isInstant = false, isBeside = false }: Opening = {}): void {
  // There is one chat: what is written in a second one would be lost when the first comes back.
  if (isElsewhere({ isHover: true })) return;
  if (!panel) {
    panel = makePanel();
    for (const part of panelParts) part(panel.element);
  }
  const { element, feed } = panel;
  clearTimeout(leaving);
  element.inert = false;
  element.classList.remove('leaving');
  element.classList.toggle('instant', isInstant);
  const isNew = !element.isConnected;
  if (isNew) document.body.append(element);
  if (isOpen()) return;
  setPassing(isHover);
  setOpen(true);
  if (!context) showStatus('Local scenes do not have team chat.');
  feed.opened();
  // Whoever opens the chat is about to write.
  if (!isHover && !isInstant && !isBeside) writeInChat();
  void refresh();
}

/** For whoever was led here. */
export function writeInChat(): void {
  if (panel && isOpen()) takeKeyboard(panel.element, panel.composer.focus);
}

/** What is typed stays. News go on arriving. */
export function closeBoardChat(isImmediate = false): void {
  if (!panel || !isOpen()) return;
  const { element, feed } = panel;
  feed.keepPlace();
  for (const video of element.querySelectorAll('video')) video.pause();
  setOpen(false);
  leaveThread();
  element.inert = true;
  const remove = (): void => element.remove();
  if (isImmediate || matchMedia('(prefers-reduced-motion: reduce)').matches) remove();
  else {
    element.classList.add('leaving');
    leaving = window.setTimeout(remove, exit + 20);
  }
}

/** Opens the chat; pressed once more, closes it. */
export function openBoardChat(opening: Opening = {}): void {
  if (isElsewhere(opening)) return;
  if (isOpen() && !opening.isHover) closeBoardChat();
  else openPanel(opening);
}

/** The board that shows while the next one is coming. */
let leftBoard: ChatContext | undefined;

/**
 * The canvas shows another team board, or none, or `comingBoard` as soon as the user has chosen one. A conversation between
 * people stays.
 */
export function setChatBoard(next: ChatContext | undefined): void {
  const last = canvasBoard;
  const wasComing = last?.id === comingBoard.id;
  const isSame = next?.id === (wasComing ? leftBoard : last)?.id;
  setCanvasBoard(next);
  if (next?.id === comingBoard.id) {
    if (!wasComing) leftBoard = last;
    if (!context?.kind) setContext(next);
    return;
  }
  // Where the next board has no chat, or didn't open, the words stay on the last one, unsent.
  const home = wasComing ? (next ?? leftBoard)?.id : undefined;
  const written = home ? draftOf(comingBoard.id).rich.text.length : 0;
  const caret = panel?.composer.selection();
  const hasMoved = !!home && moveDraft(comingBoard.id, home);
  if (context?.kind) return;
  // Whoever has pinned the chat wants it beside each board.
  const isPinned = !!panel?.element.classList.contains('panel-pinned');
  if (!isSame && place === 'board' && !isPinned && !hasMoved) closeBoardChat(true);
  setContext(next);
  if (hasMoved) draftsChanged.tell();
  if (isOpen()) void refresh();
  // What was half written there already comes first.
  const before = home && next ? draftOf(home).rich.text.length - written : 0;
  if (hasMoved && caret && before) panel?.composer.select({ start: caret.start + before, end: caret.end + before });
}

conversationWanted.hear((conversation) => {
  if (isElsewhere({ conversation })) return;
  setContext(conversation);
  if (isOpen()) void refresh();
  else openPanel({ isInstant: true });
  writeInChat();
});
