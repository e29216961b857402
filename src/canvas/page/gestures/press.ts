// What lies under a press, read from the page once. All gestures decide by this.

import type { Corner } from '../../../model/corners.ts';
import type { Point } from '../../../model/scene.ts';
import { localPoint, worldPoint } from '../board/camera.ts';
import { scene } from '../board/scene.ts';
import { itemLocked } from '../board/shown.ts';
import { editable, isUi } from '../view/targets.ts';

export type Press = {
  readonly event: PointerEvent;
  /** In the world, and in the viewport. */
  readonly at: Point;
  readonly screen: Point;
  readonly on: /** A bar, menu, button or text field; a link while Ctrl or Cmd is held. */
    | 'controls'
    /** A handle that resizes (with `corner`) or turns an item or a drawing. */
    | 'handle'
    | 'rotation'
    /** The text of a sticky note. */
    | 'note'
    | 'item'
    | 'drawing'
    /** The frame of a group or its label; with `corner`, the handle of its border. */
    | 'group'
    | 'board';
  readonly id?: string;
  readonly corner?: Corner;
  readonly label?: boolean;
};

export function readPress(event: PointerEvent): Press {
  const press = { event, at: worldPoint(event), screen: localPoint(event) };
  const target = event.target instanceof Element ? event.target : document.body;
  const near = (selector: string): HTMLElement | SVGElement | null => target.closest(selector);

  const border = near('.group-resize-handle');
  if (border) return { ...press, on: 'group', id: border.dataset['group'], corner: corner(border) };
  const rotation = near('.rotation-handle');
  if (rotation)
    return { ...press, on: 'rotation', id: rotation.dataset['rotateItem'] ?? rotation.dataset['annotation'] };
  const handle = near('.resize-handle');
  if (handle)
    return {
      ...press,
      on: 'handle',
      id: handle.dataset['item'] ?? handle.dataset['annotation'],
      corner: corner(handle),
    };

  const followsLink = (event.ctrlKey || event.metaKey) && near('a[href]');
  if (isUi(target) || editable(target) || followsLink) return { ...press, on: 'controls' };

  const drawing = near('[data-annotation]')?.dataset['annotation'];
  // A locked one can't be taken: the press is for the item that it is on, or for the board.
  const isHeld = !!drawing && itemLocked(scene.annotations.find(({ id }) => id === drawing));
  if (drawing && !isHeld) return { ...press, on: 'drawing', id: drawing };
  const item = near('.reference');
  if (item) return { ...press, on: item.querySelector(':scope > .note') ? 'note' : 'item', id: item.dataset['id'] };
  const group = near('[data-group]');
  if (group) return { ...press, on: 'group', id: group.dataset['group'], label: !!near('.group-label') };
  return { ...press, on: 'board' };
}

const corner = (handle: HTMLElement | SVGElement): Corner => (handle.dataset['corner'] as Corner | undefined) ?? 'se';
