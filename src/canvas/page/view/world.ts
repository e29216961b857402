// The world: the one element that the camera moves, with all that lies on the board inside it. The transform
// is written at most once a frame.

import { nextFrame } from '../../../page/frames.ts';
import { camera, cameraMoved, setViewport, viewport } from '../board/camera.ts';
import { looksChanged, prefs } from '../board/preferences.ts';
import { boardLoaded } from '../board/scene.ts';

/** Closer dots would only turn the board grey: from afar, every second one is left out, or more. */
const leastTile = 10;

export const viewportElement = (): HTMLElement => document.getElementById('viewport')!;

export function installWorld(): void {
  const view = viewportElement();
  const world = document.getElementById('world')!;
  const percent = document.getElementById('zoom-reset')!;
  let still = 0;

  const draw = (): void => {
    const { x, y, z } = camera();
    world.style.transform = `translate(${x}px, ${y}px) scale(${z})`;
    world.style.setProperty('--shared-badge-scale', String(1 / z));
    let tile = prefs.spacing * z;
    while (tile < leastTile) tile *= 2;
    view.style.backgroundSize = `${tile}px ${tile}px`;
    view.style.backgroundPosition = `${x}px ${y}px`;
    percent.textContent = `${Math.round(z * 100)}%`;
  };

  cameraMoved.hear(() => {
    // A layer of its own makes moving cheap; kept after zooming in, it would leave everything blurred.
    world.style.willChange = 'transform';
    clearTimeout(still);
    still = window.setTimeout(() => (world.style.willChange = ''), 150);
    nextFrame(work);
  });
  const work = { draw };
  looksChanged.hear(() => nextFrame(work));
  boardLoaded.hear(() => nextFrame(work));

  const measure = (): void => {
    const box = view.getBoundingClientRect();
    const now = { x: box.x, y: box.y, w: box.width, h: box.height };
    if (now.x !== viewport.x || now.y !== viewport.y || now.w !== viewport.w || now.h !== viewport.h) setViewport(now);
  };
  new ResizeObserver(measure).observe(view);
  measure();
  draw();
}
