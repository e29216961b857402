// The one window of the board. Whatever would take the board off it, the close button included, asks here first.

import { setTimeout as wait } from 'node:timers/promises';
import type { Canvas } from '../../boards/core/canvas.ts';
import { discardNews, hasLostFile, noteUntold } from '../../boards/core/last-copy.ts';
import { behind, type OpenBoard, openBoard } from '../../boards/core/open-board.ts';
import { writesDone } from '../../boards/core/write-queue.ts';
import type { ShowDialog } from '../../chrome/core/message-box.ts';
import { answer, askPage } from '../../core/answers.ts';
import { hearFullscreen } from '../../core/fullscreen.ts';
import { onTheWay } from '../../hosting/on-the-way.ts';
import type { Host, HostWindow, WindowOptions } from '../../platform/host.ts';
import { boardBridge } from '../board-bridge.ts';
import { setupWindowDrag } from './window-drag.ts';

/** `unsent` answers the names of files that are still on their way. */
export function canvasWindow(
  host: Host,
  options: WindowOptions,
  showDialog: ShowDialog,
  profile: string,
  unsent: () => string[],
): Canvas {
  let current: HostWindow | undefined;
  let mayClose = false;
  /** Nobody has been asked whether it may, and nothing speaks against it so far. */
  let isClosing = false;
  const window = (): HostWindow => {
    if (!current) throw new Error('The board is not open yet.');
    return current;
  };

  async function saveAll(): Promise<boolean> {
    const board = openBoard();
    board.isLeaving = true;
    try {
      const saved = await askPage(window(), boardBridge.onSaveAll, undefined);
      // Set now: what the user does while the queue runs is unsaved again.
      if (saved) board.dirty = false;
      await writesDone();
      // A save that was on its way already has left the file behind.
      if (saved && behind(board)) await askPage(window(), boardBridge.onSaveAll, undefined);
      return saved && isSaved(board);
    } finally {
      board.isLeaving = false;
    }
  }

  async function confirmDiscard(): Promise<boolean> {
    const board = openBoard();
    const { dirty, place } = board;
    if (!dirty && !behind(board)) {
      if (!(await hasLostFile(board))) return true;
      // Nobody has changed it, but what shows here is all that there is of it.
      board.dirty = 'work';
      await saveAll().catch(() => {});
      return true;
    }
    const saved = saveAll().catch(() => false);
    // A network that doesn't answer would take minutes to fail, and nothing is lost by going on.
    for (const patience of place?.isKept ? [soon, longestSync - soon] : [undefined]) {
      if (await (patience ? Promise.race([saved, wait(patience, false)]) : saved)) return true;
      if (isSaved(openBoard()) || (await isKept())) return true;
    }
    isClosing = false;
    const { response } = await showDialog(host.focused() ?? current, {
      title: 'Unsaved scene',
      message: 'Discard the unsaved changes to this scene?',
      detail: 'You can cancel and save your scene first.',
      buttons: ['Keep editing', 'Discard changes'],
    });
    if (response === 1) await discardNews(board, profile);
    return response === 1;
  }

  async function confirmUnsent(): Promise<boolean> {
    // What arrives so soon needs no question.
    for (let times = 0; unsent().length && times < 10; times++) await wait(100);
    const names = unsent();
    if (!names.length) return true;
    isClosing = false;
    const { response } = await showDialog(host.focused() ?? current, {
      title: 'Shared board',
      message: 'Leave before everything has arrived?',
      detail: onTheWay(names),
      buttons: ['Keep the board open', 'Leave anyway'],
    });
    return response === 1;
  }

  /** Has the page handed over all that it has, and does the board's place keep it? */
  async function isKept(): Promise<boolean> {
    if (!openBoard().place?.isKept) return false;
    const isWhole = askPage(window(), boardBridge.onHandedOver, undefined).catch(() => false);
    return (await Promise.race([isWhole, wait(longestSync, false)])) && !!(await openBoard().place?.isKept?.());
  }

  async function create(): Promise<HostWindow> {
    const board = await host.open(options);
    current = board;
    board.beforeClose = async () => {
      isClosing = true;
      mayClose ||= (await confirmDiscard()) && (await confirmUnsent());
      isClosing = mayClose;
      return mayClose;
    };
    board.on('focus', () => board.tell('activity', true));
    board.on('blur', () => board.tell('activity', false));
    watchOver(board, showDialog);
    answer(boardBridge.pin, async () => {
      await board.setOnTop(!board.isOnTop());
      return board.isOnTop();
    });
    answer(boardBridge.window, async (command) => {
      if (command === 'minimize') await board.minimize();
      if (command === 'maximize') await board.maximize();
      if (command === 'close') board.close();
    });
    answer(boardBridge.fullscreen, (on) => board.setFullscreen(on === true));
    hearFullscreen(board, (isFull) => board.tell(boardBridge.onFullscreen.channel, isFull));
    answer(boardBridge.freeMemory, () => board.freeMemory());
    answer(boardBridge.dragWindow, setupWindowDrag(board));
    return board;
  }

  return {
    window,
    sendCommand(command) {
      if (typeof command === 'object' && command.type === 'board-kept') void noteUntold(profile, true);
      current?.tell('command', command);
    },
    saveAll,
    show() {
      if (isClosing || !current?.isOpen()) return false;
      void current.show();
      return true;
    },
    async leave(patience = longestSync) {
      isClosing = true;
      const board = openBoard();
      if (board.dirty || behind(board)) await Promise.race([saveAll(), wait(patience)]).catch(() => {});
      // What the service doesn't answer goes with the next start.
      await board.place?.isKept?.();
    },
    confirmDiscard,
    allowClose: (allow) => (mayClose = allow),
    create,
  };
}

/** Nobody misses how he has looked at it last. */
const isSaved = (board: OpenBoard): boolean => !board.dirty && behind(board) !== 'work';

/** In milliseconds. */
const [soon, longestSync] = [1000, 4000];
/** After the user has chosen to wait, in milliseconds. */
const patience = 20_000;

/** A page that hangs can't be closed by the user; somebody has to offer it. */
function watchOver(board: HostWindow, showDialog: ShowDialog): void {
  board.on('hung', async () => {
    const over = new AbortController();
    const { signal } = over;
    const stops = (['answering', 'closed'] as const).map((news) => board.on(news, () => over.abort()));
    signal.addEventListener('abort', () => {
      for (const stop of stops) stop();
    });
    const question = {
      title: 'The board is not responding',
      message: 'You can wait, or close it.',
      detail: 'Closing loses the changes since the last save.',
      buttons: ['Wait', 'Close'],
      isUnasked: true,
    };
    while (!signal.aborted) {
      const { response } = await showDialog(board, question, signal);
      if (response === 1) return board.destroy();
      // Its own buttons do nothing, so the question has to come again.
      await wait(patience, undefined, { signal }).catch(() => {});
    }
  });
}
