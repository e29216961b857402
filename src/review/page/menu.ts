// The review's settings menu, beyond what its controls hold by themselves.

import { requireEdit } from '../../canvas/page/board/access.ts';
import { edit } from '../../canvas/page/board/edits.ts';
import { setSelection } from '../../canvas/page/board/selection.ts';
import { itemLocked } from '../../canvas/page/board/shown.ts';
import { posterVersion } from '../../canvas/page/kinds/poster.ts';
import { fitAsset } from '../../canvas/page/view/focus.ts';
import { redraw } from '../../canvas/page/view/items.ts';
import { frameStill } from '../../media/page/posters.ts';
import { openList } from '../../page/announcement.ts';
import { byId } from '../../page/elements.ts';
import { run } from '../../page/results.ts';
import { toast } from '../../page/toast.ts';
import { reviewVideo } from './player.ts';
import { closeReview, fitReview, review, reviewClosed, reviewFitted, reviewOpened } from './session.ts';

/** The table that assets are opened from adds this. */
export type Origin = {
  /** Was the asset that is shown now opened from there? */
  isOrigin(): boolean;
  /** The user stays on the board instead. */
  forget(): void;
};
/**
 * Asked at each opening of a review whether the way to the board has to be offered, and told when
 * the user takes it.
 */
export const origins = openList<Origin>();

export function installReviewMenu(): void {
  byId('review-thumbnail').addEventListener('click', run(takeThumbnail));
  byId('review-view-on-board').addEventListener('click', viewOnBoard);
  reviewOpened.hear(() => {
    // Without any origin registered `some` gives false, so the button stays hidden.
    byId('review-view-on-board').hidden = ![...origins].some((origin) => origin.isOrigin());
  });
  const zoom = byId<HTMLSelectElement>('review-zoom');
  zoom.addEventListener('change', () => {
    const { value } = zoom;
    // An option whose value reads as 0 or as no number becomes undefined, which fits the whole
    // item; "0.5" goes on as 0.5.
    fitReview(Number(value) || undefined);
    // The fit is announced by `fitReview`, and the listener below empties the list in answer. The
    // choice was read before that and is put back here.
    zoom.value = value;
  });
  // Any other fit, such as one after the stage changed its size, leaves no zoom chosen in the
  // list.
  reviewFitted.hear(() => (zoom.value = ''));
  const menus = ['review-settings', 'review-quality'].map((id) => byId(id));
  const close = (): void => {
    for (const menu of menus) if (menu.matches(':popover-open')) menu.hidePopover();
  };
  for (const menu of menus)
    menu.addEventListener('toggle', () => {
      // This runs when the menu opens and when it closes. The toggle event of a submenu doesn't
      // bubble, so unfolding one doesn't fold it again.
      for (const submenu of menu.querySelectorAll('details')) submenu.open = false;
    });
  reviewClosed.hear(close);
}

/** The poster of the video on the board, and wherever it is listed. */
async function takeThumbnail(): Promise<void> {
  const player = reviewVideo();
  if (!player || !review) return;
  const { item } = review;
  requireEdit();
  if (itemLocked(item)) throw new Error('Unlock this asset first.');
  // Below 2 there is no picture for the current position yet, and during a seek the player may
  // still show the frame it is leaving.
  if (player.readyState < 2 || player.seeking) throw new Error('Wait for a video frame.');
  // The factor brings the still to a width of 320 pixels: for a video 1920 wide it is 320 / 1920,
  // about 0.17.
  const thumbnail = await frameStill(player, 320 / player.videoWidth);
  if (!thumbnail) throw new Error('Wait for a video frame.');
  // While the still was made, the review may have ended, gone to another item, or got another
  // record by an undo. The still is dropped then.
  if (review?.item !== item) return;
  edit(() => Object.assign(item, { thumbnail, thumbnailVersion: posterVersion }));
  redraw(item);
  byId('review-settings').hidePopover();
  toast('Thumbnail updated.');
}

function viewOnBoard(): void {
  if (!review) return;
  const { item } = review;
  // This comes before closing, so that an origin that hears `reviewClosed` already knows that the
  // user stays on the board.
  for (const origin of origins) origin.forget();
  closeReview();
  // Closing brings back the earlier selection and camera, so both are set after it, from the item
  // kept above.
  setSelection([item.id]);
  fitAsset(item);
}
