// Drawings on an item as the lines that guests of a review link see. Their page knows lines alone, so shapes and arrows
// are sent as outlines.

import { drawingGeometry, shapeLine } from '../../canvas/strokes.ts';
import { clamp } from '../../model/clamp.ts';
import { isColor } from '../../model/colors.ts';
import { listed } from '../../model/points.ts';
import { centerOf, turned } from '../../model/rotation.ts';
import type { Annotation, Item, Point } from '../../model/scene.ts';
import { type Line, lineBase, type Stroke, strokeLimits, usualStyle } from './threads.ts';

type Points = readonly Readonly<Point>[];

/** Nothing for what can't be shown as a line: canvas texts, and drawings on a further page of a PDF. */
export function drawingData(drawing: Annotation, item: Item): Line | undefined {
  const { type, color, width, opacity, page, rotation, baseWidth } = drawing;
  if (type === 'text' || (page ?? 1) > 1 || !drawing.points.length) return undefined;
  let line = listed(drawing.points);
  if (type === 'box' || type === 'arrow' || rotation) {
    // Proportions and angles are right only in the item's own units.
    const geometry = drawingGeometry(drawing, item);
    const middle = centerOf(geometry.box);
    line = outline(drawing, listed(geometry.points), geometry.width)
      .map((point) => turned(point, middle, rotation))
      .map(({ x, y }) => ({ x: x / item.w, y: y / item.h }));
  }
  const isWide = type === 'highlighter';
  const { min, max } = strokeLimits.width;
  const bold = (width * (isWide ? 5 : 1) * lineBase) / (baseWidth || lineBase);
  return {
    stroke: thinned(line.map(({ x, y }) => [clamp(x, 0, 1), clamp(y, 0, 1)] as const)),
    style: {
      color: isColor(color) ? color : usualStyle.color,
      width: clamp(bold, min, max),
      opacity: opacity ?? (isWide ? 0.35 : 1),
    },
  };
}

function outline({ type, shape }: Annotation, points: Points, width: number): Points {
  const [first, last] = [points[0]!, points.at(-1)!];
  if (type === 'arrow') return arrow(first, last, Math.max(12, 4 * width));
  if (type !== 'box') return points;
  return shapeLine(shape ?? 'box', first, last);
}

/** The shaft, and a barb of that length on each side of the tip. */
function arrow(from: Readonly<Point>, to: Readonly<Point>, length: number): Points {
  const direction = Math.atan2(to.y - from.y, to.x - from.x);
  const barb = (angle: number): Point => ({
    x: to.x - length * Math.cos(direction + angle),
    y: to.y - length * Math.sin(direction + angle),
  });
  return [from, to, barb(0.5), to, barb(-0.5)];
}

/** Evenly, with the last point kept. */
function thinned(stroke: Stroke): Stroke {
  if (stroke.length <= strokeLimits.points) return stroke;
  const step = Math.ceil(stroke.length / (strokeLimits.points - 1));
  return stroke.filter((_, at) => at % step === 0 || at === stroke.length - 1);
}
