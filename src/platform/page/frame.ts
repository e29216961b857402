// Frames hold other people's pages. What no content policy keeps them from is taken away here.

import { drawsName } from './setup.ts';

export function guardFrame(): void {
  for (const name of ['RTCPeerConnection', 'webkitRTCPeerConnection']) Reflect.deleteProperty(window, name);

  // A link that opens a window sends its request before the window can be refused. The page may put functions of its
  // own in the place of the browser's, so the browser's are kept from the start.
  const { apply } = Reflect;
  const { execCommand } = Document.prototype;
  const { toLowerCase } = String.prototype;
  const { preventDefault } = Event.prototype;
  const getter = (name: keyof MouseEvent) => Object.getOwnPropertyDescriptor(MouseEvent.prototype, name)!.get!;
  const [ctrl, meta, shift, alt] = [getter('ctrlKey'), getter('metaKey'), getter('shiftKey'), getter('altKey')];
  const isDown = (key: () => unknown, event: Event) => apply(key, event, []);
  const cancel = (event: Event): void => apply(preventDefault, event, []);
  addEventListener('auxclick', cancel, true);
  addEventListener('contextmenu', cancel, true);
  addEventListener(
    'click',
    (event) => {
      if (isDown(ctrl, event) || isDown(meta, event) || isDown(shift, event) || isDown(alt, event)) cancel(event);
    },
    true,
  );

  // No program opens for an address of another kind, and the page would only be gone.
  addEventListener('click', (event) => {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement && node.href);
    if (link && !/^(https?|about|javascript):/.test((link as HTMLAnchorElement).href)) cancel(event);
  });

  // The same for the clipboard: without this, a press anywhere in the frame would let its page fill it.
  Document.prototype.execCommand = function (command, showUI, value) {
    const name = apply(toLowerCase, `${command}`, []);
    if (name === 'copy' || name === 'cut' || name === 'paste') return false;
    return apply(execCommand, this, [name, showUI, value]);
  };
}

/** What a page draws by itself fills the memory of a process that draws for all: whoever watches that asks who did. */
export function noteDrawing(): void {
  const { apply } = Reflect;
  const around = window.parent as unknown as { [drawsName]?(draws: true): void };
  let hasDrawn = false;
  const draws = (now?: true): boolean => {
    if (!now || hasDrawn) return hasDrawn;
    hasDrawn = true;
    try {
      // A page may have a frame draw for it.
      around[drawsName]?.(true);
    } catch {
      // That is the board.
    }
    return true;
  };
  Object.defineProperty(window, drawsName, { value: draws });
  const ways = { HTMLCanvasElement: 'getContext', OffscreenCanvas: 'getContext', GPUAdapter: 'requestDevice' };
  for (const [type, name] of Object.entries(ways)) {
    const { prototype } = Object((window as unknown as Record<string, unknown>)[type]);
    const begin = prototype?.[name];
    if (!begin) continue;
    prototype[name] = function (...wishes: unknown[]) {
      draws(true);
      return apply(begin, this, wishes);
    };
  }
}
