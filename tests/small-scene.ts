// Small boards for tests: each record has what it needs, and the test says what matters.

import type { Annotation, Group, Item, Scene } from '../src/model/scene.ts';

export const board = (records: Partial<Scene> = {}): Scene => ({
  colorLibraryId: '',
  version: 1,
  items: [],
  annotations: [],
  groups: [],
  layers: [],
  camera: { x: 0, y: 0, z: 1 },
  ...records,
});

/** An image of 100 × 100 at 0, 0. */
export const item = (id: string, fields: Partial<Item> = {}): Item => ({
  id,
  type: 'image',
  name: id,
  ...{ x: 0, y: 0, w: 100, h: 100 },
  locked: false,
  ...fields,
});

/** A pen stroke from 0, 0 to 100, 100. */
export const drawing = (id: string, fields: Partial<Annotation> = {}): Annotation => ({
  id,
  type: 'pen',
  points: [
    { x: 0, y: 0 },
    { x: 100, y: 100 },
  ],
  width: 3,
  ...fields,
});

export const group = (id: string, fields: Partial<Group> = {}): Group => ({
  id,
  name: id,
  ...{ x: 0, y: 0 },
  collapsed: false,
  ...fields,
});
