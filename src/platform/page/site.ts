// The script that the core puts beside every page of an online service, before the page's own scripts. It runs in a
// world apart, which the page can neither see nor change. `SETUP` is written in front of it, and a script of the
// window's own may follow.

import { addEdges, addHandles } from './edges.ts';
import { firstPicture, guardLinks, guardMenu, reportState } from './guards.ts';
import { bridgeObject } from './object.ts';
import { hostChannel, type PageTheme, type SiteSetup, siteWorld } from './setup.ts';
import { BridgeSocket, type Line } from './socket.ts';
import { paintTheme } from './theme.ts';

declare const SETUP: SiteSetup;

/** The service's own policy would let no socket through. */
const line: Line = {
  readyState: WebSocket.OPEN,
  send: (text) => (globalThis as unknown as Record<string, (text: string) => void>)[siteWorld.say]!(text),
  onopen: null,
  onmessage: null,
  onclose: null,
};
Object.defineProperty(globalThis, siteWorld.hear, {
  value: (data: string) => line.onmessage?.(new MessageEvent('message', { data })),
});

const socket = new BridgeSocket(line);
const paint = paintTheme();
const show = ({ siteCss, marks }: PageTheme): void => paint(siteCss, marks);
show(SETUP.theme);
socket.hear(hostChannel.theme, (news) => show(news as PageTheme));
socket.hear(hostChannel.ask, () => socket.tell(hostChannel.alive, []));
if (SETUP.bridge)
  Object.defineProperty(window, SETUP.bridge.name, { value: bridgeObject(SETUP.bridge.members, socket) });
guardLinks();
guardMenu();
addHandles(socket);
reportState(socket);
void firstPicture().then(() => socket.tell(hostChannel.painted, []));
addEventListener('load', () => SETUP.resizable && addEdges(socket));
