// The rows of the layers palette that stand for layers, for the items on them, and for layers without any.

import { isolated } from '../../../model/isolated.ts';
import { layerBranch, shiftItems } from '../../../model/layers.ts';
import type { Item, Layer } from '../../../model/scene.ts';
import { make } from '../../../page/elements.ts';
import { icon } from '../../../page/icons.ts';
import type { Row } from '../../../page/row-list.ts';
import { counted } from '../../../text/counted.ts';
import { scene } from '../board/scene.ts';
import { selected, setSelection } from '../board/selection.ts';
import { renameField } from '../view/rename-field.ts';
import { layerActions } from './layer-actions.ts';
import { layerEdit, wireDrag, wireItemDrop, wireLayerDrop } from './layer-drop.ts';
import {
  colorField,
  drawColor,
  drawFold,
  drawState,
  foldButton,
  nameButton,
  nameButtons,
  part,
  rowButton,
} from './row-parts.ts';

/**
 * What a layer's row shows at one drawing. Whatever can change comes in through here; makeLayer
 * gets nothing but the id, and its handlers look the layer up when they are used.
 */
type LayerPlace = {
  readonly layer: Layer;
  readonly depth: number;
  /** How many items are in its branch, and whether any of them is selected. */
  readonly count: number;
  readonly isHolding: boolean;
  /**
   * Also false for an automatic layer that has several items but no layers inside: its items are
   * listed, but can't be folded away.
   */
  readonly canFold: boolean;
  /** It stands for its one item, which has no row of its own. */
  readonly isItem: boolean;
};

/**
 * Searches the scene as it is now, and finds nothing once the layer has been removed.
 */
const layerOf = (id: string): Layer | undefined => scene.layers.find((layer) => layer.id === id);

/** Edits the layer if it is still there. */
const editLayer = (id: string, how: (layer: Layer) => unknown): unknown =>
  layerEdit(() => {
    const layer = layerOf(id);
    if (layer) how(layer);
  });

/**
 * The word in front of the id keeps keys apart: layer L and the row for its emptiness share an id,
 * and become 'layer L' and 'empty L'.
 */
export const layerRow = (place: LayerPlace): Row => ({
  key: `layer ${place.layer.id}`,
  make: () => makeLayer(place.layer.id),
  draw: (row) => drawLayer(row, place),
});

/**
 * Builds the row and its handlers without the layer's name, colour or state, which drawLayer fills
 * in. The two meet only in the class names, such as '.row-fold' and '.row-eye', so a class must
 * change in both.
 */
function makeLayer(id: string): HTMLElement {
  // With the role of an image, the label that drawLayer sets is read out in place of the bare
  // number.
  const count = make('span', { className: 'layer-count figure', role: 'img' });
  const row = make(
    'div',
    { className: 'list-row layer-row' },
    foldButton(id),
    colorField('Layer color', (color) => editLayer(id, (layer) => (layer.color = color))),
    nameButton(
      () => selectBranch(id),
      (button) => rename(button, id),
    ),
    count,
    rowButton('', 'row-eye', () => editLayer(id, (layer) => (layer.visible = layer.visible === false))),
    layerActions(id),
  );
  wireDrag(row, 'layer', id);
  wireLayerDrop(row, id);
  return row;
}

function drawLayer(row: HTMLElement, { layer, depth, count, isHolding, canFold, isItem }: LayerPlace): void {
  row.style.setProperty('--depth', String(depth));
  // Set even without a colour, so that a row drawn before doesn't keep the old one.
  row.style.setProperty('--layer-color', layer.color ?? 'transparent');
  // A row that stands for its only item is marked as selected itself. Any other layer is merely
  // marked as holding something selected.
  row.classList.toggle('selected', isHolding && isItem);
  row.classList.toggle('holding', isHolding && !isItem);
  // A layer without the property counts as visible. The eye's handler follows the same rule:
  // undefined or true becomes false, and false becomes true.
  const isVisible = layer.visible !== false;
  row.classList.toggle('hidden-branch', !isVisible);
  drawFold(part(row, '.row-fold'), layer.id, 'Fold or expand layer', canFold);
  drawColor(part(row, '.row-color'), layer.color);
  const name = part(row, '.row-name');
  name.textContent = layer.name;
  name.title = `Select layer ${isolated(layer.name)}`;
  const total = part(row, '.layer-count');
  total.textContent = String(count);
  total.ariaLabel = counted(count, 'asset');
  drawState(part(row, '.row-eye'), isVisible, isVisible ? 'eye' : 'eyeoff', isVisible ? 'Hide layer' : 'Show layer');
  nameButtons(row, '.row-fold, .row-color, .row-eye', layer.name);
  const more = part(row, '.row-more');
  more.title = more.ariaLabel = `Layer actions: ${isolated(layer.name)}`;
}

/**
 * Selects the items of the whole branch, not just those directly on the layer. A branch without
 * items gives an empty list, and so an empty selection.
 */
function selectBranch(id: string): void {
  const branch = layerBranch(scene, id);
  setSelection(scene.items.filter(({ layerId }) => branch.has(layerId!)).map((item) => item.id));
}

/**
 * The old name is read when the field opens, but the layer is looked up again on confirming, as it
 * may be gone by then. Once `auto` is false, a layer with one item no longer shares a row with it:
 * the item gets a row below, and the layer can be folded.
 */
function rename(button: HTMLElement, id: string): void {
  renameField(button, layerOf(id)?.name ?? '', {
    label: 'Rename layer',
    limit: 100,
    // From now on the name is the user's, and no longer that of its item.
    confirm: (name) => editLayer(id, (layer) => Object.assign(layer, { name, auto: false })),
  });
}

/**
 * First and last are meant within the item's own layer and in the order of the list, where the
 * first is the topmost.
 */
type ItemPlace = {
  readonly item: Item;
  readonly depth: number;
  readonly isFirst: boolean;
  readonly isLast: boolean;
};

export const itemRow = (place: ItemPlace): Row => ({
  key: `item ${place.item.id}`,
  make: () => makeItem(place.item.id),
  draw: (row) => drawItem(row, place),
});

function makeItem(id: string): HTMLElement {
  // Direction 1 is forward, which is up in the list, since the palette shows the topmost first.
  const shift = (direction: 1 | -1) => () => layerEdit(() => shiftItems(scene, [id], direction));
  const row = make(
    'div',
    { className: 'list-row item-row' },
    nameButton(() => setSelection([id])),
    rowButton('↑', 'row-up', shift(1), 'Move asset forward in layer'),
    rowButton('↓', 'row-down', shift(-1), 'Move asset backward in layer'),
  );
  wireDrag(row, 'asset', id);
  wireItemDrop(row, id);
  return row;
}

function drawItem(row: HTMLElement, { item, depth, isFirst, isLast }: ItemPlace): void {
  row.style.setProperty('--depth', String(depth));
  row.classList.toggle('selected', selected.has(item.id));
  const name = part(row, '.row-name');
  // An item with an empty name shows its type. Title and button labels are taken from the text
  // just set, so all of them agree.
  name.textContent = item.name || item.type;
  name.title = `Select ${isolated(name.textContent)}`;
  nameButtons(row, '.row-up, .row-down', name.textContent);
  part<HTMLButtonElement>(row, '.row-up').disabled = isFirst;
  part<HTMLButtonElement>(row, '.row-down').disabled = isLast;
}

export const emptyRow = ({ id, name }: Layer, depth: number): Row => ({
  key: `empty ${id}`,
  make() {
    // The palette adds this row only to a layer with neither layers nor items inside, so removing
    // that single layer leaves nothing without a parent.
    const remove = (): unknown => layerEdit(() => (scene.layers = scene.layers.filter((layer) => layer.id !== id)));
    const row = make(
      'div',
      { className: 'list-row empty-row muted' },
      make('span', { className: 'one-line' }, 'Drop a layer or asset here'),
      rowButton(icon('close'), 'row-remove', remove, 'Remove empty layer'),
    );
    // The row stands for the inside of its layer, so whatever is dropped here goes into it, at any
    // height of the row.
    wireLayerDrop(row, id, true);
    return row;
  },
  draw(row) {
    row.style.setProperty('--depth', String(depth));
    // Completes the button's name with that of the layer, as in "Remove empty layer: L", which
    // tells several such buttons apart.
    nameButtons(row, '.row-remove', name);
  },
});
