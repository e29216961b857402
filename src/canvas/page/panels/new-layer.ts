// New layers: an empty one from the palette, one for the selection from its menu; and the menu's list of layers to
// put the selection on.

import { assignLayer, layerAncestors } from '../../../model/layers.ts';
import { requireRoom } from '../../../model/room.ts';
import { limits } from '../../../model/scene.ts';
import { withSceneIndex } from '../../../model/scene-index.ts';
import { hearAll } from '../../../page/announcement.ts';
import { closedWith, showDialog } from '../../../page/dialog.ts';
import { byId, make } from '../../../page/elements.ts';
import { nextFrame } from '../../../page/frames.ts';
import { uid } from '../../../page/ids.ts';
import { boardChanged } from '../board/edits.ts';
import { scene } from '../board/scene.ts';
import { selected, selectedItems, selectionChanged, setSelection } from '../board/selection.ts';
import { command } from './buttons.ts';
import { layerEdit } from './layer-drop.ts';
import { menuEntries, menusClose } from './menu-entries.ts';

/**
 * Puts the scene's items on layers in three ways: a name field and its button add an empty layer,
 * a dialog makes one for the selection, and a select element moves the selection to a layer that
 * exists. Changes to the scene go through `layerEdit`, and both ways of making a layer meet in
 * `addLayer`. The select element has a short state, drawn after changes of the selection or board,
 * and a filled one with every layer; `isFilled` tells them apart.
 */
const usualName = (): string => `Layer ${scene.layers.length + 1}`;

export function installNewLayers(): void {
  const field = byId<HTMLInputElement>('new-layer-name');
  const add = (): void => {
    void layerEdit(() => addLayer(field.value));
    field.value = '';
  };
  command('new-layer', add);
  field.addEventListener('keydown', ({ key, isComposing }) => {
    // The Enter that ends an input method's composition only accepts the text, so it must not add
    // a layer.
    if (key === 'Enter' && !isComposing) byId('new-layer').click();
  });

  command('context-new-layer', async () => {
    // Taken before the dialog is awaited, so that `collect` gets the set that was current when the
    // command was chosen.
    const items = selected;
    menusClose.tell();
    const dialog = byId<HTMLDialogElement>('new-layer-dialog');
    const name = byId<HTMLInputElement>('selection-layer-name');
    name.value = usualName();
    showDialog(dialog);
    name.select();
    if (await closedWith(dialog, 'create')) collect(items, name.value.trim());
  });
  installChooser();
}

function addLayer(name: string): string {
  // Stands before the push, so that nothing has been added if it throws.
  requireRoom(scene, { layers: 1 });
  const id = uid();
  // A blank name becomes the usual one: with three layers in the scene, "Layer 4". Trimming comes
  // before the cut, so outer spaces don't use up the permitted length.
  scene.layers.push({ id, name: (name.trim() || usualName()).slice(0, limits.name), visible: true, auto: false });
  return id;
}

function collect(ids: ReadonlySet<string>, name: string): void {
  // Follows the scene's order and drops ids that are no longer in it: `c, a, x` in a scene of `a,
  // b, c` gives `a, c`.
  const items = scene.items.flatMap(({ id }) => (ids.has(id) ? id : []));
  // Unlike in the palette, an empty name makes no layer here.
  if (!items.length || !name) return;
  // `addLayer` runs as an argument, so the layer exists before the items are assigned to it,
  // within the same edit.
  void layerEdit(() => assignLayer(scene, items, addLayer(name)));
  setSelection(items);
}

/**
 * A board may have thousands of layers, so the list is filled when somebody goes to it. Until then it only says
 * where the selection is.
 */
function installChooser(): void {
  menuEntries.add({ id: 'layer-control', edits: true });
  const list = byId<HTMLSelectElement>('assign-layer');
  const option = (value: string, text: string): HTMLOptionElement => make('option', { value, text });
  // The value to show and the first option. Items on layers `a` and `b` give an empty value with
  // "Mixed layers"; all on `a` give `a`.
  const current = (): [string, HTMLOptionElement] => {
    const ids = new Set(selectedItems().map(({ layerId }) => layerId!));
    const [id] = ids;
    return [ids.size === 1 ? id! : '', option('', ids.size > 1 ? 'Mixed layers' : 'Choose a layer')];
  };
  // Cuts long names.
  const chosen = make('button', {}, document.createElement('selectedcontent'));
  let isFilled = false;
  let last = '';
  const draw = (): void => {
    // Options must not change under a user who is in the list.
    if (list.matches(':focus')) return;
    const [id, first] = current();
    const layer = scene.layers.find((each) => each.id === id);
    const next = JSON.stringify([id, first.text, layer?.name]);
    // A filled list is cut back even if the selection's layer is the same; a short one is rebuilt
    // only when its id, text or layer name differs.
    if (!isFilled && next === last) return;
    isFilled = false;
    last = next;
    list.replaceChildren(chosen, first, ...(layer ? [option(id, layer.name)] : []));
    // Follows the options, as a select element only takes a value that one of them has.
    list.value = id;
  };
  const fill = (): void => {
    // One click brings both `pointerdown` and `focus`; the second finds the list filled.
    if (isFilled) return;
    isFilled = true;
    const [id, first] = current();
    const layers = withSceneIndex(scene, () =>
      scene.layers.map((layer) =>
        option(layer.id, `${'\u00a0\u00a0'.repeat(layerAncestors(scene, layer.id).length - 1)}${layer.name}`),
      ),
    );
    list.replaceChildren(chosen, first, ...layers);
    list.value = id;
  };
  list.addEventListener('pointerdown', fill);
  list.addEventListener('focus', fill);
  list.addEventListener('change', async () => {
    if (list.value) await layerEdit(() => assignLayer(scene, selected, list.value));
    // The layers that the items left may be gone; or the edit was refused, and they are where they were.
    isFilled = false;
    // Not `draw`, which does nothing while the list has the focus.
    fill();
  });
  hearAll([selectionChanged, boardChanged], () => nextFrame(draw));
}
