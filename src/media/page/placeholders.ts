// Media of a team board that aren't on this computer yet: a card stands in their place until they are.

import type { Asset, Item } from '../../model/scene.ts';
import { make } from '../../page/elements.ts';
import { icon } from '../../page/icons.ts';

/** `retry` asks for the download again; it fails with a sentence. */
export function mountMediaPlaceholder(
  element: HTMLElement,
  item: Item,
  asset: Asset,
  { retry }: { retry(assetId: string): unknown },
): void {
  const { availability, error } = asset;
  const text = make('p', { className: 'muted' });
  const card = make('div', { className: 'media-placeholder', role: 'status' });
  card.append(make('strong', { className: 'one-line' }, item.name || asset.name), text);
  // How many times as large all of it still fits.
  card.style.setProperty('--room', `${Math.min(item.w, item.h) / 180}`);
  if (availability === 'failed') {
    card.prepend(icon('alert'));
    text.textContent = error || 'File unavailable. Retry to download it.';
    const again = make('button', { type: 'button', className: 'small' }, 'Retry download');
    // Presses on it are no presses on the board.
    for (const press of ['pointerdown', 'click']) again.addEventListener(press, (event) => event.stopPropagation());
    again.addEventListener('click', async () => {
      again.disabled = true;
      try {
        await retry(asset.id);
      } catch (error) {
        text.textContent = (error as Error).message;
        again.disabled = false;
      }
    });
    card.append(again);
  } else {
    // Not read out each time.
    text.append('Downloading original…', make('span', { ariaHidden: 'true' }, percent(asset)));
  }
  if (availability) element.dataset['mediaAvailability'] = availability;
  element.prepend(card);
}

const percent = ({ progress }: Asset): string => (progress ? ` ${Math.floor(progress * 100)}%` : '');

/** Takes over what the core says of media, and has the items drawn anew that this concerns. Answers whether any is. */
export function applyMediaUpdates(
  list: readonly Asset[],
  page: {
    assets: Map<string, Asset>;
    nodes: Pick<ReadonlyMap<string, HTMLElement>, 'get'>;
    items: readonly Item[];
    replace(item: Item): void;
  },
): boolean {
  const changed = new Set<string | undefined>();
  const further = new Map<string | undefined, Asset>();
  // What was put on the board here is ready long before the service has it. A film that plays must not begin anew then.
  const stateOf = (asset?: Asset) => asset && (asset.availability ?? 'ready');
  for (const asset of list) {
    const was = page.assets.get(asset.id);
    page.assets.set(asset.id, asset);
    if (stateOf(was) !== stateOf(asset) || was?.error !== asset.error || was?.url !== asset.url) changed.add(asset.id);
    else if (asset.progress !== was?.progress) further.set(asset.id, asset);
  }
  for (const item of page.items) {
    const element = page.nodes.get(item.id);
    if (element && changed.has(item.assetId)) page.replace(item);
    const asset = further.get(item.assetId);
    const part = asset && element?.querySelector('.media-placeholder span');
    if (part) part.textContent = percent(asset);
  }
  return changed.size > 0;
}
