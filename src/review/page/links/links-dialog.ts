// The dialog with all review links of the account.

import { sentence } from '../../../bridge/bridge.ts';
import { isolated } from '../../../model/isolated.ts';
import { button, showDialog } from '../../../page/dialog.ts';
import { byId, make } from '../../../page/elements.ts';
import { icon } from '../../../page/icons.ts';
import { attempt, call, pressedOnce } from '../../../page/results.ts';
import { isActive, type PublishedReview } from '../../published.ts';
import { sayOnlyHere } from './only-here.ts';
import { listReviews } from './shared-reviews.ts';
import { importFeedback } from './sync.ts';

/**
 * All rows share this one status line, so a new message replaces the last, and an empty text
 * clears it.
 */
const say = (text: string): void => {
  byId('review-links-status').textContent = text;
};

/** A failure is told in the dialog, and the button rests while its action runs. */
const action = (label: string, act: () => Promise<unknown>, look = ''): HTMLButtonElement =>
  button(label, (pressed) => pressedOnce(pressed, () => attempt(say, act)), { className: `small ${look}` });

/**
 * Open, copy and revoke are only for an active link. Importing feedback is offered on every row,
 * so comments can still be fetched after a link has ended.
 */
function row(review: PublishedReview): HTMLElement {
  const { id, title, status, expires_at } = review;
  // expires_at counts seconds and Date wants milliseconds: 1700000000 becomes 1700000000000.
  const expires = isolated(new Date(expires_at * 1000).toLocaleDateString());
  const buttons = make('div', { className: 'review-link-buttons' });
  // Judged once, as the row is built. A link that runs out while the dialog is open keeps its
  // buttons until the list is built again.
  if (isActive(review, Date.now())) {
    const open = action('Open link', () => call(board.reviewShare('open', { id })));
    open.append(icon('external'));
    buttons.append(
      open,
      action('Copy link', async () => {
        await call(board.reviewShare('copy', { id }));
        say('Link copied.');
      }),
      action(
        'Revoke link',
        async () => {
          await call(board.reviewShare('revoke', { id }));
          // Builds every row anew, the pressed button's own among them, so the revoked link shows
          // its new state.
          await listReviewLinks();
        },
        'danger',
      ),
    );
  }
  buttons.append(
    action('Import feedback', async () => {
      const { added, missing } = await importFeedback(review);
      say(`${added} comments imported. ${missing} belong to assets on another board.`);
    }),
  );
  return make(
    'section',
    {},
    make('strong', { className: 'one-line', dir: 'auto' }, title),
    make('span', { className: 'hint' }, `${status} · expires ${expires}`),
    buttons,
  );
}

/**
 * The old rows go before the wait, so none can be pressed meanwhile. If listReviews fails, the
 * list stays empty and the error goes to the caller, which puts it in the status line.
 */
async function listReviewLinks(): Promise<void> {
  const list = byId('review-links-list');
  list.replaceChildren();
  const reviews = await listReviews();
  list.replaceChildren(...(reviews.length ? reviews.map(row) : [make('p', {}, 'No published review links yet.')]));
}

/**
 * The dialog opens before the list is there, so a slow or failed load is seen inside it. The
 * notice about reach is independent: if asking for it fails, it just stays hidden.
 */
export async function openReviewLinks(): Promise<void> {
  say('');
  showDialog(byId<HTMLDialogElement>('review-links-dialog'));
  void sayOnlyHere(byId('review-links-reach'), 'Only this computer can open these links.').catch(() => {});
  await listReviewLinks().catch((error) => say(sentence(error)));
}
