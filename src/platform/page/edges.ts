// The edges by which a window without a frame is resized: thin strips above the page, which the core follows.

import { hostChannel } from './setup.ts';
import type { BridgeSocket } from './socket.ts';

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

export function addEdges(socket: BridgeSocket): void {
  const host = document.createElement('div');
  const strips = host.attachShadow({ mode: 'closed' });
  for (const [edge, place] of Object.entries(edges)) strips.append(strip(edge, place, socket));
  const place = () => {
    host.hidden = outerWidth >= screen.availWidth && outerHeight >= screen.availHeight;
  };
  addEventListener('resize', place);
  place();
  document.documentElement.append(host);
}

function strip(edge: string, place: string, socket: BridgeSocket): HTMLElement {
  const element = document.createElement('div');
  element.style.cssText = `position:fixed;z-index:2147483647;touch-action:none;cursor:${edge}-resize;${place}`;
  let pulling = false;
  const pull = (event: PointerEvent) => {
    if (pulling) socket.tell(hostChannel.resize, [edge, event.screenX, event.screenY]);
  };
  const stop = (event: PointerEvent) => {
    pull(event);
    pulling = false;
    socket.tell(hostChannel.resize, []);
  };
  element.addEventListener('pointerdown', (event) => {
    if (event.button !== 0) return;
    event.preventDefault();
    event.stopPropagation();
    element.setPointerCapture(event.pointerId);
    pulling = true;
    pull(event);
  });
  element.addEventListener('pointermove', pull);
  element.addEventListener('pointerup', stop);
  element.addEventListener('pointercancel', stop);
  return element;
}
