// A window's page as measurements reach it: over a socket of their own, since playwright slows down what it watches.

import { once } from 'node:events';
import { setTimeout as wait } from 'node:timers/promises';
import WebSocket from 'ws';

type Buttons = 'left' | 'middle' | 'none';

export class AttachedPage {
  readonly #socket: WebSocket;
  readonly #waiting = new Map<number, (answer: Answer) => void>();
  #last = 0;

  constructor(socket: WebSocket) {
    this.#socket = socket;
    socket.on('message', (data) => {
      const answer = JSON.parse(String(data)) as Answer;
      this.#waiting.get(answer.id)?.(answer);
      this.#waiting.delete(answer.id);
    });
  }

  /** Asks the browser about the page, in the words of the DevTools protocol. */
  async send(method: string, params: object = {}): Promise<Record<string, unknown>> {
    const id = ++this.#last;
    const answered = new Promise<Answer>((resolve) => this.#waiting.set(id, resolve));
    this.#socket.send(JSON.stringify({ id, method, params }));
    const { error, result } = await answered;
    if (error) throw new Error(error.message);
    return result!;
  }

  /** Runs a function in the page. It sees nothing of what stands around it here. */
  async run<T, A extends unknown[]>(work: (...args: A) => T | Promise<T>, ...args: A): Promise<T> {
    const expression = `(${work})(...${JSON.stringify(args)})`;
    const answer = await this.send('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true });
    const { result, exceptionDetails } = answer as { result: { value: T }; exceptionDetails?: ExceptionDetails };
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  mouse(type: 'Pressed' | 'Moved' | 'Released', x: number, y: number, button: Buttons = 'none'): Promise<unknown> {
    const buttons = { none: 0, left: 1, middle: 4 }[button];
    const held = type === 'Released' ? 0 : buttons;
    return this.send('Input.dispatchMouseEvent', { type: `mouse${type}`, x, y, button, buttons: held, clickCount: 1 });
  }

  /** Presses a letter together with Ctrl. */
  async chord(letter: string): Promise<void> {
    const key = { key: letter, code: `Key${letter.toUpperCase()}`, modifiers: 2 };
    const windowsVirtualKeyCode = letter.toUpperCase().charCodeAt(0);
    await this.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', windowsVirtualKeyCode, ...key });
    await this.send('Input.dispatchKeyEvent', { type: 'keyUp', windowsVirtualKeyCode, ...key });
  }

  wheel = (x: number, y: number, deltaY: number): Promise<unknown> =>
    this.send('Input.dispatchMouseEvent', { type: 'mouseWheel', x, y, deltaX: 0, deltaY });
}

type ExceptionDetails = { text: string; exception?: { description?: string } };
type Answer = { id: number; result?: Record<string, unknown>; error?: { message: string } };

/** The page at an address of the browser that listens on this port, as soon as it has loaded. */
export async function attach(port: number, address = 'http://board.localhost/'): Promise<AttachedPage> {
  let found: string | undefined;
  while (!found) {
    await wait(100);
    const targets = (await (await fetch(`http://127.0.0.1:${port}/json`)).json()) as Record<string, string>[];
    found = targets.find(({ url }) => url?.startsWith(address))?.['webSocketDebuggerUrl'];
  }
  const socket = new WebSocket(found);
  await once(socket, 'open');
  const page = new AttachedPage(socket);
  const isLoaded = (start: string) => document.readyState === 'complete' && location.href.startsWith(start);
  // A page that is only about to load can't answer yet.
  while (!(await page.run(isLoaded, address).catch(() => false))) await wait(20);
  return page;
}
