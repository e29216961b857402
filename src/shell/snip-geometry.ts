// Which pixels of a captured screen lie under a selection drawn over it.

import type { Rect, Size } from '../model/scene.ts';

type PixelCrop = { x: number; y: number; width: number; height: number };

/** `view` is the size of the overlay page that the selection was drawn in, `image` that of the capture. */
export function pixelCrop(selection: Rect, view: Size, image: Size): PixelCrop {
  const sizes = [view.w, view.h, image.w, image.h];
  const numbers = [selection.x, selection.y, selection.w, selection.h, ...sizes];
  if (!numbers.every(Number.isFinite) || sizes.some((size) => size <= 0)) throw new Error('Invalid capture selection.');
  const [left, right] = span(selection.x, selection.w, view.w);
  const [top, bottom] = span(selection.y, selection.h, view.h);
  if (right - left < 3 || bottom - top < 3) throw new Error('Drag a larger area to capture.');
  const x = Math.floor((left * image.w) / view.w);
  const y = Math.floor((top * image.h) / view.h);
  return {
    x,
    y,
    width: Math.min(image.w, Math.ceil((right * image.w) / view.w)) - x,
    height: Math.min(image.h, Math.ceil((bottom * image.h) / view.h)) - y,
  };
}

/** Both ends of a stretch that may have been drawn backwards, held within the view. */
function span(from: number, length: number, end: number): [number, number] {
  const within = (at: number) => Math.min(Math.max(at, 0), end);
  return [within(Math.min(from, from + length)), within(Math.max(from, from + length))];
}
