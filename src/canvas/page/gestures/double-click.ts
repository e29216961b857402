// A double-click brings an asset close, or edits what is written where it lands.

import { openList } from '../../../page/announcement.ts';
import { worldPoint } from '../board/camera.ts';
import { scene } from '../board/scene.ts';
import { reviewId } from '../board/shown.ts';
import { spaceDown, tool } from '../board/tool.ts';
import { editTextAt } from '../text/canvas-text.ts';
import { fitAsset } from '../view/focus.ts';
import { editable, hitItem, isUi } from '../view/targets.ts';

/** Asked first; answers true when the double-click was its own, such as on a canvas text. */
export const doubleClicks = openList<(event: MouseEvent) => boolean>();

export function installDoubleClick(viewport: HTMLElement): void {
  viewport.addEventListener('dblclick', (event) => {
    if (tool !== 'select' || spaceDown || editable(event.target) || isUi(event.target)) return;
    // On what is under review, only texts can be opened.
    if (reviewId) {
      editTextAt(event);
      return;
    }
    for (const takes of doubleClicks) if (takes(event)) return;
    const own = event.target instanceof Element && event.target.closest<HTMLElement>('.reference')?.dataset['id'];
    const item = own ? scene.items.find(({ id }) => id === own) : hitItem(worldPoint(event));
    if (!item || item.type === 'note') return;
    event.preventDefault();
    fitAsset(item);
  });
}
