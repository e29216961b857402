// Widgets on the board's page: how they are drawn, shown and reached.

import { busyWith } from '../../canvas/page/board/busy.ts';
import { scene } from '../../canvas/page/board/scene.ts';
import { doubleClicks } from '../../canvas/page/gestures/double-click.ts';
import { ownMenus } from '../../canvas/page/panels/right-click.ts';
import { unsettled } from '../../canvas/page/text/typing.ts';
import { kinds, nodes } from '../../canvas/page/view/items.ts';
import { mountWidget, type WidgetElement } from './element.ts';
import { installPreviews } from './previews.ts';

export function installWidgets(): void {
  installPreviews();
  kinds.add({ fits: (item) => !!item.widget, make: mountWidget });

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

  busyWith.add(() => !!document.activeElement?.closest('.widget-code-editor'));
  unsettled.add(() => {
    for (const { id, widget } of scene.items) if (widget) (nodes.get(id) as WidgetElement)._widgetSettle?.();
  });
}
