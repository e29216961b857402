// The floor of a measurement: a window of the same browser that shows what a board shows as plain elements under one
// transform, without any of our code. What takes a frame there takes it anywhere. Shared by the measurements of the
// board and of its media:
//
//   const floor = await openFloor({ items: [{ x: 0, y: 0, w: 500, h: 300, picture: '/tmp/coast.jpg' }] }, display);
//   const frames = await framesDuring(floor.page, () => panAround(floor.page));
//   await floor.stop();
//
// The middle button pans, the wheel zooms, the left button drags an item, and Ctrl+Z puts it back.

import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Camera, Rect } from '../src/model/scene.ts';
import { startBrowser } from '../src/platform/browser.ts';
import { debuggingPort } from '../src/platform/rehearsal.ts';
import { type AttachedPage, attach } from './attach.ts';

/** An item is a picture, by its path, or a coloured card. */
export type FloorItem = Rect & { picture?: string; color?: string; text?: string };
export type Plain = {
  items: readonly FloorItem[];
  /** The outlines of strokes, as SVG writes them. */
  strokes?: readonly string[];
  camera?: Camera;
  /** The page keeps it: whoever shows a board has to know it. */
  known?: object;
};
export type Floor = { page: AttachedPage; stop(): Promise<void> };

/** Without a display, the window is one that nobody sees. */
export async function openFloor(board: Plain, display?: string): Promise<Floor> {
  const pictures = [...new Set(board.items.flatMap(({ picture }) => picture ?? []))];
  const items = board.items.map((item) => ({ ...item, picture: item.picture && pictures.indexOf(item.picture) }));
  const data = JSON.stringify({ ...board, items });
  const html = `<!doctype html><title>Floor</title><style>${style}</style><div id="world"></div>
    <script>(${show})()</script>`;
  const server = createServer(async ({ url = '' }, response) => {
    const picture = pictures[Number(/^\/picture\/(\d+)/.exec(url)?.[1])];
    if (picture) response.writeHead(200, { 'Cache-Control': 'max-age=999' }).end(await readFile(picture));
    else response.writeHead(200, { 'Content-Type': 'text/html' }).end(url === '/board' ? data : html);
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');

  const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
  if (display) process.env['DISPLAY'] = display;
  const { port } = server.address() as AddressInfo;
  const { devtools, ended } = startBrowser({
    folder,
    port,
    door: port,
    address: 'http://floor.localhost/',
    headless: !display,
    attachable: true,
  });
  const page = await attach(await debuggingPort(folder), 'http://floor.localhost/');
  await makeAsLargeAsOurs(page);
  return {
    page,
    async stop() {
      devtools.send('Browser.close').catch(() => {});
      await ended;
      server.close();
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

async function makeAsLargeAsOurs(page: AttachedPage): Promise<void> {
  const { windowId } = await page.send('Browser.getWindowForTarget');
  const frame = await page.run(() => ({ width: outerWidth - innerWidth, height: outerHeight - innerHeight }));
  const bounds = { width: 1360 + frame.width, height: 900 + frame.height };
  await page.send('Browser.setWindowBounds', { windowId, bounds });
}

const style = `
  body { position: fixed; inset: 0; margin: 0; overflow: clip; background: #f2f3f7; font: 18px sans-serif }
  #world, #world * { position: absolute; user-select: none }
  #world { transform-origin: 0 0; will-change: transform }
  /* Something below all of it, or the browser makes a layer of each item that lies apart from the others. */
  #world::before { position: absolute; inset: -500000px; background: rgb(0 0 0 / 0.1%); content: '' }
  svg { overflow: visible; fill: none; stroke: #b7ee85; stroke-width: 3; pointer-events: none }`;

/** Runs in the page. */
async function show(): Promise<void> {
  const { items, strokes = [], camera = { x: 0, y: 0, z: 1 }, known } = await (await fetch('/board')).json();
  Object.assign(globalThis, { known });
  const world = document.getElementById('world')!;
  const move = (): void => {
    world.style.transform = `translate(${camera.x}px, ${camera.y}px) scale(${camera.z})`;
  };
  move();
  const all = document.createDocumentFragment();
  for (const { x, y, w, h, picture, color = '', text = '' } of items) {
    const element = document.createElement(picture === undefined ? 'div' : 'img');
    Object.assign(element.style, {
      left: `${x}px`,
      top: `${y}px`,
      width: `${w}px`,
      height: `${h}px`,
      background: color,
    });
    if (element instanceof HTMLImageElement) element.src = `/picture/${picture}`;
    else element.textContent = text;
    element.draggable = false;
    all.append(element);
  }
  const drawings = document.createElementNS('http://www.w3.org/2000/svg', 'svg');
  for (const stroke of strokes) {
    const path = document.createElementNS('http://www.w3.org/2000/svg', 'path');
    path.setAttribute('d', stroke);
    drawings.append(path);
  }
  all.append(drawings);
  world.append(all);

  addEventListener(
    'wheel',
    ({ clientX, clientY, deltaY }) => {
      const ratio = Math.exp(-deltaY * 0.0015);
      camera.x = clientX - (clientX - camera.x) * ratio;
      camera.y = clientY - (clientY - camera.y) * ratio;
      camera.z *= ratio;
      move();
    },
    { passive: true },
  );
  let back = (): void => {};
  addEventListener('keydown', (event) => event.ctrlKey && event.key === 'z' && back());
  addEventListener('pointerdown', ({ button, target, clientX, clientY }) => {
    const { x, y, z } = camera;
    const dragged = button === 0 && target instanceof HTMLElement && target !== world ? target : undefined;
    const follow = (event: PointerEvent): void => {
      const by = { x: event.clientX - clientX, y: event.clientY - clientY };
      if (dragged) dragged.style.translate = `${by.x / z}px ${by.y / z}px`;
      else {
        Object.assign(camera, { x: x + by.x, y: y + by.y });
        move();
      }
    };
    addEventListener('pointermove', follow);
    addEventListener('pointerup', () => removeEventListener('pointermove', follow), { once: true });
    if (dragged) back = () => (dragged.style.translate = '');
  });
}
