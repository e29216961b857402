// Review links for the account that publishes them: a snapshot of files, which becomes public at once and whole, or never.

import { member } from '../../cloud/service/guards.ts';
import { hash } from '../../cloud/service/sessions.ts';
import { demandEditRoom, demandShare } from '../../cloud/service/uploads.ts';
import { mimeType } from '../../media/media-types.ts';
import { idsOf } from '../../model/ids.ts';
import { isWithinSides } from '../../model/picture-sides.ts';
import { fields, isList, isOneOf, isText, isWithin } from '../../model/reading.ts';
import { limits } from '../../model/scene.ts';
import { startOf } from '../../model/start-of.ts';
import { Refusal } from '../../service/refusal.ts';
import { largestBody } from '../../service/request.ts';
import { dropStrays, foundAgain } from '../../service/strays.ts';
import { on, type Service, type Subject, type Upload, type UploadKind } from '../../service/subject.ts';
import {
  type ListedReview,
  linkDays,
  reviewLimits,
  reviewTypes,
  type SnapshotItem,
  shownByBrowsers,
} from '../published.ts';
import { reviewRoutes } from '../routes.ts';
import { reviewer } from './guards.ts';
import { guestHandlers } from './guests.ts';
import {
  filesOf,
  isOpen,
  linkOf,
  ownReview,
  publishedBy,
  type ReviewFile,
  type ReviewRow,
  reviewsOf,
  reviewTables,
  sourcesOf,
} from './stored-reviews.ts';
import { carryOut, threadsOf, threadTables } from './threads.ts';

const day = 24 * 60 * 60 * 1000;
const lifetime = linkDays * day;
const folder = 'reviews';
/**
 * The refusal in `changeThreads` spells this number out, so the two have to change together.
 */
const mostOperations = 100;

/**
 * A review begins as a draft, takes its files through `uploads`, and becomes public in `publish`,
 * which gives it its link. It ends by being revoked or by the clock; either way `dropMedia` takes
 * the media and leaves the rows.
 */
export const reviews: Subject = {
  name: 'reviews',
  tables: [...reviewTables, ...threadTables],

  handlers: (service) => {
    const { store, now, origin } = service;

    return [
      on(
        reviewRoutes.reviews,
        member,
        ({ account }) => ({
          reviews: reviewsOf(store, account.id).map((review) => listed(review, sourcesOf(store, review.id), now())),
        }),
        'large',
      ),

      on(reviewRoutes.createReview, member, async ({ account, body, newId: id }) => {
        const { title, folders, items } = await body(largestBody);
        const files = readItems(items);
        // Notes and stills are stored in the database with the draft, so they are counted now: a
        // note 'Hello' adds 5. Media are left out here, since they arrive as uploads.
        const words = files.reduce((sum, { note = '', still = '' }) => sum + note.length + still.length, 0);
        demandShare(service, account.id, words, service.held(account.id));
        store.write(() => {
          // A request sent again with the same id leaves the first draft as it is and gets the
          // same answer.
          if (store.get('SELECT 1 FROM reviews WHERE id = ?', id)) return;
          store.run(
            "INSERT INTO reviews VALUES (?, ?, ?, ?, 'draft', ?, 0, 0, NULL)",
            ...[id, account.id, readTitle(title), JSON.stringify(readFolders(folders)), now()],
          );
          // Positions come from the order of the list and start at 0 without gaps. Uploads name a
          // file by them, and guests' comments use them as an index into `sourcesOf`.
          for (const [position, { sourceId, name, type, mime, size, folderId, note, still }] of files.entries())
            store.run(
              'INSERT INTO review_files VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, NULL)',
              ...[id, position, sourceId, name, type, mime, size, folderId, note ?? null, still ?? null],
            );
        });
        dropMedia(service);
        return { review: { id } };
      }),

      on(reviewRoutes.publish, reviewer, ({ review }) => {
        if (review.status === 'revoked') throw new Refusal(409, 'This review link was revoked.');
        // Follows from the id and the service's key, so publishing again gives the same address
        // although only its hash is stored.
        const link = linkOf(service, review.id);
        // Only the first publish starts the lifetime. A repeated one keeps the old end and can't
        // prolong a link.
        const expires_at = review.status === 'draft' ? now() + lifetime : review.expires_at;
        store.write(() => {
          // Throws before the update, so a review with missing media stays a draft without a link.
          // Notes never have a file and are passed over.
          if (filesOf(store, review.id).some(({ type, file }) => type !== 'note' && !file))
            throw new Refusal(409, 'Files of this review are still missing.');
          store.run(
            "UPDATE reviews SET status = 'published', link = ?, expires_at = ? WHERE id = ?",
            ...[hash(link), expires_at, review.id],
          );
        });
        // Stored in milliseconds but answered in whole seconds, rounded down: 1999 becomes 1.
        return { url: `${origin}/review/${link}`, expires_at: Math.floor(expires_at / 1000) };
      }),

      on(reviewRoutes.revoke, reviewer, ({ review }) => {
        // The status has to be set first, because `dropMedia` finds the review by it. The link
        // stays in the row, so guests learn that the review has ended.
        store.run("UPDATE reviews SET status = 'revoked' WHERE id = ?", review.id);
        dropMedia(service);
        return {};
      }),

      on(reviewRoutes.comments, reviewer, ({ review }) => ({ comments: threadsOf(store, review.id) }), 'large'),

      on(
        reviewRoutes.changeThreads,
        reviewer,
        async ({ account, review, body }) => {
          const { operations } = await body(largestBody);
          if (!isList(operations, mostOperations)) throw new Refusal(400, 'Send at most 100 changes at a time.');
          if (!isOpen(review, now())) throw new Refusal(410, 'This review link expired or was revoked.');
          demandEditRoom(service, account.id, () => JSON.stringify(operations).length);
          // Gives one result for each operation, so one that fails doesn't refuse the others. The
          // comments are read afterwards and include what was just changed.
          const results = carryOut(service, review.id, sourcesOf(store, review.id), operations, account.name);
          return { results, comments: threadsOf(store, review.id) };
        },
        'large',
      ),

      ...guestHandlers(service),
    ];
  },

  uploads: ({ store }) => ({ review: reviewMedia(store) }),

  tidy(service) {
    const { store, now } = service;
    // Expired reviews keep the status 'published', so they are found by their end. Those whose
    // media, stills and notes are already gone are left out, or they would turn up at every
    // tidying.
    const ended = store.all<{ id: string }>(
      `SELECT id FROM reviews WHERE status = 'published' AND expires_at < ?
         AND id IN (SELECT review FROM review_files WHERE coalesce(file, still, note) IS NOT NULL)`,
      now(),
    );
    // Runs before the strays are looked for, so that files released here no longer count as
    // referred to.
    dropMedia(service, idsOf(foundAgain(service, 'ended reviews', idsOf(ended))));
    dropStrays(service, folder, 'SELECT file AS id FROM review_files WHERE file IS NOT NULL');
  },

  /** Guests may come at any time. */
  isNeeded: ({ store, now }) =>
    !!store.get("SELECT 1 FROM reviews WHERE status = 'published' AND expires_at > ?", now()),
};

/**
 * Expects a review that has a link, as `reviewsOf` gives them. A draft would come out as
 * 'expired', because whatever is neither open nor revoked does.
 */
const listed = (review: ReviewRow, sourceIds: string[], now: number): ListedReview => ({
  id: review.id,
  title: review.title,
  status: isOpen(review, now) ? 'published' : review.status === 'revoked' ? 'revoked' : 'expired',
  created_at: Math.floor(review.created_at / 1000),
  expires_at: Math.floor(review.expires_at / 1000),
  sourceIds,
  version: review.version,
});

/**
 * Anything but text, and text that is blank once trimmed, becomes 'Review'.
 */
const readTitle = (title: unknown): string => (isText(title) && startOf(title.trim(), reviewLimits.title)) || 'Review';

/**
 * No list, or one with too many folders, counts as no folders at all, while a single unreadable
 * folder refuses the whole review. A parent that can't be read puts its folder at the top.
 */
function readFolders(folders: unknown): object[] {
  return (isList(folders, limits.groups) ? folders : []).map((folder) => {
    const { id, name, parentId } = fields(folder);
    if (!isText(id, 100) || !isText(name)) throw new Refusal(400, 'The folders of this review can’t be read.');
    return { id, name: startOf(name, limits.name), parentId: isText(parentId, 100) ? parentId : null };
  });
}

/**
 * Built from the list of what browsers show, so a type added there is accepted here as well.
 */
const mimes = new Set(shownByBrowsers.map(mimeType));

/**
 * One unfit item refuses the whole review. Fields are taken over by name, so whatever else was
 * sent is left behind.
 */
function readItems(items: unknown): SnapshotItem[] {
  if (!isList(items, reviewLimits.items) || !items.length) throw new Refusal(400, 'Select 1–500 assets for review.');
  return items.map((item) => {
    const { sourceId, name, type, mime, size, folderId, note, still } = fields(item);
    const isNote = type === 'note';
    // The kind has to agree with the media type: 'video/mp4' contains 'video' and passes, but the
    // same file called an image doesn't. A note must be 'text/plain'.
    const isShown =
      isText(sourceId, 200) &&
      isText(name) &&
      isOneOf(type, reviewTypes) &&
      isText(mime) &&
      (isNote ? mime === 'text/plain' : mimes.has(mime) && mime.includes(type)) &&
      isWithin(size, 0, Number.MAX_SAFE_INTEGER);
    if (!isShown) throw new Refusal(400, 'A file of this review can’t be shown in a browser.');
    // A still that doesn't pass is left out without a word, as the file can do without one. Notes
    // get size 0, whatever was sent, and an unreadable note becomes an empty one.
    return {
      ...{ sourceId, type, mime, size: isNote ? 0 : size, name: startOf(name, 255) },
      folderId: isText(folderId, 100) ? folderId : null,
      ...(isNote && { note: isText(note) ? startOf(note, reviewLimits.note) : '' }),
      ...(isStill(still) && { still }),
    };
  });
}

/**
 * The media type is limited to three kinds of picture because guests are later sent the still
 * under the type that its own text names.
 */
const isStill = (still: unknown): still is string =>
  isText(still, reviewLimits.still) &&
  /^data:image\/(jpeg|png|webp);base64,[\w+/=]+$/.test(still) &&
  isWithinSides(still);

/** One file of a review that isn't public yet. */
function reviewMedia(store: Service['store']): UploadKind {
  // Finds the one file an upload may fill: in a draft of this very account, at the given index,
  // not a note, of exactly the announced size, and not yet there. All else gets the same refusal.
  const awaited = ({ account, target, size, fields: { index } }: Upload): ReviewFile => {
    const review = ownReview(store, target, account);
    const file =
      review?.status === 'draft' ? filesOf(store, review.id).find((each) => each.position === index) : undefined;
    if (!file || file.type === 'note' || file.size !== size || file.file)
      throw new Refusal(409, 'No review of yours is waiting for this file.');
    return file;
  };
  return {
    folder,
    check: (upload) => void awaited(upload),
    complete(upload) {
      // Checked a second time, since the review may have been revoked or the file filled while the
      // upload was under way.
      const { position } = awaited(upload);
      store.run(
        'UPDATE review_files SET file = ? WHERE review = ? AND position = ?',
        upload.id,
        upload.target,
        position,
      );
      return { answer: {} };
    },
    held: (account) => publishedBy(store, account),
  };
}

/**
 * Media go with their link, once that has been revoked or is among those that have `ended`; what was said about them stays.
 * Nobody goes on with a publish after a day.
 */
function dropMedia({ store, files, now }: Service, ended: readonly string[] = []): void {
  // Rows are cleared within the write and the files dropped only after it, so no row refers to a
  // file that is already gone.
  const released = store.write(() => {
    // A draft older than a day counts as given up, unless an upload for it began within the last
    // day. As it is now revoked, the next statements clear it too.
    store.run(
      `UPDATE reviews SET status = 'revoked' WHERE status = 'draft' AND created_at < @old
         AND id NOT IN (SELECT target FROM uploads WHERE kind = 'review' AND started_at >= @old)`,
      { old: now() - day },
    );
    // Used by both statements below, so they agree on the rows. Rows already cleared don't match,
    // which makes repeated calls harmless.
    const isOver = `coalesce(file, still, note) IS NOT NULL AND review IN
      (SELECT id FROM reviews WHERE status = 'revoked' OR id IN (SELECT value FROM json_each(?)))`;
    // A JSON list fits into one parameter however many ids there are; an empty one leaves just the
    // revoked reviews.
    const over = JSON.stringify(ended);
    // Has to read the file ids before the update sets them to null.
    const gone = store.all<{ file: string | null }>(`SELECT file FROM review_files WHERE ${isOver}`, over);
    if (gone.length) store.run(`UPDATE review_files SET file = NULL, still = NULL, note = NULL WHERE ${isOver}`, over);
    return gone;
  });
  // Nobody waits for this: a file that can't be dropped is logged and doesn't fail the request.
  for (const { file } of released) if (file) void files.drop(folder, file).catch(console.error);
}
