// Widgets come with the first one on the board, or once the page rests.

import { scene } from '../../canvas/page/board/scene.ts';
import { widgetMakers } from '../../canvas/page/gestures/outline-boxes.ts';
import { addWidget } from '../../canvas/page/kinds/widget.ts';
import { kinds, remake } from '../../canvas/page/view/items.ts';
import { later } from '../../page/later.ts';
import { run } from '../../page/results.ts';
import { library } from './library-entry.ts';

export function installWidgetEntry(): void {
  const widgets = later(
    () => import('./widgets.ts'),
    ({ installWidgets }) => {
      installWidgets();
      for (const item of scene.items) if (item.widget) remake(item);
    },
  );
  // An empty place, until then.
  kinds.add({
    fits: (item) => !!item.widget,
    make() {
      void widgets();
      return {};
    },
  });
  widgetMakers.add((rect) => addWidget({ version: 1, html: '', css: '', js: '' }, 'Widget', rect));

  const tool = document.getElementById('widgets-open')!;
  const chooseWidget = (event: Event): void => {
    event.preventDefault();
    void run(async () => (await library()).openLibrary(addWidget))();
  };
  tool.addEventListener('contextmenu', chooseWidget);
  // Anywhere else the keys that stand for a right click open a menu of the board.
  tool.addEventListener('keydown', (event) => {
    if (event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey)) chooseWidget(event);
  });
}
