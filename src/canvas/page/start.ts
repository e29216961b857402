// The parts of the board's page, in the order in which they are put in place: lower ones first, since
// announcements are heard in that order.

import { installReskinChrome } from '../../chrome/page/chrome.ts';
import { installDialogDismiss } from '../../chrome/page/dialogs.ts';
import { installFloatingHeaderDrag } from '../../chrome/page/header-drag.ts';
import { installKeyboardSettings } from '../../chrome/page/keyboard-settings.ts';
import { panelLayout } from '../../chrome/page/panel-layout.ts';
import { installWindowButtons } from '../../chrome/page/window-buttons.ts';
import { doubleClicks, installDoubleClick } from './gestures/double-click.ts';
import { installGestures } from './gestures/gesture.ts';
import { begin } from './gestures/order.ts';
import { installWheel } from './gestures/wheel.ts';
import { checklist } from './kinds/checklist.ts';
import { image } from './kinds/image.ts';
import { note } from './kinds/note.ts';
import { installAppearance } from './panels/appearance.ts';
import { installStatus } from './panels/status.ts';
import { installToolbox } from './panels/toolbox.ts';
import { editTextAt } from './text/canvas-text.ts';
import { installTextFormat } from './text/format-bar.ts';
import { installLockedAlphaHit } from './view/alpha-hit.ts';
import { installDrawingHandles } from './view/drawing-handles.ts';
import { installDrawings } from './view/drawings.ts';
import { installHandles } from './view/handles.ts';
import { installItems, kinds } from './view/items.ts';
import { installMarks } from './view/marks.ts';
import { installSelectionTransform } from './view/selection-frame.ts';
import { installWorld, viewportElement } from './view/world.ts';

export function start(): void {
  installFloatingHeaderDrag();
  installDialogDismiss();
  installWindowButtons();
  installKeyboardSettings();
  installReskinChrome();
  void installAppearance();
  installWorld();
  installItems();
  kinds.add(image);
  kinds.add(note);
  kinds.add(checklist);
  installMarks();
  installDrawings();
  installLockedAlphaHit();
  installHandles();
  installDrawingHandles();
  installSelectionTransform();
  installTextFormat();
  const rail = document.getElementById('toolbox')!;
  panelLayout(rail, rail, 'tools');
  installToolbox();
  installStatus();
  installGestures(viewportElement(), begin);
  installWheel(viewportElement());
  installDoubleClick(viewportElement());
  doubleClicks.add(editTextAt);
}
