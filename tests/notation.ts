// Boards in a line, for tests. 'a0 !b200,50 ~s10' is image a at x 0, above it the locked image b at (200, 50),
// and the stroke s that begins at x 10. '#g a0@g' is the group g with a in it; '#h@g' lies within g.
// scene() reads this. text() writes it: items, drawings, then groups, each in their order.

import type { Point, Scene } from '../src/model/scene.ts';
import type { Records } from '../src/model/scene-index.ts';
import { board, drawing, group, item } from './small-scene.ts';

export function scene(line: string): Scene {
  const read = board();
  for (const part of line.split(' ').filter(Boolean)) {
    const match = /^(!?)([~#]?)([a-z]+)(-?[\d.]+)?(?:,(-?[\d.]+))?(?:@([a-z]+))?$/i.exec(part);
    if (!match) throw new Error(`No board can be read from "${part}".`);
    const [, lock, kind, id = '', x = '0', y = '0', within] = match;
    const at = { x: Number(x), y: Number(y) };
    const locked = lock ? { locked: true } : {};
    const groupId = within ? { groupId: within } : {};
    if (kind === '~') read.annotations.push(drawing(id, { points: strokeFrom(at), ...locked, ...groupId }));
    else if (kind === '#') read.groups.push(group(id, { ...at, ...locked, ...(within ? { parentId: within } : {}) }));
    else read.items.push(item(id, { ...at, ...locked, ...groupId }));
  }
  return read;
}

const strokeFrom = ({ x, y }: Point): Point[] => [
  { x, y },
  { x: x + 100, y: y + 100 },
];

export function text({ items, annotations, groups }: Pick<Records, 'items' | 'annotations' | 'groups'>): string {
  const part = (kind: string, id: string, at: Point | undefined, locked?: boolean, within?: string | null): string => {
    const place = at ? `${at.x}${at.y ? `,${at.y}` : ''}` : '';
    return `${locked ? '!' : ''}${kind}${id}${place}${within ? `@${within}` : ''}`;
  };
  return [
    ...items.map((record) => part('', record.id, record, record.locked, record.groupId)),
    ...annotations.map((record) => part('~', record.id, record.points.at(0), record.locked, record.groupId)),
    ...groups.map((record) =>
      part('#', record.id, record.x || record.y ? record : undefined, record.locked, record.parentId),
    ),
  ].join(' ');
}
