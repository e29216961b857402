// The menu behind a layer's "more" button.

import { isolated } from '../../../model/isolated.ts';
import { type Direction, shiftLayer } from '../../../model/layers.ts';
import { button } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { openFloating } from '../../../page/floating.ts';
import { icon } from '../../../page/icons.ts';
import { scene } from '../board/scene.ts';
import { setSolo, soloGroup, soloLayer } from '../board/shown.ts';
import { nodes } from '../view/items.ts';
import { layerEdit } from './layer-drop.ts';
import { rowButton } from './row-parts.ts';

/** A finished widget has a menu of its own, which opens at a point of the window. */
type WithMenu = HTMLElement & { _widgetMenu?(x: number, y: number): void };

/**
 * The button whose menu is open at the moment, shared by all rows; undefined while none is open.
 */
let openFor: HTMLElement | undefined;

/** The button that opens a layer's menu below it, or closes it. */
export function layerActions(id: string): HTMLButtonElement {
  // Carries an answer from the press to the click that follows it. By the time of the click
  // openFor is cleared already, so without this the second click on a button would open its menu
  // again instead of leaving it closed.
  let wasOpen = false;
  const more = rowButton(icon('more'), 'row-more', () => {
    if (!wasOpen) openMenu(more, id);
    // Reset after each click, since a click from the keyboard comes without a press and must open
    // the menu.
    wasOpen = false;
  });
  // The press itself closes the menu, before there is a click.
  more.addEventListener('pointerdown', () => (wasOpen = openFor === more));
  return more;
}

function openMenu(more: HTMLElement, id: string): void {
  const layer = scene.layers.find((each) => each.id === id);
  if (!layer) return;

  // `close` is declared further down; that works because it is only read when a row is pressed,
  // after openFloating has returned. The menu closes first, then the action runs.
  const row = (label: string, action: () => unknown, state: Partial<HTMLButtonElement> = {}): HTMLButtonElement => {
    const press = (): unknown => {
      close();
      return action();
    };
    return button(label, press, { className: 'vq-menu-row', ...state });
  };
  const shift = (direction: Direction) => () => layerEdit(() => shiftLayer(scene, id, direction));
  // The layers with the same parent, bottom to top; a missing, null or empty parentId all mean the
  // top level. With A, B and C stored in that order, C can't go forward and A can't go backward,
  // whatever other layers lie between them in the scene.
  const beside = scene.layers.filter(({ parentId }) => (parentId || null) === (layer.parentId || null));
  const isAlone = soloLayer === id;
  // The group's solo is handed back as it stands, so that this choice concerns the layer alone.
  const toggleSolo = (): void => setSolo({ layer: isAlone ? undefined : id, group: soloGroup });
  const menu = make(
    'div',
    { className: 'vq-menu-surface' },
    row(isAlone ? 'Unsolo layer' : 'Solo layer', toggleSolo, { ariaPressed: String(isAlone) }),
    row(layer.locked ? 'Unlock layer' : 'Lock layer', () => layerEdit(() => (layer.locked = !layer.locked)), {
      ariaPressed: String(!!layer.locked),
    }),
    row('Move layer forward', shift(1), { disabled: beside.at(-1) === layer }),
    row('Move layer backward', shift(-1), { disabled: beside[0] === layer }),
    ...scene.items
      .filter((item) => item.widget && item.layerId === id)
      .flatMap((item) => {
        const element: WithMenu | undefined = nodes.get(item.id);
        // An item without an element, or whose element has no menu yet, adds no row: flatMap drops
        // the empty list.
        if (!element?._widgetMenu) return [];
        const { right, bottom } = more.getBoundingClientRect();
        return row(`Widget actions: ${isolated(item.name)}`, () => element._widgetMenu!(right, bottom));
      }),
  );
  const close = openFloating(menu, more, {
    alignEnd: true,
    closed() {
      // Only clears its own entry: if another row's button has taken over meanwhile, that one has
      // to stay.
      if (openFor === more) openFor = undefined;
    },
  });
  openFor = more;
  // The first row is the one for solo, which is never disabled here and so can take the focus.
  menu.querySelector('button')?.focus();
}
