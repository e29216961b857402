// Board L, the large board of every measurement: 5000 items in 500 nested groups, each on its own layer, and
// 2000 pen strokes of 300 points. It is the same at every call, and plain data as if read from a file.

import type { Annotation, Group, Item, Layer, Scene } from '../src/model/scene.ts';

export function boardL(): Scene {
  const random = sequence();
  const whole = (below: number): number => Math.floor(random() * below);
  const id = (): string =>
    [8, 4, 4, 4, 12].map((length) => Array.from({ length }, () => whole(16).toString(16)).join('')).join('-');

  const groups: Group[] = [];
  for (let at = 0; at < 500; at++)
    groups.push({
      id: id(),
      name: `Group ${at}`,
      x: (at % 25) * 4000,
      y: Math.floor(at / 25) * 3000,
      collapsed: at % 40 === 39,
      // Every fifth lies within the one before it.
      parentId: at % 5 === 4 ? groups[at - 1]!.id : null,
    });

  const items: Item[] = [];
  const layers: Layer[] = [];
  for (let at = 0; at < 5000; at++) {
    const group = groups[Math.floor(at / 10)]!;
    const item: Item = {
      id: id(),
      ...(at % 5 === 0 ? note(whole(400)) : media(at, id())),
      x: group.x + (at % 4) * 620,
      y: group.y + (Math.floor(at / 4) % 3) * 480,
      w: 500,
      h: 281.25,
      locked: at % 50 === 0,
      groupId: group.id,
    };
    item.layerId = `layer-${item.id}`;
    items.push(item);
    layers.push({ id: item.layerId, name: item.name, auto: true, owner: item.id, visible: true });
  }

  const annotations: Annotation[] = [];
  for (let at = 0; at < 2000; at++) {
    // Pointers move by whole pixels; the zoom gives the points their many digits.
    const zoom = 1.1 ** (whole(20) - 10);
    let [x, y] = [whole(100_000), whole(60_000)];
    const points = Array.from({ length: 300 }, () => ({
      x: (x += whole(9) - 3) / zoom,
      y: (y += whole(9) - 4) / zoom,
    }));
    annotations.push({ id: id(), type: 'pen', points, color: '#b7ee85', width: 3, opacity: 1 });
  }
  return { colorLibraryId: id(), version: 1, items, annotations, groups, layers, camera: { x: 0, y: 0, z: 1 } };
}

const note = (length: number) =>
  ({
    type: 'note',
    name: 'Note',
    text: 'What we said about this one. '.repeat(20).slice(0, length),
    noteColor: '#e8d9aa',
    textRuns: [{ start: 0, end: 4, key: 'bold', value: true }],
  }) as const;

const media = (at: number, assetId: string) =>
  ({ type: at % 50 === 1 ? 'video' : 'image', name: `Photo ${at}.png`, assetId }) as const;

/** Numbers from 0 to 1 that look random and are the same each time. */
function sequence(): () => number {
  let state = 7;
  return () => (state = (state * 48_271) % 2_147_483_647) / 2_147_483_647;
}
