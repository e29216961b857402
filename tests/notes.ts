// Boards of notes and drawings, as large as need be, for measurements.

import type { Scene } from '../src/model/scene.ts';
import { board, drawing, item } from './small-scene.ts';

/** Notes in rows; the first one lies free, beside whatever is imported. Each drawing has so many points. */
export function notes(count: number, drawings = 0, points = 2): Scene {
  const items = Array.from({ length: count }, (_, at) =>
    item(at ? `n${at}` : 'held', {
      ...{ type: 'note', name: 'Note', text: `Note ${at}`, w: 200, h: 120 },
      ...(at ? { x: (at % 70) * 220, y: 900 + Math.floor(at / 70) * 140 } : { x: 1170, y: 300 }),
    }),
  );
  const annotations = Array.from({ length: drawings }, (_, at) => {
    const [x, y] = [(at % 250) * 60, 900 + Math.floor(at / 250) * 50];
    const step = 40 / (points - 1);
    return drawing(`d${at}`, {
      points: Array.from({ length: points }, (_, nth) => ({ x: x + nth * step, y: y + (nth * step) / 2 })),
    });
  });
  return board({ items, annotations });
}
