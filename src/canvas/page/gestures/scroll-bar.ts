// The scroll bar of a text that is longer than its box. The browser moves the bars that it draws there by itself;
// where they take no room, the text's right edge is there to be dragged.

import { turned } from '../../../model/rotation.ts';
import type { Point } from '../../../model/scene.ts';
import { boxOnBoard } from '../../strokes.ts';
import { camera } from '../board/camera.ts';
import { scene } from '../board/scene.ts';
import { parentOf } from '../board/shown.ts';
import { typing } from '../text/typing.ts';
import type { Start } from './gesture.ts';

const texts = '.note, .canvas-text-display, .inline-text-editor';

export const scrollText: Start = ({ event }) => {
  const text = event.target instanceof Element ? event.target.closest<HTMLElement>(texts) : null;
  const range = text ? text.scrollHeight - text.clientHeight : 0;
  if (!text || range <= 1) return undefined;
  const bar = text.offsetWidth - text.clientWidth;
  const toText = intoText(text);
  const { x, y } = toText(event);
  if (x < text.offsetWidth - (bar || 11)) return undefined;
  if (bar) return 'done';

  const thumb = Math.max(18, text.clientHeight ** 2 / text.scrollHeight);
  const way = Math.max(1, text.clientHeight - thumb);
  const top = (text.scrollTop / range) * way;
  // From beside the thumb it jumps under the pointer.
  if (y < top || y > top + thumb) text.scrollTop = ((y - thumb / 2) / way) * range;
  const from = text.scrollTop;
  return {
    move: (to) => (text.scrollTop = from + ((toText(to.event).y - y) / way) * range),
    end: () => {},
  };
};

/** Answers where a pointer is in the box of a text, however that is turned. */
function intoText(text: HTMLElement): (pointer: { clientX: number; clientY: number }) => Point {
  const { left, top, width, height } = text.getBoundingClientRect();
  const turn = -rotationOf(text);
  const { z } = camera();
  return ({ clientX, clientY }) => {
    const fromMiddle = { x: clientX - left - width / 2, y: clientY - top - height / 2 };
    const { x, y } = turned(fromMiddle, { x: 0, y: 0 }, turn);
    return { x: x / z + text.offsetWidth / 2, y: y / z + text.offsetHeight / 2 };
  };
}

function rotationOf(text: HTMLElement): number {
  const owner = text.closest<HTMLElement>('[data-annotation], [data-id]');
  const id = typing?.editor === text ? typing.record.id : (owner?.dataset['annotation'] ?? owner?.dataset['id']);
  const drawing = scene.annotations.find((each) => each.id === id);
  if (drawing) return boxOnBoard(drawing, parentOf(drawing)).rotation;
  return scene.items.find((item) => item.id === id)?.rotation ?? 0;
}
