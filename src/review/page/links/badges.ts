// What on the board is part of an active review link: a small arrow on items, a word on groups, and the ways to the link in
// the selection menu.

import { selectionChanged } from '../../../canvas/page/board/selection.ts';
import { shownChanged } from '../../../canvas/page/board/shown.ts';
import { command } from '../../../canvas/page/panels/buttons.ts';
import { menuEntries, menusClose } from '../../../canvas/page/panels/menu-entries.ts';
import { reviewLinks } from '../../../canvas/page/panels/review-badge.ts';
import { sharedGroups } from '../../../canvas/page/view/groups.ts';
import { elementMade, nodes } from '../../../canvas/page/view/items.ts';
import { isolated } from '../../../model/isolated.ts';
import { hearAll } from '../../../page/announcement.ts';
import { button } from '../../../page/dialog.ts';
import { byId } from '../../../page/elements.ts';
import { nextFrame } from '../../../page/frames.ts';
import { icon } from '../../../page/icons.ts';
import { call } from '../../../page/results.ts';
import {
  copyExistingReview,
  coverItems,
  refreshSharedReviews,
  reviewOfGroup,
  reviewOfItem,
  reviewOfSelection,
  sharedReviewsChanged,
} from './shared-reviews.ts';

/**
 * Badge buttons by item id. An entry can outlast its element in nodes, so updateSharedBadges goes
 * through these keys as well as the board's own.
 */
const badges = new Map<string, HTMLButtonElement>();

function makeBadge(id: string): HTMLButtonElement {
  // The review is looked up at the press, not when the badge is made: the same button stays on
  // while another review takes over the item.
  const copy = async (): Promise<void> => {
    const review = reviewOfItem(id);
    if (review) await copyExistingReview(review.id);
  };
  const badge = button([icon('external')], copy, { className: 'shared-badge on-picture' });
  badge.ariaLabel = 'Shared for review - copy link';
  // A press on it drags nothing.
  badge.addEventListener('pointerdown', (event) => event.button === 0 && event.stopPropagation());
  return badge;
}

/**
 * Safe to repeat for the same id. Without an element there is no review either, so an item that
 * left the board loses its badge here.
 */
function updateBadge(id: string): void {
  const element = nodes.get(id);
  const review = element && reviewOfItem(id);
  const badge = badges.get(id) ?? (review && makeBadge(id));
  if (!badge) return;
  if (review) {
    badges.set(id, badge);
    badge.title = `Shared for review · ${isolated(review.title)} · click to copy link`;
    // An item's element may be made anew under the same id. Appending then moves the one button
    // over to it, and nothing is touched when it already sits there.
    if (badge.parentElement !== element) element.append(badge);
  } else {
    badges.delete(id);
    badge.remove();
  }
}

function updateSharedBadges(): void {
  // Both key lists are copied first, because updateBadge deletes from badges during the loop. An
  // id in both is handled twice, and the second pass changes nothing.
  for (const id of [...badges.keys(), ...nodes.keys()]) updateBadge(id);
}

function updateCopySharedLink(): void {
  const review = reviewOfSelection();
  for (const id of ['copy-shared-link', 'open-shared-link']) {
    const button = byId<HTMLButtonElement>(id);
    // Off both without a covering review and with one that has no url.
    button.disabled = !review?.url;
    button.title = review?.url ? 'Copy the latest active review link' : 'This link was published on another computer.';
  }
}

export function installSharedBadges(): void {
  const isCovered = (): boolean => !!reviewOfSelection();
  menuEntries.add({ id: 'copy-shared-link', fits: isCovered });
  menuEntries.add({ id: 'open-shared-link', fits: isCovered });
  command('copy-shared-link', async () => {
    // Read before the menus are told to close, so whatever their closing does, the review is that
    // of the selection at the press.
    const review = reviewOfSelection();
    menusClose.tell();
    if (review) await copyExistingReview(review.id);
  });
  command('open-shared-link', async () => {
    const review = reviewOfSelection();
    menusClose.tell();
    if (!review) return;
    // The list is read anew whether opening worked or failed, and a failure still reaches the
    // command.
    await call(board.reviewShare('open', { id: review.id })).finally(() => void refreshSharedReviews(true));
  });
  // Gives undefined for an item that no review covers, otherwise the action that copies its link.
  reviewLinks.add(({ id }) => {
    const review = reviewOfItem(id);
    return review && (() => copyExistingReview(review.id));
  });
  sharedGroups.add((id) => !!reviewOfGroup(id));

  elementMade.hear(({ id }) => updateBadge(id));
  sharedReviewsChanged.hear(() => {
    // Badges wait for the next frame, while shownChanged is told at once.
    nextFrame(updateSharedBadges);
    // Groups and the buttons over an item read anew what is shared.
    shownChanged.tell();
  });
  hearAll([sharedReviewsChanged, selectionChanged], () => nextFrame(updateCopySharedLink));
  // Coverage is worked out again each minute, but only while at least one badge exists.
  setInterval(() => {
    if (badges.size) coverItems();
  }, 60_000);
}
