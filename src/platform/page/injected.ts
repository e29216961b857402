// The script that the core puts into every page and frame before any script of the page: theme, bridge object
// and guards. `SETUP` is written in front of it for each page; frames get the guards of keys and wheel alone.

import { firstFrame } from '../../page/frames.ts';
import { addEdges, addHandles } from './edges.ts';
import { guardFocus, tellPresses } from './focus.ts';
import { guardFrame, noteDrawing } from './frame.ts';
import { firstPicture, guardMenu, guardNavigation, guardWindows, reportState } from './guards.ts';
import { guardKeys } from './keys.ts';
import { bridgeObject, pathFinder } from './object.ts';
import { hostChannel, type LostFrame, type PageSetup, type PageTheme } from './setup.ts';
import { BridgeSocket } from './socket.ts';
import { paintTheme } from './theme.ts';
import { guardWheel } from './wheel.ts';

declare const SETUP: PageSetup | undefined;
declare const PRESS: string;

guardKeys();
guardWheel();
if (window !== window.top) {
  guardFrame();
  noteDrawing();
  tellPresses(PRESS);
}
// The rest of what a site's pages get runs in a world apart.
if (SETUP?.site === location.origin && window === window.top) guardWindows();
// A page that loads while its theme changes may get this script twice.
const isSetUp = '__quillfenSecret' in window;
if (SETUP && window === window.top && location.host === SETUP.host && !isSetUp) {
  const socket = new BridgeSocket(new WebSocket(`ws://${SETUP.host}/bridge?t=${SETUP.token}`), SETUP.token);
  const paint = paintTheme();
  paint(SETUP.theme.css, SETUP.theme.marks);
  socket.hear(hostChannel.theme, (news) => {
    const { css, marks } = news as PageTheme;
    paint(css, marks);
  });
  socket.hear(hostChannel.ask, () => socket.tell(hostChannel.alive, []));
  socket.hear(hostChannel.lost, (news) => {
    const { address, how } = news as LostFrame;
    for (const frame of document.querySelectorAll('iframe'))
      if (frame.src === address) frame.dispatchEvent(new Event(how));
  });
  Object.defineProperty(window, '__quillfenSecret', { value: SETUP.secret });
  const filePath = pathFinder(socket);
  for (const { name, members } of SETUP.bridges)
    Object.defineProperty(window, name, { value: bridgeObject(members, socket, filePath), enumerable: true });
  guardNavigation();
  guardMenu();
  guardFocus(PRESS);
  addHandles(socket);
  reportState(socket);
  // A page's own script comes too late to see it.
  requestAnimationFrame(() => performance.mark(firstFrame));
  const painted = firstPicture();
  void painted.then(() => socket.tell(hostChannel.painted, []));
  addEventListener('load', async () => {
    // The first of these takes a process of its own, and neither is seen. A hidden page paints nothing.
    await Promise.race([painted, new Promise((resolve) => setTimeout(resolve, 300))]);
    if (SETUP.opensWindows) addOpener();
    if (SETUP.resizable) addEdges(socket);
  });
}

/** The frame from which the core opens further windows: its process answers even while the page's own is busy. */
function addOpener(): void {
  const frame = document.createElement('iframe');
  frame.hidden = true;
  frame.title = '';
  frame.src = 'http://quillfen.localhost/';
  document.documentElement.append(frame);
}
