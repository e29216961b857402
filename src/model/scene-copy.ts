// A board on which something can be tried.

import { collections, type Scene } from './scene.ts';

/** Its records can be edited without touching those of the scene: what hangs in a field is replaced whole. */
export const copyScene = (scene: Scene): Scene =>
  Object.assign(
    { ...scene },
    ...collections.map((collection) => ({ [collection]: scene[collection].map((record) => ({ ...record })) })),
  );
