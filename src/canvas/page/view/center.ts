// Bringing one object to the middle of the view, as large as it is.

import type { Annotation, Item } from '../../../model/scene.ts';
import { seenBounds } from '../../strokes.ts';
import { camera, moveCamera, viewport } from '../board/camera.ts';
import { parentOf } from '../board/shown.ts';

export function center(thing: Item | Annotation): void {
  const { x, y, w, h } = 'points' in thing ? seenBounds(thing, parentOf(thing)) : thing;
  const { z } = camera();
  moveCamera({ x: viewport.w / 2 - (x + w / 2) * z, y: viewport.h / 2 - (y + h / 2) * z, z });
}
