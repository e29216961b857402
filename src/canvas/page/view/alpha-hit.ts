// A locked picture lets clicks fall through where it is transparent. Its element takes no pointer then; an unseen
// shape of its opaque pixels does in its place, made once, so that nothing is worked out while one points.

import { alphaHitPath, alphaLocalPoint } from '../../../model/alpha-hit.ts';
import type { Asset, Item, Point } from '../../../model/scene.ts';
import { withSceneIndex } from '../../../model/scene-index.ts';
import { hearAll } from '../../../page/announcement.ts';
import { nextFrame } from '../../../page/frames.ts';
import { loadable } from '../../../page/loadable.ts';
import { svgNode } from '../../../page/svg.ts';
import { boardChanged } from '../board/edits.ts';
import { assets, boardLoaded, scene } from '../board/scene.ts';
import { itemLocked, reviewId, shownChanged } from '../board/shown.ts';
import { elementMade, nodes } from './items.ts';
import { seeThrough } from './targets.ts';

type Shape = { readonly width: number; readonly height: number; readonly path: string | null };
type Surface = Shape & { readonly svg: SVGSVGElement; readonly outline: SVGPathElement };

/** What an element has, or is to have: nothing yet while the picture is being read. */
const surfaces = new WeakMap<HTMLElement, { readonly url: string; surface?: Surface }>();

export function installLockedAlphaHit(): void {
  const work = (): void => withSceneIndex(scene, syncAll);
  hearAll([shownChanged, boardLoaded, boardChanged, elementMade], () => nextFrame(work));
  seeThrough.add((item, at) => {
    const element = nodes.get(item.id);
    return !!element && transparent(item, element, at);
  });
}

function syncAll(): void {
  for (const item of scene.items) {
    const asset = item.type === 'image' ? assets.get(item.assetId ?? '') : undefined;
    const element = asset?.hasAlpha && nodes.get(item.id);
    if (element) sync(element, asset, itemLocked(item) && !reviewId);
  }
}

function sync(element: HTMLElement, asset: Asset, enabled: boolean): void {
  const { url } = asset;
  const now = surfaces.get(element);
  if (enabled && now?.url === url) return;
  now?.surface?.svg.remove();
  element.classList.remove('clicks-through');
  surfaces.delete(element);
  if (!enabled) return;
  const wanted: { url: string; surface?: Surface } = { url };
  surfaces.set(element, wanted);
  shapeOf(asset).then(
    (shape) => {
      if (surfaces.get(element) !== wanted || !element.isConnected || shape.path === null) return;
      wanted.surface = surfaceOf(shape, shape.path);
      element.append(wanted.surface.svg);
      element.classList.add('clicks-through');
    },
    // The picture then goes on catching all clicks, as any other does.
    () => {},
  );
}

function surfaceOf(shape: Shape, path: string): Surface {
  const svg = svgNode('svg', {
    class: 'opaque-pixels',
    viewBox: `0 0 ${shape.width} ${shape.height}`,
    preserveAspectRatio: 'none',
    'aria-hidden': 'true',
  });
  const outline = svgNode('path', { d: path });
  svg.append(outline);
  return { ...shape, svg, outline };
}

function transparent(item: Item, element: HTMLElement, point: Point): boolean {
  const surface = surfaces.get(element)?.surface;
  if (!surface) return false;
  const { width, height, outline } = surface;
  const { x, y } = alphaLocalPoint(item, point, width, height);
  return x >= 0 && y >= 0 && x <= width && y <= height && !outline.isPointInFill(new DOMPoint(x, y));
}

/** The last few pictures' shapes by address, oldest first. */
const shapes = new Map<string, Promise<Shape>>();

function shapeOf(asset: Asset): Promise<Shape> {
  const { url } = asset;
  const known = shapes.get(url);
  if (known) return known;
  const shape = readShape(asset);
  shapes.set(url, shape);
  shape.catch(() => shapes.delete(url));
  if (shapes.size > 8) shapes.delete(shapes.keys().next().value!);
  return shape;
}

/** In pixels of the longer side. */
const samples = 512;

async function readShape({ url, large }: Asset): Promise<Shape> {
  const answer = await fetch(loadable(large ? `${url}?fit=${samples}` : url));
  if (!answer.ok) throw new Error('PNG unavailable');
  const file = await answer.blob();
  // The size stands at the beginning of the file, so the picture is never decoded larger than it is sampled.
  const header = new DataView(await file.slice(0, 33).arrayBuffer());
  const [fullWidth, fullHeight] = large ? [large.w, large.h] : [header.getUint32(16), header.getUint32(20)];
  if (!fullWidth || !fullHeight) throw new Error('Invalid PNG size');
  const scale = Math.min(1, samples / Math.max(fullWidth, fullHeight));
  const width = Math.max(1, Math.round(fullWidth * scale));
  const height = Math.max(1, Math.round(fullHeight * scale));

  const picture = await createImageBitmap(file, { resizeWidth: width, resizeHeight: height });
  const context = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })!;
  context.drawImage(picture, 0, 0);
  picture.close();
  return { width, height, path: alphaHitPath(context.getImageData(0, 0, width, height).data, width, height) };
}
