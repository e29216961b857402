// How much of the window the chat takes at its right edge, for what has to stand beside it.

import { announcement } from '../../../page/announcement.ts';
import { nextFrame } from '../../../page/frames.ts';

type Box = { readonly width: number; readonly left: number; readonly top: number; readonly bottom: number };

/** The panel counts while it reaches down to the window's edge, and not when it has slid below it. */
export function visibleChatWidth(box: Box, windowWidth: number, windowHeight: number): number {
  const isThere = box.width > 0 && box.bottom > windowHeight - 100 && box.top < windowHeight - 20;
  return isThere ? Math.max(0, Math.min(windowWidth, windowWidth - box.left)) : 0;
}

let chatWidth = 0;
const widthChanged = announcement<number>();

/** Hears the width at once, and whenever it changes. Answers the way to stop. */
export function observeChatClearance(listener: (width: number) => void): () => void {
  listener(chatWidth);
  return widthChanged.hear(listener);
}

/** Measures the panel when it comes and goes, in each frame of its way. */
export function measureWidth(panel: HTMLElement): void {
  const work = {
    measure() {
      const next = panel.isConnected ? visibleChatWidth(panel.getBoundingClientRect(), innerWidth, innerHeight) : 0;
      if (panel.getAnimations().length) soon();
      if (next === chatWidth) return;
      chatWidth = next;
      document.documentElement.style.setProperty('--chat-visible-width', `${next}px`);
      widthChanged.tell(next);
    },
  };
  const soon = (): void => nextFrame(work);
  // It hears of the panel being put into the page and taken out, too.
  new ResizeObserver(soon).observe(panel);
  for (const type of ['animationstart', 'transitionrun', 'transitionend']) panel.addEventListener(type, soon);
  addEventListener('resize', soon);
}
