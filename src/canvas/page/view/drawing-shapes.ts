// The elements of drawings, one way of drawing for each type. Each writes only what differs from what is there.

import { arrowGeometry, strokeParts } from '../../../model/outlines.ts';
import { listed } from '../../../model/points.ts';
import type { Annotation } from '../../../model/scene.ts';
import { svgNode, write } from '../../../page/svg.ts';
import { type Geometry, halfLine, inPlace, type Placement, penTolerance, placement, shapeLine } from '../../strokes.ts';
import { textColor } from '../../text-style.ts';

/** What is to be seen. */
type Look = {
  readonly drawing: Annotation;
  readonly geometry: Geometry;
  /** How strongly the lines show, and how strongly all of it does. */
  readonly opacity: number;
  readonly strength: number;
  readonly zoom: number;
  /** While many drawings follow the pointer, a line may be a little too thick or thin until they are let go. */
  readonly rough: boolean;
};

export type Face = {
  /** Another one when a stroke has grown long. */
  readonly element: SVGGraphicsElement;
  draw(look: Look): void;
  /** Is it drawn less exactly than can be seen at this zoom? */
  isCoarse?(zoom: number): boolean;
};

/** A drawing is turned about the middle of its box. */
export function turn({ rotation }: Annotation, { box }: Geometry): string {
  return rotation ? `rotate(${rotation} ${box.x + box.w / 2} ${box.y + box.h / 2})` : '';
}

const color = (drawing: Annotation): string => drawing.color ?? textColor;
const lineWidth = (drawing: Annotation, geometry: Geometry): number => 2 * halfLine(drawing, geometry);

/**
 * A pen or highlighter stroke. Its path is costly, so it stays as it is while the stroke is only moved, scaled or
 * coloured. A long one consists of several paths.
 */
export class Stroke implements Face {
  element: SVGPathElement | SVGGElement = svgNode('path');
  /** Of several paths; a single one needn't be remembered. */
  #parts: readonly string[] | undefined;
  #drawn: Geometry | undefined;
  #tolerance = 0;
  /** What was shown last, and how the path lies to it. */
  #shown: Geometry | undefined;
  #placed: Placement | undefined;

  isCoarse(zoom: number): boolean {
    return !!this.#drawn && this.#tolerance > 2 * penTolerance(this.#drawn, zoom);
  }

  draw({ drawing, geometry, opacity, strength, zoom, rough }: Look): void {
    const { from, by } = geometry.carried ?? { from: geometry, by: { x: 0, y: 0 } };
    let placed = from === this.#shown ? this.#placed : this.#drawn && placement(this.#drawn, from);
    const isEven = placed && Math.abs(placed.sx / placed.sy - 1) < 0.01;
    const isCoarse = placed && this.#tolerance * placed.sx > 2 * penTolerance(geometry, zoom);
    if (!placed || (!rough && (!isEven || isCoarse))) {
      this.#redraw(from, zoom);
      placed = inPlace;
    }
    this.#shown = from;
    this.#placed = placed;
    const { sx, sy } = placed;
    const [x, y] = [placed.x + by.x, placed.y + by.y];
    const moved = sx === 1 && sy === 1 ? (x || y ? `translate(${x} ${y})` : '') : `matrix(${sx} 0 0 ${sy} ${x} ${y})`;
    const faded = opacity * strength === 1 ? '' : opacity * strength;
    // Fading the line alone spares the browser a layer, but several paths would show where they meet.
    const isOne = this.element instanceof SVGPathElement;
    write(this.element, {
      stroke: color(drawing),
      'stroke-width': lineWidth(drawing, geometry) / Math.sqrt(sx * sy),
      fill: 'none',
      'stroke-opacity': isOne ? faded : '',
      opacity: isOne ? '' : faded,
      transform: `${turn(drawing, geometry)} ${moved}`.trim(),
    });
  }

  #redraw(geometry: Geometry, zoom: number): void {
    this.#tolerance = penTolerance(geometry, zoom);
    const next = strokeParts(listed(geometry.points), this.#tolerance);
    if (next.length > 1 && this.element instanceof SVGPathElement) {
      const group = svgNode('g');
      for (const { name, value } of this.element.attributes) if (name !== 'd') group.setAttribute(name, value);
      this.element.replaceWith(group);
      this.element = group;
      this.#parts = undefined;
    }
    const { element } = this;
    if (element instanceof SVGPathElement) {
      element.setAttribute('d', next[0] ?? '');
    } else {
      while (element.childElementCount > next.length) element.lastElementChild!.remove();
      for (const [i, part] of next.entries()) {
        const path = element.children[i] ?? element.appendChild(svgNode('path'));
        if (part !== this.#parts?.[i]) path.setAttribute('d', part);
      }
    }
    this.#parts = next.length > 1 ? next : undefined;
    this.#drawn = geometry;
  }
}

export function arrow(): Face {
  const [shaft, head] = [svgNode('path', { 'stroke-linecap': 'butt' }), svgNode('path', { stroke: 'none' })];
  const element = svgNode('g');
  element.append(shaft, head);
  return {
    element,
    draw({ drawing, geometry, opacity, strength }) {
      const { points, width } = geometry;
      const paths = arrowGeometry(points.at(0)!, points.at(-1)!, width);
      write(shaft, { d: paths.shaft });
      write(head, { d: paths.head, fill: color(drawing) });
      write(element, {
        stroke: color(drawing),
        'stroke-width': width,
        fill: 'none',
        opacity: opacity * strength,
        transform: turn(drawing, geometry),
      });
    },
  };
}

/** A shape. What fills it stays opaque, however faint its line. */
export function shape(drawing: Annotation): Face {
  const kind = drawing.shape ?? 'box';
  const element = svgNode(kind === 'box' ? 'rect' : kind === 'ellipse' ? 'ellipse' : 'polygon');
  return {
    element,
    draw({ drawing, geometry, opacity, strength }) {
      const [p, q] = [geometry.points.at(0)!, geometry.points.at(-1)!];
      const [x, y, w, h] = [Math.min(p.x, q.x), Math.min(p.y, q.y), Math.abs(p.x - q.x), Math.abs(p.y - q.y)];
      const isFilled = /^#[0-9a-f]{6}$/i.test(drawing.fill ?? '');
      write(element, {
        ...(kind === 'box'
          ? { x, y, width: w, height: h, rx: 2 }
          : kind === 'ellipse'
            ? { cx: x + w / 2, cy: y + h / 2, rx: w / 2, ry: h / 2 }
            : {
                points: shapeLine(kind, p, q)
                  .slice(0, -1)
                  .flatMap((corner) => [corner.x, corner.y])
                  .join(' '),
              }),
        stroke: color(drawing),
        'stroke-width': geometry.width,
        'stroke-opacity': isFilled ? opacity : opacity * strength,
        fill: isFilled ? drawing.fill! : 'none',
        opacity: isFilled ? strength : 1,
        transform: turn(drawing, geometry),
      });
    },
  };
}
