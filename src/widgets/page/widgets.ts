// Widgets on the board's page: how they are drawn, shown and reached.

import { scene } from '../../canvas/page/board/scene.ts';
import { doubleClicks } from '../../canvas/page/gestures/double-click.ts';
import { widgetMakers } from '../../canvas/page/gestures/outline-boxes.ts';
import { addWidget } from '../../canvas/page/kinds/widget.ts';
import { ownMenus } from '../../canvas/page/panels/right-click.ts';
import { unsettled } from '../../canvas/page/text/typing.ts';
import { kinds, nodes } from '../../canvas/page/view/items.ts';
import { run } from '../../page/results.ts';
import { library, mountWidget, type WidgetElement } from './element.ts';
import { installPreviews } from './previews.ts';

export function installWidgets(): void {
  installPreviews();
  kinds.add({ fits: (item) => !!item.widget, make: mountWidget });
  widgetMakers.add((rect) => {
    const { id } = addWidget({ version: 1, html: '', css: '', js: '' }, 'Widget', rect);
    (nodes.get(id) as WidgetElement | undefined)?._widgetWrite?.();
  });

  const tool = document.getElementById('widgets-open')!;
  const chooseWidget = (event: Event): void => {
    event.preventDefault();
    void run(async () => (await library()).openLibrary((...chosen) => void addWidget(...chosen)))();
  };
  tool.addEventListener('contextmenu', chooseWidget);
  // Anywhere else the keys that stand for a right click open a menu of the board.
  tool.addEventListener('keydown', (event) => {
    if (event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey)) chooseWidget(event);
  });
  ownMenus.add(({ target, clientX, clientY }) => {
    const widget = (target as Element).closest<WidgetElement>('.widget-reference:not([data-widget="unfinished"])');
    widget?._widgetMenu?.(clientX, clientY);
    return !!widget;
  });
  doubleClicks.add(({ clientX, clientY }) => {
    // The board holds the pointer, and so the event's target is the board.
    const title = document.elementFromPoint(clientX, clientY)?.closest('.widget-reference > header');
    (title?.parentElement as WidgetElement | undefined)?._widgetRename?.();
    return !!title;
  });

  unsettled.add(() => {
    for (const { id, widget } of scene.items) if (widget) (nodes.get(id) as WidgetElement)._widgetSettle?.();
  });
}
