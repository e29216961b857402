// The file names over items, as the user wants them: never, under the pointer, on what is selected, or always. An item
// has a label from when it is first to show one.

import { isGif } from '../../../media/resource-policy.ts';
import type { Item } from '../../../model/scene.ts';
import { hearAll } from '../../../page/announcement.ts';
import { make, update } from '../../../page/elements.ts';
import { nextFrame } from '../../../page/frames.ts';
import { boardChanged } from '../board/edits.ts';
import { looksChanged, prefs } from '../board/preferences.ts';
import { boardLoaded, scene } from '../board/scene.ts';
import { selected, selectionChanged } from '../board/selection.ts';
import { elementMade, nodes } from '../view/items.ts';

const names = new WeakMap<HTMLElement, HTMLElement>();

export function installLabels(): void {
  const soon = (): void => {
    if (prefs.names !== 'off') nextFrame(draw);
  };
  hearAll([looksChanged, boardLoaded, selectionChanged, boardChanged, elementMade], soon);
  document.getElementById('items')!.addEventListener('pointerover', ({ target }) => {
    if (prefs.names !== 'hover') return;
    const id = (target as Element).closest<HTMLElement>('.reference')?.dataset['id'];
    const item = id && scene.items.find((record) => record.id === id);
    if (item) label(item);
  });
}

function draw(): void {
  for (const item of scene.items) {
    const isShown = prefs.names === 'always' || (prefs.names === 'selected' && selected.has(item.id));
    if (isShown || names.has(nodes.get(item.id)!)) label(item);
  }
}

function label(item: Item): void {
  const element = nodes.get(item.id);
  if (!element || hasTitle(item)) return;
  let name = names.get(element);
  if (!name) {
    name = make('span', { className: 'filename one-line' });
    const badge = make('span', { className: 'badge' }, isGif(item) ? 'GIF' : item.type.toUpperCase());
    const className = ['image', 'video'].includes(item.type)
      ? 'asset-label on-picture reviewable'
      : 'asset-label on-picture';
    element.append(make('div', { className: 'item-title' }, make('div', { className }, badge, name)));
    names.set(element, name);
  }
  update(name, { textContent: item.name });
}

/** These say their name themselves. A note is named by its first line, which a label would cover. */
const hasTitle = ({ type }: Item): boolean => ['audio', 'file', 'note'].includes(type);
