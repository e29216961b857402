// The widgets that run on this page, each in a frame with a process of its own. They stop when nobody sees them: out
// of view, or in a window that has lost the focus.

import { isolated } from '../../model/isolated.ts';
import type { Item } from '../../model/scene.ts';
import { make } from '../../page/elements.ts';
import { loadable } from '../../page/loadable.ts';
import { call } from '../../page/results.ts';
import { toast } from '../../page/toast.ts';
import type { FrameMessage } from '../widget.ts';

export type Preview = {
  readonly id: string;
  readonly frame: HTMLIFrameElement;
  /** Takes the widget off the page and lets the core forget it. */
  end(): void;
};

type Use = {
  /** Asked once the core is ready: does anybody still want it to run? */
  isWanted(): boolean;
  /** Nobody sees it any more, or it misbehaves. */
  stop(): void;
  hear(message: FrameMessage): void;
};

/** In the last second: messages, and the milliseconds that reading them took. */
type Heard = { messages: number; reading: number };

const running = new Map<Preview, Use & { heard: Heard }>();
let active = true;

/** Does anyone look at this window? */
export const seen = (): boolean => active && !document.hidden;

function stopAll(): void {
  for (const { stop } of [...running.values()]) stop();
}

/** Once may be a mistake: a page likes to bring the user to its first field. */
const mostTaken = 2;

function stopFor(reason: string, widget: Use): void {
  widget.stop();
  toast(`This widget was stopped because ${reason}.`, true);
}

/** More would keep the board's page busy with nothing else. */
const most: Heard = { messages: 200, reading: 50 };

export function installPreviews(): void {
  board.onActivity((isActive) => {
    active = isActive;
    if (!isActive) stopAll();
  });
  document.addEventListener('visibilitychange', () => {
    if (document.hidden) stopAll();
  });
  addEventListener('message', (event) => {
    for (const [{ frame }, sender] of running) {
      if (event.source !== frame.contentWindow) continue;
      const { heard } = sender;
      if (!heard.messages++) setTimeout(() => (sender.heard = { messages: 0, reading: 0 }), 1000);
      const start = performance.now();
      // The browser reads a message when it is first asked for it.
      const message = Object(event.data);
      heard.reading += performance.now() - start;
      if (heard.messages > most.messages) stopFor('it sent too many messages', sender);
      else if (heard.reading > most.reading) stopFor('its messages were too large', sender);
      else sender.hear(message);
      return;
    }
  });
}

/** Runs an item's widget in a frame that the caller puts into the item's element. */
export async function startPreview(item: Item, element: HTMLElement, use: Use): Promise<Preview | undefined> {
  const { id, url } = await call(board.widgets('start', item.widget!));
  const forget = (): unknown => call(board.widgets('stop', id)).catch(() => {});
  if (!use.isWanted() || !element.isConnected || !seen()) {
    forget();
    return undefined;
  }
  const frame = make('iframe', {
    title: `${isolated(item.name)} preview`,
    referrerPolicy: 'no-referrer',
    src: loadable(url),
  });
  frame.sandbox.add('allow-scripts');
  // Else it could hear what is typed on the board.
  frame.allow = "focus-without-user-activation 'none'";
  let taken = 0;
  frame.addEventListener('keyboard-taken', () => {
    if (++taken === mostTaken) stopFor('it took the keyboard', use);
  });
  frame.addEventListener('crashed', () => stopFor('it crashed', use));
  frame.addEventListener('full', () => stopFor('it used too much memory', use));
  frame.addEventListener('silent', () => stopFor('it kept the processor busy', use));
  frame.addEventListener('left', () => stopFor('it tried to open another page', use));
  const inView = new IntersectionObserver((entries) => {
    if (!entries.at(-1)!.isIntersecting) use.stop();
  });
  inView.observe(element);
  const preview = {
    id,
    frame,
    end() {
      running.delete(preview);
      inView.disconnect();
      frame.remove();
      forget();
    },
  };
  running.set(preview, { ...use, heard: { messages: 0, reading: 0 } });
  return preview;
}
