// The layers palette: the tree of layers with what lies on them, the topmost first, and below it the tree of groups.

import type { Item, Layer } from '../../../model/scene.ts';
import { listsBy } from '../../../model/scene-index.ts';
import { startOf } from '../../../model/start-of.ts';
import { hearAll } from '../../../page/announcement.ts';
import { make } from '../../../page/elements.ts';
import { nextFrame } from '../../../page/frames.ts';
import { type Row, rowList } from '../../../page/row-list.ts';
import { boardChanged } from '../board/edits.ts';
import { boardLoaded, scene } from '../board/scene.ts';
import { selected, selectedAnnotations, selectedDrawings, selectionChanged, setSelection } from '../board/selection.ts';
import { setSolo, shownChanged, soloGroup, soloLayer } from '../board/shown.ts';
import { command } from './buttons.ts';
import { folded, foldingChanged } from './folding.ts';
import { renderManagerGroups } from './group-tree.ts';
import { emptyRow, itemRow, layerRow } from './layer-row.ts';
import { installNewLayers } from './new-layer.ts';
import { clearRow, headingRow, nameButton } from './row-parts.ts';

const panel = (): HTMLElement => document.getElementById('layers-panel')!;
/**
 * Set by installLayers, which has to run before anything is rendered.
 */
let show: (rows: readonly Row[]) => void;

export function installLayers(): void {
  show = rowList(document.getElementById('layers-list')!);
  command('layers-toggle', () => setOpen(!!panel().hidden));
  command('layers-close', () => setOpen(false));
  // A hidden palette asks for no drawing; setOpen draws it when it is shown again.
  const soon = (): void => {
    if (!panel().hidden) nextFrame(renderLayers);
  };
  // All that the rows are built from: the selection, solo, folding, and the board itself, whether
  // loaded or edited.
  hearAll([selectionChanged, shownChanged, foldingChanged, boardLoaded, boardChanged], soon);
  installNewLayers();
}

function setOpen(isOpen: boolean): void {
  const toggle = document.getElementById('layers-toggle')!;
  // Has to be read before the panel is hidden, since a hidden element can't keep the focus. The
  // toggle then takes it over, but only if it was in the panel.
  const hadFocus = panel().contains(document.activeElement);
  panel().hidden = !isOpen;
  toggle.ariaExpanded = String(isOpen);
  toggle.classList.toggle('active', isOpen);
  if (isOpen) renderLayers();
  else if (hadFocus) toggle.focus();
}

/** Shows the palette's rows as the board stands. */
function renderLayers(): void {
  // Asked again, because the palette may have been closed between the request and the frame.
  if (panel().hidden) return;
  show([
    ...(soloLayer ? [clearRow('Clear solo', () => setSolo({ group: soloGroup }))] : []),
    ...layerRows(),
    ...drawingRows(),
    ...(scene.groups.length ? renderManagerGroups() : []),
  ]);
}

function layerRows(): Row[] {
  if (!scene.layers.length) {
    const text = 'New references each start on a layer. Add a named layer to collect them.';
    return [{ key: 'no layers', height: 52, make: () => make('p', { className: 'hint list-note' }, text) }];
  }
  // Layers at the top level are listed under null. Only what can be reached from there gets a row.
  const children = listsBy(scene.layers, (layer) => layer.parentId || null);
  const items = listsBy(scene.items, (item) => item.layerId);
  const [counts, holding] = totals(items);
  const rows: Row[] = [];
  // Adds the layer's row, then the layers inside it with all of theirs, then its own items, each
  // topmost first and one step deeper.
  const add = (layer: Layer, depth: number): void => {
    const inside = children.get(layer.id) ?? [];
    const own = items.get(layer.id) ?? [];
    // An automatic layer with a single item and nothing else is shown as that item, in one row.
    const isItem = !!layer.auto && own.length === 1 && !inside.length;
    const canFold = inside.length > 0 || (!layer.auto && own.length > 0);
    const count = counts.get(layer)!;
    rows.push(layerRow({ layer, depth, count, isHolding: holding.has(layer), canFold, isItem }));
    // A layer may still be marked as folded after it has lost its contents. Asking canFold first
    // keeps its row for drops in view.
    if (canFold && folded.has(layer.id)) return;
    for (const child of inside.toReversed()) add(child, depth + 1);
    if (!layer.auto || own.length > 1)
      for (const [i, item] of own.toReversed().entries())
        rows.push(itemRow({ item, depth: depth + 1, isFirst: !i, isLast: i === own.length - 1 }));
    if (!inside.length && !own.length) rows.push(emptyRow(layer, depth + 1));
  };
  for (const layer of (children.get(null) ?? []).toReversed()) add(layer, 0);
  return rows;
}

/** How many items are in each layer's branch, and which branches hold a selected one. */
function totals(items: ReadonlyMap<string | undefined, readonly Item[]>): [Map<Layer, number>, Set<Layer>] {
  const counts = new Map<Layer, number>();
  const holding = new Set<Layer>();
  const byId = new Map(scene.layers.map((layer) => [layer.id, layer]));
  // Stored bottom to top, each layer comes before those in it: from the end, all within it is known already.
  for (const layer of scene.layers.toReversed()) {
    const own = items.get(layer.id) ?? [];
    // What the layers inside have passed up, plus its own items. For K(a L(b c)), L comes first
    // with 2 and adds them to K, which then reaches 2 + 1 = 3.
    const count = (counts.get(layer) ?? 0) + own.length;
    counts.set(layer, count);
    if (own.some(({ id }) => selected.has(id))) holding.add(layer);
    const around = byId.get(layer.parentId!);
    if (!around) continue;
    counts.set(around, (counts.get(around) ?? 0) + count);
    // Goes up one step only; the layer around passes it on when its own turn comes, until the top
    // level is reached.
    if (holding.has(layer)) holding.add(around);
  }
  return [counts, holding];
}

function drawingRows(): Row[] {
  // Without selected drawings, the heading is left out too.
  if (!selectedAnnotations.size) return [];
  const labels = { pen: 'Brush stroke', box: 'Shape', highlighter: 'highlighter', arrow: 'arrow', text: 'text' };
  const rows = selectedDrawings().map(
    ({ id, type, text }): Row => ({
      key: `drawing ${id}`,
      make() {
        // Several drawings can be listed; a click narrows the selection to this one.
        const name = nameButton(() => setSelection([], [], [id], id));
        // A drawing without text goes by the label of its type.
        name.textContent = startOf(text ?? '', 80) || labels[type];
        // Marked as selected from the start, as only selected drawings are listed.
        return make('div', { className: 'list-row item-row selected' }, name);
      },
    }),
  );
  return [headingRow('Selected drawings'), ...rows];
}
