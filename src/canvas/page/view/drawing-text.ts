// Canvas texts at rest, as page content among the drawings. While one is being written, the editor hides it.

import { make } from '../../../page/elements.ts';
import { svgNode, write } from '../../../page/svg.ts';
import { paintRich, styleText } from '../../../text/page/paint.ts';
import { fontSize, textColor } from '../../text-style.ts';
import { shownText } from '../board/shown-text.ts';
import { type Face, turn } from './drawing-shapes.ts';
import { scrollIfLong } from './scrolling.ts';

export function canvasText(): Face {
  const display = make('div', { className: 'canvas-text-display may-scroll' });
  const element = svgNode('foreignObject');
  element.append(display);
  let painted = '';
  return {
    element,
    draw({ drawing, geometry, opacity, strength }) {
      const { text, textRuns, underline, strike } = drawing;
      const content = JSON.stringify([text, textRuns, underline, strike]);
      // A copy, since looking at a board must not change it.
      if (content !== painted) paintRich(display, { ...drawing, text: shownText(text) });
      painted = content;

      styleText(display, drawing, fontSize(drawing) * geometry.scale);
      display.style.setProperty('--text-scale', String(geometry.scale));
      display.style.color = drawing.color ?? textColor;
      const { x, y, w, h } = geometry.box;
      scrollIfLong(display);
      write(element, { x, y, width: w, height: h, opacity: opacity * strength, transform: turn(drawing, geometry) });
    },
  };
}
