// A page of ours stays where it is, opens no window and can't be closed unasked.

import { hostChannel, type PageState } from './setup.ts';
import type { BridgeSocket } from './socket.ts';

type NavigateEvent = Event & {
  destination: { url: string; sameDocument: boolean };
  navigationType: string;
  downloadRequest: string | null;
};

export function guardNavigation(): void {
  // The core hears of every wish to close and decides.
  addEventListener('beforeunload', (event) => event.preventDefault());
  guardWindows();
  (window as unknown as { navigation: EventTarget }).navigation.addEventListener('navigate', (event) => {
    const { destination, navigationType, downloadRequest } = event as NavigateEvent;
    if (destination.sameDocument || navigationType === 'reload' || downloadRequest !== null) return;
    if (event.cancelable) event.preventDefault();
  });
  guardLinks();
  guardDrops();
}

export function guardWindows(): void {
  window.open = () => null;
  window.print = () => {};
}

/** The browser's own menu loads, saves and prints pages. Where something is written, it is of use. */
export function guardMenu(): void {
  addEventListener('contextmenu', (event) => {
    const [target] = event.composedPath();
    if (!(target instanceof Element && target.closest(':read-write'))) event.preventDefault();
  });
}

/** The browser opens what is dropped on a page in a new window, unless the page has a use for it or it can be written. */
export function guardDrops(): void {
  for (const type of ['dragenter', 'dragover'] as const)
    addEventListener(type, (event) => {
      const [target] = event.composedPath();
      if (event.defaultPrevented || (target instanceof Element && target.closest(':read-write'))) return;
      event.preventDefault();
      if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
    });
}

/** A link that would open a window does nothing. */
export function guardLinks(): void {
  for (const type of ['click', 'auxclick'] as const)
    addEventListener(type, (event) => {
      const anchor = event.composedPath().find((node) => node instanceof HTMLAnchorElement && node.href);
      if (!(anchor instanceof HTMLAnchorElement)) return;
      const { button, ctrlKey, metaKey, shiftKey } = event;
      if (anchor.target === '_blank' || button === 1 || ctrlKey || metaKey || shiftKey) event.preventDefault();
    });
}

/** Tells the core what the window's own events can't: the browser reports neither focus nor visibility. */
export function reportState(socket: BridgeSocket): void {
  let told = '';
  const report = () => {
    const state: PageState = {
      // A click into a widget's frame sends `blur` though the window keeps the focus.
      focused: document.hasFocus(),
      visible: document.visibilityState === 'visible',
      width: innerWidth,
      height: innerHeight,
    };
    const text = JSON.stringify(state);
    if (text === told) return;
    told = text;
    socket.tell(hostChannel.state, [state]);
  };
  for (const type of ['focus', 'blur', 'resize']) addEventListener(type, report);
  // With the focus in a frame, only that frame's page hears when the window loses it.
  let inFrame = 0;
  addEventListener('focus', () => clearInterval(inFrame));
  addEventListener('blur', () => {
    clearInterval(inFrame);
    if (document.hasFocus()) inFrame = window.setInterval(report, 300);
  });
  document.addEventListener('visibilitychange', report);
  addEventListener('DOMContentLoaded', report);
}

/** Resolves when the page shows something. */
export const firstPicture = (): Promise<void> =>
  new Promise((resolve) => {
    new PerformanceObserver((_, paints) => {
      paints.disconnect();
      resolve();
    }).observe({ type: 'paint', buffered: true });
  });
