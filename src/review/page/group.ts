// Group review: all pictures and videos of a group in a grid, and one after the other in review. Whoever leaves a
// review that began in the grid comes back to it.

import { assets, boardLeaves, scene } from '../../canvas/page/board/scene.ts';
import { videoThumbnail } from '../../media/page/posters.ts';
import { isGif } from '../../media/resource-policy.ts';
import { members } from '../../model/layout.ts';
import type { Group, Item } from '../../model/scene.ts';
import { openDialog } from '../../page/dialog.ts';
import { byId, make } from '../../page/elements.ts';
import { loadable } from '../../page/loadable.ts';
import { onceSeen } from '../../page/once-seen.ts';
import { toast } from '../../page/toast.ts';
import { closeReview, openReview, reviewClosed, reviewOpened } from './session.ts';

/** The group that is being gone through. */
let groupId: string | undefined;
let grid: HTMLDialogElement | undefined;
/** Of the core's still for a card, in pixels: a group may hold hundreds of photographs. */
const cardSize = 320;

const filesOf = (id: string): Item[] => members(scene, id).filter(({ type }) => type === 'image' || type === 'video');

export function openGroupReview(group: Group): void {
  if (!filesOf(group.id).length) {
    toast('Add an image or video to review this group.');
    return;
  }
  groupId = group.id;
  showGroupReview();
}

export function showGroupReview(): void {
  const group = scene.groups.find(({ id }) => id === groupId);
  if (!group) {
    groupId = undefined;
    return;
  }
  closeGrid();
  const cards = make('div', { className: 'review-cards' }, ...filesOf(group.id).map(card));
  grid = openDialog({ title: group.name, className: 'review-grid', cross: 'Close group review' }, cards);
  grid.addEventListener('close', ({ target }) => {
    if (target !== grid) return;
    grid = groupId = undefined;
  });
}

/** Without an end to the group's review. */
function closeGrid(): void {
  const closing = grid;
  grid = undefined;
  closing?.close();
}

function card(item: Item): HTMLElement {
  const made = make('button', { type: 'button', className: 'review-file' });
  const picture = make('span', { className: 'review-file-picture' });
  const show = (address: string): void =>
    picture.replaceChildren(make('img', { alt: '', loading: 'lazy', decoding: 'async', src: loadable(address) }));
  const address = assets.get(item.assetId ?? '')?.url;
  const seen = isGif(item) ? address : address && `${address}?fit=${cardSize}`;
  const still = item.type === 'image' ? seen : item.thumbnail;
  if (still) show(still);
  else {
    picture.textContent = item.type === 'image' ? 'Image' : 'Video';
    if (item.type === 'video')
      onceSeen(made, 0, async () => {
        const poster = await videoThumbnail(address);
        if (poster && made.isConnected) show(poster);
      });
  }
  made.append(picture, make('span', { className: 'review-file-name one-line', dir: 'auto' }, item.name));
  made.addEventListener('click', () => {
    closeGrid();
    // Others may have deleted it since: then the grid comes anew, without it.
    if (!scene.items.includes(item)) {
      showGroupReview();
      return;
    }
    openReview(item);
    byId('review-files').hidden = false;
  });
  return made;
}

export function installGroupReview(): void {
  byId('review-files').addEventListener('click', closeReview);
  reviewOpened.hear(() => (byId('review-files').hidden = true));
  reviewClosed.hear(({ next }) => {
    if (groupId && !next) showGroupReview();
  });
  // Both boards may have a group of that id.
  boardLeaves.hear(() => {
    groupId = undefined;
    closeGrid();
  });
}
