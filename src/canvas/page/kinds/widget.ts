// How widgets get onto the board and how their code is changed, each as one step.

import type { Item, Rect, Widget } from '../../../model/scene.ts';
import { uid } from '../../../page/ids.ts';
import { requireEdit } from '../board/access.ts';
import { addItems } from '../board/add-items.ts';
import { centerPoint } from '../board/camera.ts';
import { edit } from '../board/edits.ts';
import { scene } from '../board/scene.ts';
import { itemLocked } from '../board/shown.ts';
import { setTool } from '../board/tool.ts';

const usual = { w: 480, h: 360 };

const called = (name: string): Pick<Item, 'name' | 'text'> => ({ name, text: `Widget: ${name}` });

/** Adds a widget on top of everything and selects it; without a rectangle, in the middle of the view. */
export function addWidget(widget: Widget, name: string, rect: Rect = aboutCenter()): Item {
  const item: Item = { id: uid(), type: 'note', ...called(name), widget, ...rect, locked: false };
  addItems(item);
  setTool('select');
  return item;
}

function aboutCenter(): Rect {
  const { x, y } = centerPoint();
  return { x: x - usual.w / 2, y: y - usual.h / 2, ...usual };
}

export function editWidget(item: Item, widget: Widget, name = item.name): void {
  requireEdit();
  if (itemLocked(item)) throw new Error('Unlock this widget to edit it.');
  if (!scene.items.includes(item)) throw new Error('This widget is no longer on the board.');
  edit(() => Object.assign(item, called(name), { widget }));
}
