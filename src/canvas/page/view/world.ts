// The world: the one element that the camera moves, with all that lies on the board inside it. The transform
// is written at most once a frame.

import { hearAll } from '../../../page/announcement.ts';
import { make } from '../../../page/elements.ts';
import { nextFrame } from '../../../page/frames.ts';
import { camera, cameraMoved, isFar, setViewport, viewport } from '../board/camera.ts';
import { looksChanged, prefs } from '../board/preferences.ts';
import { boardLoaded } from '../board/scene.ts';
import { isCrowded } from './places.ts';

/** Closer dots would only turn the board grey: from afar, every second one is left out, or more. */
const leastTile = 10;

export const viewportElement = (): HTMLElement => document.getElementById('viewport')!;

export function installWorld(): void {
  const view = viewportElement();
  const world = document.getElementById('world')!;
  const drawings = document.getElementById('annotations')!;
  const percent = document.getElementById('zoom-reset')!;
  const titleBar = document.getElementById('titlebar')!;
  const grid = make('div', { id: 'grid' });
  view.prepend(grid);
  const showZoom = screenSizes();
  let still = 0;
  /** As they were last written, and when. */
  let [dots, shown, written] = [0, 0, 0];

  const isHeavy = (): boolean => isCrowded() && (isFar() || world.classList.contains('far'));

  const draw = (): void => {
    const { x, y, z } = camera();
    world.style.transform = `translate(${x}px, ${y}px) scale(${z})`;
    // On a crowded board each of these sizes takes as long as all the rest: while it moves they follow now and then.
    if (!still || !isHeavy() || performance.now() - written > 100) writeSizes(z);
    grid.style.translate = `${x - dots * Math.floor(x / dots)}px ${y - dots * Math.floor(y / dots)}px`;
  };

  const writeSizes = (z: number): void => {
    let tile = prefs.spacing * z;
    while (tile < leastTile) tile *= 2;
    // One dot wider and higher than the view, it only has to be shifted: to be painted in each frame would cost more
    // than all else.
    if (tile !== dots) {
      dots = tile;
      grid.style.inset = `${-tile}px 0 0 ${-tile}px`;
      grid.style.backgroundSize = `${tile}px ${tile}px`;
    }
    if (z === shown) return;
    shown = z;
    written = performance.now();
    showZoom(z);
    percent.textContent = `${Math.round(z * 100)}%`;
  };

  cameraMoved.hear(() => {
    // A layer of its own makes moving cheap; kept after zooming in, it would leave all blurred. The whole world has
    // one only when it is crowded and shows no texts: otherwise the browser takes longer for that than it saves.
    world.style.willChange = isHeavy() ? 'transform' : '';
    drawings.style.willChange = isHeavy() ? '' : 'transform';
    clearTimeout(still);
    still = window.setTimeout(() => {
      still = 0;
      world.style.willChange = drawings.style.willChange = '';
      nextFrame(work);
    }, 150);
    nextFrame(work);
  });
  const work = { draw };
  hearAll([looksChanged, boardLoaded], () => nextFrame(work));

  const measure = (): void => {
    const { x, y, width, height } = view.getBoundingClientRect();
    // The bar's height, and not its place: it may be out of the way now, and comes when the pointer gets there.
    const now = { x, y, w: width, h: height, top: Math.max(0, titleBar.offsetHeight - y) };
    if (Object.entries(now).some(([key, value]) => value !== viewport[key as keyof typeof now])) setViewport(now);
  };
  new ResizeObserver(measure).observe(view);
  measure();
  draw();
}

/**
 * Tells the zoom to whatever keeps its size on the screen, and to nothing else: handed down from the world to all that
 * lies on a large board, each step would take half a second.
 */
function screenSizes(): (zoom: number) => void {
  const users = [...document.styleSheets]
    .flatMap((sheet) => [...sheet.cssRules])
    .filter((rule) => rule instanceof CSSStyleRule && rule.cssText.includes('var(--shared-badge-scale'))
    .map((rule) => (rule as CSSStyleRule).selectorText);
  const sheet = new CSSStyleSheet();
  document.adoptedStyleSheets.push(sheet);
  return (zoom) => {
    sheet.replaceSync(`${users.join()} { --shared-badge-scale: ${1 / zoom} }`);
  };
}
