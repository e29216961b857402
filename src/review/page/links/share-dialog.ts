// The dialog that publishes the selected items as a review link, with what there is to know while it uploads.

import { sentence } from '../../../bridge/bridge.ts';
import { assets, boardLeaves, scene, sceneName } from '../../../canvas/page/board/scene.ts';
import { groupSelection, selectedItems } from '../../../canvas/page/board/selection.ts';
import { menusClose } from '../../../canvas/page/panels/menu-entries.ts';
import { isOnlyHere } from '../../../cloud/team-link.ts';
import { isWithoutPicture } from '../../../media/page/no-picture.ts';
import { isolated } from '../../../model/isolated.ts';
import { ancestors } from '../../../model/layout.ts';
import type { Item } from '../../../model/scene.ts';
import { startOf } from '../../../model/start-of.ts';
import { byId } from '../../../page/elements.ts';
import { uid } from '../../../page/ids.ts';
import { call } from '../../../page/results.ts';
import { counted } from '../../../text/counted.ts';
import { linkDays, type PublishProgress, type ReviewFolder, type ReviewItem } from '../../published.ts';
import { sayOnlyHere } from './only-here.ts';
import { setSharedReviews, sharedReviews } from './shared-reviews.ts';

/**
 * What one publish sends. `groupIds` holds just the selected groups, while `folders` holds the
 * groups that lead from a selected group down to its selected items, so a selected group without
 * such items is in the first but not in the second.
 */
type Chosen = { items: ReviewItem[]; folders: ReviewFolder[]; groupIds: string[] };

/**
 * Taken when the dialog opens and replaced at the next opening, so a publish sends what was
 * selected then, whatever the selection has become since.
 */
let chosen: Chosen;
/** The publish that runs. */
let requestId: string | undefined;

/** The selected items, in the folders that the selected groups make. */
function choose(): Chosen {
  const groupIds = [...groupSelection];
  const folders = new Set<string>();
  // Finds the nearest selected group around an item and notes every group from the item's own up
  // to that one. With C in B in A and only A selected, an item in C gives around = [C, B, A] and
  // top = 2: all three become folders and the item stays in C. Without a selected group around it,
  // the item lies loose, as null.
  const folderOf = ({ groupId }: Item): string | null => {
    const around = ancestors(scene, groupId).map(({ id }) => id);
    const top = around.findIndex((id) => groupSelection.has(id));
    if (top < 0) return null;
    for (const id of around.slice(0, top + 1)) folders.add(id);
    return around[0]!;
  };
  // This has to run before `folders` is read below, as `folderOf` fills that set while the items
  // are mapped.
  const items = selectedItems().map((item): ReviewItem => {
    const { id, name, type, assetId, text, thumbnail } = item;
    return { id, name, type, assetId, text, thumbnail, groupId: folderOf(item) };
  });
  // A group whose parent isn't shared along moves to the top level, so no folder points to one
  // that guests don't get.
  const parentOf = (id: string | null | undefined): string | null => (id && folders.has(id) ? id : null);
  return {
    items,
    groupIds,
    folders: scene.groups
      .filter(({ id }) => folders.has(id))
      .map(({ id, name, parentId }) => ({ id, name, parentId: parentOf(parentId) })),
  };
}

const button = (id: string): HTMLButtonElement => byId(`share-review-${id}`);
/**
 * The class is replaced as a whole, so a message without a look also clears the red or green of
 * the one before.
 */
const say = (text: string, look = ''): void => {
  byId('share-review-status').textContent = text;
  byId('share-review-status').className = look;
};

/** What there is to know before. */
const showTerms = (isShown: boolean): void => {
  for (const terms of document.querySelectorAll<HTMLElement>('#share-review-dialog > .terms')) terms.hidden = !isShown;
};

/**
 * Takes the selection anew and puts back all that an earlier publish may have left: its link, its
 * progress, the hidden button and the word Done.
 */
export function openShareReview(): void {
  chosen = choose();
  const { items, groupIds } = chosen;
  menusClose.tell();
  const group = scene.groups.find(({ id }) => id === groupIds[0]);
  // Proposes the name of the first selected group, else that of a single item, else the board's
  // name without its extension: two loose items on "Launch.pelliton" give "Launch".
  byId<HTMLInputElement>('share-review-title').value = startOf(
    group?.name ?? (items.length === 1 ? items[0]!.name : sceneName.replace(/\.pelliton$/i, '')),
    150,
  );
  byId('share-review-count').textContent = `${items.length} selected assets · review notes and drawings sync both ways`;
  byId('share-review-days').textContent = counted(linkDays, 'day');
  byId('share-review-progress').hidden = true;
  byId('share-review-link').hidden = true;
  button('publish').hidden = false;
  button('cancel').textContent = 'Cancel';
  say('');
  showTerms(true);
  // Not awaited, so the dialog opens at once and the warning may follow.
  void warnOfFilms(items);
  // A publish says why it can't be known.
  void sayOnlyHere(byId('share-review-reach'), 'Only this computer will be able to open the link.').catch(() => {});
  byId<HTMLDialogElement>('share-review-dialog').showModal();
  byId<HTMLInputElement>('share-review-title').select();
}

/** Of those that guests would only hear. */
async function warnOfFilms(items: readonly ReviewItem[]): Promise<void> {
  const warning = byId('share-review-pictures');
  warning.textContent = '';
  for (const { type, assetId, name } of items) {
    const film = type === 'video' && assets.get(assetId ?? '');
    // The check of `chosen.items` comes after the wait: when the dialog has been opened again
    // meanwhile, it holds another array, and this older run must not write into the newer dialog.
    if (!film || !(await isWithoutPicture(film.url)) || items !== chosen.items) continue;
    warning.textContent = `Guests will hear ${isolated(name)}, but not see it. Export it as an MP4 with H.264 to show it.`;
    return;
  }
}

async function publishReviewLink(): Promise<void> {
  // Enter in the title field comes here without the button, so its being disabled or hidden
  // doesn't suffice to prevent a second publish.
  if (requestId || button('publish').hidden) return;
  button('publish').disabled = button('cancel').disabled = true;
  // Set before the first progress is shown, since `showProgress` drops whatever carries another
  // id.
  requestId = uid();
  showProgress({ phase: 'preparing', loaded: 0, total: 0, requestId });
  say('Uploading selected media…');
  try {
    const title = byId<HTMLInputElement>('share-review-title').value.trim();
    const review = await call(board.reviewShare('publish', { title, ...chosen, requestId }));
    // This also counts as the newest list, so an answer to a listing that was asked for earlier
    // can't remove the new link again.
    setSharedReviews([review, ...sharedReviews]);
    showProgress({ phase: 'complete', loaded: 0, total: 0, requestId });
    const link = byId<HTMLInputElement>('share-review-link');
    link.value = review.url;
    link.hidden = false;
    // The expiry comes in seconds, and `Date` takes milliseconds.
    const expires = isolated(new Date(review.expires_at * 1000).toLocaleDateString());
    const isHere = isOnlyHere(review.url);
    if (isHere)
      byId('share-review-reach').querySelector('strong')?.replaceChildren('Only this computer can open this link.');
    say(`Published. Link copied to clipboard. Expires ${expires}.`, isHere ? '' : 'done');
    showTerms(false);
    button('publish').hidden = true;
    button('cancel').textContent = 'Done';
  } catch (error) {
    // The publish button and the terms stay visible, so the same choice can be tried again.
    say(sentence(error), 'field-error');
    byId('share-review-progress').hidden = true;
  } finally {
    // From here on the dialog can be closed again, and late progress reports no longer match and
    // are ignored.
    requestId = undefined;
    button('publish').disabled = button('cancel').disabled = false;
  }
}

/**
 * Counts 1024 × 1024 bytes as one, so 1572864 bytes read "1.5 MB".
 */
const megabytes = (bytes: number): string => `${(bytes / 1024 / 1024).toFixed(1)} MB`;

function showProgress({ phase, loaded, total, requestId: about }: PublishProgress): void {
  if (about !== requestId) return;
  byId('share-review-progress').hidden = false;
  const bar = byId<HTMLProgressElement>('share-review-bar');
  // Without a value the bar shows activity but no amount. Otherwise 30 of 40 bytes give 75, and a
  // total of 0 gives 100 instead of a division by zero.
  if (phase === 'preparing') bar.removeAttribute('value');
  else bar.value = total ? Math.min(100, (loaded / total) * 100) : 100;
  byId('share-review-label').textContent = {
    preparing: 'Preparing files…',
    uploading: `Uploading ${megabytes(loaded)} / ${megabytes(total)}`,
    publishing: 'Upload complete · publishing link…',
    complete: 'Published · 100%',
  }[phase];
}

export function installShareDialog(): void {
  const dialog = byId<HTMLDialogElement>('share-review-dialog');
  button('publish').addEventListener('click', () => void publishReviewLink());
  // An Enter that only confirms a composed character must not publish.
  byId('share-review-title').addEventListener('keydown', ({ key, isComposing }) => {
    if (key === 'Enter' && !isComposing) void publishReviewLink();
  });
  button('cancel').addEventListener('click', () => {
    if (!requestId) dialog.close('cancel');
  });
  // Nothing but its end closes it while it publishes.
  dialog.addEventListener('cancel', (event) => requestId && event.preventDefault());
  // A browser heeds that refusal only once.
  addEventListener('keydown', (event) => requestId && event.key === 'Escape' && event.preventDefault(), true);
  // The choice belongs to the board that is being left. A running publish keeps its dialog, so
  // that its result can still be read.
  boardLeaves.hear(() => {
    if (!requestId) dialog.close('cancel');
  });
  board.onReviewShareProgress(showProgress);
}
