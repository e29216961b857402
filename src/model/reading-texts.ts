// The check of a board lets any value pass as a name or a text. Everything that shows or edits them relies on text.

import type { Scene } from './scene.ts';

/** Puts text in the place of whatever else a foreign board has there, and answers the board. */
export function readTexts(scene: Scene): Scene {
  for (const item of scene.items) item.name = asText(item.name);
  for (const record of [...scene.items, ...scene.annotations])
    if (record.text !== undefined) record.text = asText(record.text);
  return scene;
}

const asText = (value: unknown): string =>
  typeof value === 'string' ? value : typeof value === 'number' || typeof value === 'boolean' ? String(value) : '';
