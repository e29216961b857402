// Boxes of canvas texts that are as high as their texts: a model can't know how these break into lines.

import { fontSize } from '../../../canvas/text-style.ts';
import { demand } from '../../../model/reading.ts';
import type { Annotation } from '../../../model/scene.ts';
import { within } from '../../../model/within.ts';
import { make } from '../../../page/elements.ts';
import { paintRich, styleText } from '../../../text/page/paint.ts';

const shaping = ['text', 'textRuns', 'fontSize', 'fontFamily', 'bold', 'italic', 'textWidth'] as const;

/** The drawing with a box for its text, if that is another than before. */
export function withTextHeight(drawing: Annotation, before: Annotation | undefined): Annotation {
  if (drawing.type !== 'text' || (before && shaping.every((field) => drawing[field] === before[field]))) return drawing;
  demand(!!drawing.text?.trim(), 'A text without words can’t be seen. To take one away, delete it.');
  const display = make('div', { className: 'canvas-text-display' });
  paintRich(display, { ...drawing });
  styleText(display, drawing, fontSize(drawing));
  display.style.cssText += `position: fixed; visibility: hidden; height: auto; width: ${drawing.textWidth}px`;
  document.getElementById('world')!.append(display);
  // The world may be zoomed, which this doesn't see.
  const height = display.scrollHeight;
  display.remove();
  return { ...drawing, textHeight: within.textBox(height) };
}
