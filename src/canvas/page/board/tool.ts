// The tool in hand, and what it draws with.

import { clamp } from '../../../model/clamp.ts';
import type { Shape } from '../../../model/scene.ts';
import { announcement } from '../../../page/announcement.ts';
import { keep, kept, keptFields } from '../../../page/storage.ts';

export type Tool =
  'select' | 'note' | 'checklist' | 'pen' | 'highlighter' | 'arrow' | 'box' | 'text' | 'eraser' | 'widget';

export let tool: Tool = 'select';
/** Space is held: the board pans, whatever the tool. */
export let spaceDown = false;
export let shapeKind: Shape = 'box';
export let shapeFill: string | undefined;

export const toolChanged = announcement();

export function setTool(next: Tool): void {
  tool = next;
  toolChanged.tell();
}

export function holdSpace(down: boolean): void {
  if (down === spaceDown) return;
  spaceDown = down;
  toolChanged.tell();
}

export function setShape(kind: Shape, fill: string | undefined): void {
  shapeKind = kind;
  shapeFill = fill;
  toolChanged.tell();
}

const opacityKey = 'tool-opacities';
const opacities = new Map(Object.entries(keptFields(opacityKey)));

/** In percent. */
export function toolOpacity(): number {
  const value = opacities.get(tool);
  // Within the slider, whatever was stored: a board with a stronger stroke couldn't be saved.
  if (Number.isFinite(value)) return clamp(value as number, 0, 100);
  return tool === 'highlighter' ? 35 : 100;
}

export function setToolOpacity(percent: number): void {
  opacities.set(tool, percent);
  keep(opacityKey, JSON.stringify(Object.fromEntries(opacities)));
}

const attachmentKey = 'drawing-attachment';

/** New drawings belong to the image under them. Otherwise they lie on the board. */
export let attachesDrawings = kept(attachmentKey) === 'image';

export function attachDrawings(attaches: boolean): void {
  attachesDrawings = attaches;
  keep(attachmentKey, attaches ? 'image' : 'board');
}
