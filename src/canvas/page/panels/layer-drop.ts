// Dragging the rows of the layers palette onto each other, and the one way in which the palette edits the board.

import { assignLayer, moveLayer, type Placement } from '../../../model/layers.ts';
import { hearDrag } from '../../../page/elements.ts';
import { run } from '../../../page/results.ts';
import { edit } from '../board/edits.ts';
import { scene } from '../board/scene.ts';
import { editable } from '../view/targets.ts';
import { setFolded } from './folding.ts';

/** What a dragged row carries: the id of a layer, of an item or of a group. */
const dragTypes = {
  layer: 'application/x-pelliton-layer',
  asset: 'application/x-pelliton-asset',
  group: 'application/x-quillfen-manager-group',
} as const;
export type Kind = keyof typeof dragTypes;

/** One undo step; or nothing, and a sentence for the user. */
export const layerEdit = run((change: () => void) => {
  edit(change);
});

/** Lets the row be dragged as one of that kind. */
export function wireDrag(row: HTMLElement, kind: Kind, id: string): void {
  row.draggable = true;
  row.addEventListener('dragstart', (event) => {
    const field = document.activeElement;
    if (editable(event.target) || (field && row.contains(field) && editable(field))) {
      event.preventDefault();
      return;
    }
    event.dataTransfer!.setData(dragTypes[kind], id);
    event.dataTransfer!.effectAllowed = 'move';
    row.classList.add('dragging');
  });
  row.addEventListener('dragend', () => {
    row.classList.remove('dragging');
    for (const marked of document.querySelectorAll<HTMLElement>('#layers-list [data-drop]')) unmark(marked);
  });
}

const unmark = (row: HTMLElement): unknown => delete row.dataset['drop'];

type Drop = (dropped: { kind: Kind; id: string; placement: Placement }) => void;

/** Takes dragged rows of these kinds; `place` says where one would land. */
export function wireDrop(
  row: HTMLElement,
  kinds: readonly Kind[],
  place: (event: DragEvent, kind: Kind) => Placement,
  drop: Drop,
): void {
  const carried = ({ dataTransfer }: DragEvent): Kind | undefined =>
    kinds.find((kind) => dataTransfer?.types.includes(dragTypes[kind]));
  hearDrag(row, (event) => {
    const kind = carried(event);
    if (!kind) return;
    event.preventDefault();
    event.dataTransfer!.dropEffect = 'move';
    row.dataset['drop'] = place(event, kind);
  });
  row.addEventListener('dragleave', ({ relatedTarget }) => {
    if (!(relatedTarget instanceof Node && row.contains(relatedTarget))) unmark(row);
  });
  row.addEventListener('drop', (event) => {
    const kind = carried(event);
    unmark(row);
    if (!kind) return;
    event.preventDefault();
    drop({ kind, id: event.dataTransfer!.getData(dragTypes[kind]), placement: place(event, kind) });
  });
}

/** Layers land above, below or in the target; items always in it. */
export function wireLayerDrop(row: HTMLElement, targetLayerId: string, insideOnly = false): void {
  const place = ({ clientY }: DragEvent, kind: Kind): Placement => {
    if (insideOnly || kind === 'asset') return 'inside';
    const { top, height } = row.getBoundingClientRect();
    const part = (clientY - top) / height;
    return part < 0.23 ? 'above' : part > 0.77 ? 'below' : 'inside';
  };
  wireDrop(row, ['layer', 'asset'], place, ({ kind, id, placement }) => {
    void layerEdit(() => {
      if (kind === 'layer') moveLayer(scene, id, targetLayerId, placement);
      else if (scene.items.some((item) => item.id === id)) assignLayer(scene, [id], targetLayerId);
    });
    setFolded(targetLayerId, false);
  });
}

/** An item that is dropped on another lands directly above it. */
export function wireItemDrop(row: HTMLElement, targetId: string): void {
  wireDrop(
    row,
    ['asset'],
    () => 'above',
    ({ id }) =>
      void layerEdit(() => {
        const [target, dropped] = [targetId, id].map((each) => scene.items.find((item) => item.id === each));
        if (!target || !dropped) return;
        assignLayer(scene, [id], target.layerId!);
        if (target === dropped) return;
        const others = scene.items.filter((item) => item !== dropped);
        scene.items = others.toSpliced(others.indexOf(target) + 1, 0, dropped);
      }),
  );
}
