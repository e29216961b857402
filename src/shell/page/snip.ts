// Lies over one screen, shows it as it was captured, and lets the user drag a rectangle over it.

import type { Rect } from '../../model/scene.ts';
import { byId } from '../../page/elements.ts';
import type { SnipFrame } from '../snip-bridge.ts';

const [capture, selection, size] = [byId<HTMLImageElement>('capture'), byId('selection'), byId('size')];

/** Of the screen. The window may be a pixel off, and begins its life on another one; the picture may not. */
let [width, height] = [0, 0];

/** There once the picture shows, and gone once a selection was sent. */
let frame: SnipFrame | undefined;
let start: { x: number; y: number } | undefined;

async function show(): Promise<void> {
  const next = await snip.frame();
  ({ w: width, h: height } = next.view);
  Object.assign(capture, { width, height });
  capture.src = next.url;
  await capture.decode();
  frame = next;
  // Two frames later the picture is on the screen. A window that isn't shown yet gets none.
  await new Promise((painted) => {
    requestAnimationFrame(() => requestAnimationFrame(painted));
    setTimeout(painted, 100);
  });
  snip.ready();
}

function areaTo({ clientX, clientY }: PointerEvent): Rect {
  const { x, y } = start ?? { x: 0, y: 0 };
  const [right, bottom] = [within(clientX, width), within(clientY, height)];
  return { x: Math.min(x, right), y: Math.min(y, bottom), w: Math.abs(right - x), h: Math.abs(bottom - y) };
}

const within = (at: number, end: number) => Math.min(Math.max(at, 0), end);

function draw({ x, y, w, h }: Rect, pixels: SnipFrame): void {
  Object.assign(selection.style, { left: `${x}px`, top: `${y}px`, width: `${w}px`, height: `${h}px` });
  size.textContent = `${Math.round((w * pixels.width) / width)} × ${Math.round((h * pixels.height) / height)} px`;
  size.classList.toggle('inside', y < 32);
}

function select(on: boolean): void {
  document.body.classList.toggle('selecting', on);
  selection.hidden = !on;
  if (!on) start = undefined;
}

addEventListener('pointerdown', (event) => {
  if (event.button !== 0 || !frame || start || (event.target as Element).closest('button')) return;
  start = { x: within(event.clientX, width), y: within(event.clientY, height) };
  document.body.setPointerCapture(event.pointerId);
  draw(areaTo(event), frame);
  select(true);
});
addEventListener('pointermove', (event) => {
  if (start && frame) draw(areaTo(event), frame);
});
addEventListener('pointerup', (event) => {
  if (!start || event.button !== 0) return;
  const area = areaTo(event);
  if (area.w < 3 || area.h < 3) return select(false);
  frame = undefined;
  start = undefined;
  snip.finish(area);
});
addEventListener('pointercancel', () => select(false));
addEventListener('contextmenu', (event) => {
  event.preventDefault();
  snip.cancel();
});
addEventListener('keydown', ({ key }) => {
  if (key === 'Escape') snip.cancel();
});
byId('cancel').onclick = () => snip.cancel();

show().catch(() => snip.cancel());
