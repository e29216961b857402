// The frame around several selected objects, with handles that scale and turn them all together. The frame lies in
// the world but is measured in screen pixels: scaled lines can't get thinner than one pixel before they are scaled.

import { members } from '../../../model/layout.ts';
import type { Rect } from '../../../model/scene.ts';
import { withSceneIndex } from '../../../model/scene-index.ts';
import { type Handle, handles, selectionSnapshot } from '../../../model/selection-transform.ts';
import { hearAll } from '../../../page/announcement.ts';
import { make, update } from '../../../page/elements.ts';
import { nextFrame } from '../../../page/frames.ts';
import { accessChanged, canEdit } from '../board/access.ts';
import { camera, cameraMoved } from '../board/camera.ts';
import { boardChanged } from '../board/edits.ts';
import { boardLoaded, scene } from '../board/scene.ts';
import {
  groupSelection,
  movingGroups,
  selected,
  selectedAnnotations,
  selectedDrawings,
  selectedItems,
  selectionChanged,
} from '../board/selection.ts';
import { assetFocus, itemLocked, reviewId, shownChanged } from '../board/shown.ts';
import { tool, toolChanged } from '../board/tool.ts';
import { touched } from '../board/touched.ts';

type Framed = { items: string[]; annotations: string[]; groups: string[] };

/** What the frame holds; nothing when there is none, and single objects show handles of their own. */
export const framedSelection = (): Framed | undefined =>
  withSceneIndex(scene, () => {
    if (selected.size + selectedAnnotations.size < 2) return undefined;
    if (!canEdit() || tool !== 'select' || reviewId || assetFocus || isOneGroup()) return undefined;
    const free = (records: readonly Parameters<typeof itemLocked>[0][]) =>
      records.flatMap((record) => (record && !itemLocked(record) ? [record.id] : []));
    const items = free(selectedItems());
    const annotations = selectedAnnotations.size ? free(selectedDrawings()) : [];
    if (items.length + annotations.length < 2) return undefined;
    return { items, annotations, groups: movingGroups().map((group) => group.id) };
  });

/** A group alone has its border to drag. */
function isOneGroup(): boolean {
  const [group] = groupSelection;
  return (
    !!group && groupSelection.size === 1 && !selectedAnnotations.size && members(scene, group).length === selected.size
  );
}

export function installSelectionTransform(): void {
  const frame = make('div', { id: 'selection-transform', hidden: true }, ...handles.map(handleElement));
  document.getElementById('world')!.append(frame);

  let box: Rect | undefined;
  const place = (): void => {
    if (!box) return;
    const { z } = camera();
    frame.style.translate = `${box.x}px ${box.y}px`;
    frame.style.scale = String(1 / z);
    frame.style.width = `${Math.max(1, box.w) * z}px`;
    frame.style.height = `${Math.max(1, box.h) * z}px`;
  };
  const refresh = (): void => {
    const framed = framedSelection();
    box = framed && selectionSnapshot(scene, framed.items, framed.annotations, [], false).box;
    update(frame, { hidden: !box });
    document.body.classList.toggle('several-selected', !!box);
    place();
  };
  const soon = (): void => nextFrame(refresh);
  hearAll([selectionChanged, shownChanged, toolChanged, accessChanged, boardLoaded, boardChanged, touched], soon);
  cameraMoved.hear(() => nextFrame(place));
}

function handleElement(handle: Handle): HTMLElement {
  const turns = handle === 'rotate';
  // No button element: presses on those never reach the board.
  const element = make('div', {
    className: 'selection-handle',
    role: 'button',
    ariaLabel: turns ? 'Rotate selection' : `Resize selection ${handle}`,
    title: turns ? 'Rotate selection · Shift snaps to 45°' : 'Resize selection',
  });
  element.dataset['handle'] = handle;
  return element;
}

/** The handle of the frame that an event is on. */
export const selectionHandle = ({ target }: Event): Handle | undefined =>
  target instanceof HTMLElement && target.matches('.selection-handle')
    ? (target.dataset['handle'] as Handle)
    : undefined;
