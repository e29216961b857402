// The world: the one element that the camera moves, with all that lies on the board inside it. The transform
// is written at most once a frame.

import { hearAll } from '../../../page/announcement.ts';
import { atRest, nextFrame } from '../../../page/frames.ts';
import { camera, cameraMoved, setViewport, viewport } from '../board/camera.ts';
import { looksChanged, prefs } from '../board/preferences.ts';
import { boardLoaded } from '../board/scene.ts';
import { drawingsShown } from './drawings.ts';
import { placesTaken } from './places.ts';

/** Closer dots would only turn the board grey: from afar, every second one is left out, or more. */
const leastTile = 10;
/** So many items and drawings move with ease without a layer of their own. */
const few = 100;

export const viewportElement = (): HTMLElement => document.getElementById('viewport')!;

/** Tables may lie over the board: then nothing on it is changed by a key, nor by what is pasted. */
export const isCovered = (): boolean => !viewportElement().checkVisibility({ visibilityProperty: true });

export function installWorld(): void {
  const view = viewportElement();
  const world = document.getElementById('world')!;
  const percent = document.getElementById('zoom-reset')!;
  const titleBar = document.getElementById('titlebar')!;
  const grid = document.getElementById('grid')!;
  // With a layer of its own from the beginning, it would hold up the page's first picture.
  grid.style.willChange = 'translate, scale';
  const showZoom = screenSizes('--shared-badge-scale');
  const showNear = screenSizes('--near-scale');
  let isMoving = false;
  let hasLayer = false;
  /** The zoom at which the camera began to move. */
  let begun = camera().z;
  /** From dot to dot, as they were last painted. */
  let dots = 0;
  /** The zoom that was last told to what keeps its size, and when. */
  let [shown, written] = [0, 0];
  let near = 1;

  const draw = (): void => {
    const { x, y, z } = camera();
    // The third number gives the world a layer. Without it, the browser would go through all elements in each frame.
    world.style.transform = `${hasLayer ? `translate3d(${x}px, ${y}px, 0)` : `translate(${x}px, ${y}px)`} scale(${z})`;
    // On a full board each of these sizes takes as long as all the rest: while it moves they follow now and then.
    if (!isMoving || !hasLayer || performance.now() - written > 200) writeSizes(z);
    drawGrid(x, y, z);
  };

  /**
   * To be painted in each frame would cost more than all else. So it is larger than the view, and on its way only shifted
   * and scaled, until its dots would look too large or too small.
   */
  const drawGrid = (x: number, y: number, z: number): void => {
    let tile = prefs.spacing * z;
    while (tile < leastTile) tile *= 2;
    if (!isMoving || tile < dots * 0.8 || tile > dots * 1.25) {
      if (tile !== dots) {
        grid.style.inset = `${-tile}px -25% -25% ${-tile}px`;
        grid.style.backgroundSize = `${tile}px ${tile}px`;
      }
      dots = tile;
    }
    const shift = (by: number): number => dots - tile + by - tile * Math.floor(by / tile);
    grid.style.translate = `${shift(x)}px ${shift(y)}px`;
    grid.style.scale = String(tile / dots);
  };

  const writeSizes = (z: number): void => {
    if (z === shown) return;
    shown = z;
    written = performance.now();
    showZoom(z);
    percent.textContent = `${Math.round(z * 100)}%`;
    // In steps, since each goes to every picture on the board.
    const step = Math.min(16, 2 ** Math.max(0, Math.round(Math.log2(z))));
    if (step === near) return;
    near = step;
    world.classList.toggle('near', near > 1);
    showNear(near);
  };

  cameraMoved.hear(() => {
    // On its way a full board is one layer, or the browser would put its layers together anew in each frame; to drop it
    // halfway would be a stutter. Sideways, its picture is only shifted. While it is zoomed, the browser had better make
    // that picture anew: one from close by is too large to be shown from afar.
    hasLayer ||= placesTaken() + drawingsShown() > few;
    world.style.willChange = hasLayer && camera().z === begun ? 'transform' : '';
    isMoving = true;
    rest.wait();
    nextFrame(draw);
  });
  const rest = atRest(() => {
    isMoving = hasLayer = false;
    begun = camera().z;
    world.style.willChange = '';
    nextFrame(draw);
  });
  hearAll([looksChanged, boardLoaded], () => nextFrame(draw));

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
function screenSizes(name: string): (zoom: number) => void {
  // What the page loads later lies beside the board.
  const sheets = [...document.styleSheets];
  let users: string | undefined;
  const sheet = new CSSStyleSheet();
  return (zoom) => {
    // So it stands in the styles. Most starts show an empty board, and to search all styles would hold up its first picture.
    if (users === undefined && zoom === 1) return;
    if (users === undefined) {
      users = usersOf(name, sheets);
      document.adoptedStyleSheets.push(sheet);
    }
    sheet.replaceSync(`${users} { ${name}: ${1 / zoom} }`);
  };
}

const usersOf = (name: string, sheets: readonly CSSStyleSheet[]): string =>
  sheets
    .flatMap((sheet) => [...sheet.cssRules])
    .filter((rule) => rule instanceof CSSStyleRule && rule.cssText.includes(`var(${name}`))
    .map((rule) => (rule as CSSStyleRule).selectorText)
    .join();
