// The edges by which a window without a frame is resized: thin strips above the page. And the parts by which it is
// moved: whatever carries the attribute data-moves-window. The core follows the pointer.

import { hostChannel } from './setup.ts';
import type { BridgeSocket } from './socket.ts';

/**
 * The sides stop 8px short of each end, which leaves the corners to strips of their own.
 */
const edges: Record<string, string> = {
  n: 'top:0;left:8px;right:8px;height:4px',
  s: 'bottom:0;left:8px;right:8px;height:4px',
  w: 'left:0;top:8px;bottom:8px;width:4px',
  e: 'right:0;top:8px;bottom:8px;width:4px',
  nw: 'top:0;left:0;width:8px;height:8px',
  ne: 'top:0;right:0;width:8px;height:8px',
  sw: 'bottom:0;left:0;width:8px;height:8px',
  se: 'bottom:0;right:0;width:8px;height:8px',
};
/**
 * Parts that need their press themselves; a window isn't moved by them, even inside a handle.
 */
export const controls = 'button, a, label, input, select, textarea, summary, [role=button], [contenteditable]';

export function addEdges(socket: BridgeSocket): void {
  const host = document.createElement('div');
  // The page's own style rules and selectors don't reach into a shadow root.
  const strips = host.attachShadow({ mode: 'closed' });
  for (const [edge, place] of Object.entries(edges)) {
    const strip = document.createElement('div');
    strip.style.cssText = `position:fixed;z-index:2147483647;touch-action:none;cursor:${edge}-resize;${place}`;
    strip.addEventListener('pointerdown', (press) => follow(strip, press, edge, socket));
    strips.append(strip);
  }
  // A window that fills the available screen has no edge to pull, and the strips would only cover
  // what lies at its rim.
  const place = () => {
    host.hidden = outerWidth >= screen.availWidth && outerHeight >= screen.availHeight;
  };
  addEventListener('resize', place);
  place();
  document.documentElement.append(host);
}

export function addHandles(socket: BridgeSocket): void {
  addEventListener('pointerdown', (press) => {
    const { target } = press;
    if (!(target instanceof Element) || !target.closest('[data-moves-window]') || target.closest(controls)) return;
    follow(document.documentElement, press, 'move', socket);
  });
}

/**
 * Sends the pointer's place from press to release, then an empty list as the end. Places are those
 * on the screen, since the window itself moves or changes size under the pointer.
 */
function follow(element: Element, press: PointerEvent, edge: string, socket: BridgeSocket): void {
  if (press.button !== 0) return;
  press.preventDefault();
  press.stopPropagation();
  // A strip is only a few pixels wide; captured, the pointer still reports here after leaving it.
  element.setPointerCapture(press.pointerId);
  const ended = new AbortController();
  const { signal } = ended;
  const pull = (event: Event) => {
    const { screenX, screenY } = event as PointerEvent;
    socket.tell(hostChannel.pull, [edge, screenX, screenY]);
  };
  // Aborting first removes all the listeners, so the lost capture that follows a release doesn't
  // send a second end. Only a release adds a last place.
  const stop = (event: Event) => {
    ended.abort();
    if (event.type === 'pointerup') pull(event);
    socket.tell(hostChannel.pull, []);
  };
  // The press itself gives the first place, before any movement.
  pull(press);
  element.addEventListener('pointermove', pull, { signal });
  for (const type of ['pointerup', 'pointercancel', 'lostpointercapture'])
    element.addEventListener(type, stop, { signal });
}
