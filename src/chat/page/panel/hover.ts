// The chat comes when the pointer reaches the window's right edge, and goes when it has been left for a while. What is
// pinned, or in use, stays.

import { emojiPickerAnchor } from '../emoji/picker.ts';
import { context, isOpen, isPassing } from '../state.ts';
import { closeBoardChat, openBoardChat, panelElement } from './panel.ts';

/** In pixels: how near the right edge, and what belongs to other bars above and below. */
const zone = { right: 28, top: 86, bottom: 26 };
/** In milliseconds. */
const [revealAfter, tuckAfter, resizing] = [180, 700, 1200];

/** A question, a form or a picker is open in the chat, or beside it. */
const open = '.bc-edit, .bc-confirm, .bc-gifs, .person-card, dialog[open], [popover="auto"]:popover-open';

export type HoverOptions = {
  /** Something else has the window's right edge. */
  isTaken(): boolean;
  /** An upload runs. */
  isBusy(): boolean;
};

export function installHover({ isTaken, isBusy }: HoverOptions): void {
  let reveal = 0;
  let tuck = 0;
  let isInside = false;
  let steadyFrom = 0;

  const keepHidden = (): void => {
    clearTimeout(reveal);
    reveal = 0;
  };
  const keepShown = (): void => {
    clearTimeout(tuck);
    tuck = 0;
  };
  const mayTuck = (): boolean => {
    const panel = panelElement();
    if (!panel || panel.classList.contains('panel-pinned') || isTaken() || performance.now() < steadyFrom) return false;
    // Where all bars stay, only what came by itself goes by itself.
    return isPassing() || !document.body.classList.contains('controls-pinned');
  };
  const isInUse = (): boolean =>
    !!panelElement()?.contains(document.activeElement) || !!emojiPickerAnchor() || !!document.querySelector(open);
  const tuckSoon = (): void => {
    if (tuck || !mayTuck()) return;
    tuck = window.setTimeout(() => {
      tuck = 0;
      if (isInside || isInUse() || !mayTuck()) return;
      if (isBusy()) tuckSoon();
      else closeBoardChat();
    }, tuckAfter);
  };

  addEventListener('pointermove', ({ clientX: x, clientY: y, buttons, target }) => {
    if (buttons) return;
    if (target instanceof Node && panelElement()?.contains(target)) {
      isInside = true;
      keepHidden();
      keepShown();
      return;
    }
    isInside = false;
    const isNear = x > innerWidth - zone.right && y > zone.top && y < innerHeight - zone.bottom;
    if (isNear && context && !isTaken() && !document.querySelector('dialog[open]')) {
      keepShown();
      if (isOpen() || reveal) return;
      reveal = window.setTimeout(() => {
        reveal = 0;
        openBoardChat({ isHover: true });
      }, revealAfter);
      return;
    }
    keepHidden();
    tuckSoon();
  });
  document.documentElement.addEventListener('pointerleave', () => {
    isInside = false;
    keepHidden();
    tuckSoon();
  });
  // Whoever was writing goes on elsewhere.
  addEventListener('focusin', ({ target }) => {
    if (!isInside && !panelElement()?.contains(target as Node)) tuckSoon();
  });
  addEventListener('resize', ({ isTrusted }) => {
    // Others make room for the chat by sending one.
    if (!isTrusted) return;
    steadyFrom = performance.now() + resizing;
    keepShown();
  });
}
