// Review links, as the board's page asks for them: it publishes chosen items as a page for guests, and passes on what is
// said there and here.

import { stat } from 'node:fs/promises';
import { extname } from 'node:path';
import type { Api } from '../../cloud/core/api.ts';
import { ask } from '../../cloud/core/ask.ts';
import { publicAddress } from '../../cloud/core/public-address.ts';
import { uploadFile } from '../../cloud/core/upload-file.ts';
import { accountRoutes } from '../../cloud/routes.ts';
import { isOnlyHere } from '../../cloud/team-link.ts';
import type { Handlers } from '../../core/answers.ts';
import { isNotAnswering, onDrivesOf } from '../../core/drives.ts';
import { fileFailure } from '../../core/file-failure.ts';
import type { AssetRecord } from '../../media/core/assets.ts';
import { smallerPicture } from '../../media/core/smaller-picture.ts';
import { mimeType } from '../../media/media-types.ts';
import { isolated } from '../../model/isolated.ts';
import { isList, isText } from '../../model/reading.ts';
import { startOf } from '../../model/start-of.ts';
import type { Clipboard, Secrets } from '../../platform/host.ts';
import type { ReviewActions } from '../links/requests.ts';
import {
  canPublish,
  isActive,
  type PublishedReview,
  type PublishProgress,
  type ReviewItem,
  type ReviewType,
  reviewLimits,
  type SnapshotItem,
} from '../published.ts';
import { reviewRoutes } from '../routes.ts';
import { linkRecords } from './link-records.ts';

export type ReviewsOptions = {
  api: Api;
  profile: string;
  secrets: Secrets;
  clipboard: Pick<Clipboard, 'write'>;
  openLink(address: string): Promise<void>;
  /** Where the online service is. */
  origin(): Promise<string>;
  findAsset(id: unknown): Promise<AssetRecord | undefined>;
  /** A small picture of an image, as a data address. */
  stillOf(assetId: string): Promise<string | null>;
  /** False on a team board that the user may only view. */
  canShare(): boolean;
  /**
   * Called many times during one publish; requestId tells which publish it belongs to.
   */
  progress(progress: PublishProgress): void;
};

/** Bytes are only worth telling of when they have grown by so many. */
const step = 256 * 1024;

export function reviewActions(options: ReviewsOptions): Handlers<ReviewActions> {
  const { api, clipboard, canShare } = options;
  const records = linkRecords(options.profile, options.secrets);

  // The service knows which reviews there are, and this computer knows their addresses; the two
  // are joined by id. A review that has no record here, such as one published on another computer,
  // is still listed, with url null. Source ids come from the service if it has them, group ids
  // only from the record.
  async function list(): Promise<PublishedReview[]> {
    const [{ reviews }, known] = await Promise.all([ask(api, reviewRoutes.reviews, {}), records.all()]);
    return reviews.map((review) => {
      const record = known.get(review.id);
      return {
        ...review,
        url: record?.url ?? null,
        sourceIds: review.sourceIds ?? record?.sourceIds ?? [],
        groupIds: record?.groupIds ?? [],
      };
    });
  }

  // Everything that can be refused here is checked before the review is created, so until then a
  // failure leaves nothing on the service. After that come the uploads in turn, the publishing,
  // the record and the clipboard, and a failure in any of them revokes the review.
  async function publish({
    title,
    items,
    folders = [],
    groupIds = [],
    requestId,
  }: Parameters<ReviewActions['publish']>[0]) {
    const tell = (phase: PublishProgress['phase'], loaded: number, total: number): void =>
      options.progress({ requestId, phase, loaded, total });
    tell('preparing', 0, 0);
    if (!canShare())
      throw new Error('This board is view-only. Only an owner or editor can publish its contents for review.');
    if (!isList(items, reviewLimits.items) || !items.length) throw new Error('Select 1–500 assets for review.');
    // One item that can't be published rejects them all, before the service has heard of any.
    const files = await Promise.all(items.map((item) => snapshot(options, item)));
    // Notes have size 0 and travel in the body, so the total counts only the bytes of files.
    const total = files.reduce((sum, { shown }) => sum + shown.size, 0);
    const body = { title, folders, items: files.map(({ shown }) => shown) };
    const { id } = (await ask(api, reviewRoutes.createReview, { body })).review;
    try {
      tell('uploading', 0, total);
      let loaded = 0;
      // The index is the item's place in the list the review was created with, notes included. For
      // a picture, a note and a picture, the uploads go to 0 and 2; counting only the files would
      // send the second picture to the note's place.
      for (const [index, { shown, path }] of files.entries()) {
        if (!path) continue;
        // What was last reported, while loaded holds the bytes of finished files. With 3,000,000
        // loaded, the next report comes at 3,262,144 or later. If sent falls back because a part
        // is repeated, nothing is told until the count has passed the last report by a whole step.
        let told = loaded;
        await uploadFile(api, path, { kind: 'review', target: id, index }, (sent) => {
          // A part that is sent again has not been lost.
          if (loaded + sent < told + step) return;
          told = loaded + sent;
          tell('uploading', told, total);
        });
        // Adds the size measured beforehand, so that the sum ends exactly at the total whatever
        // the last report was.
        loaded += shown.size;
        tell('uploading', loaded, total);
      }
      tell('publishing', total, total);
      const published = await ask(api, reviewRoutes.publish, { review: id });
      const sourceIds = items.map((item) => item.id);
      // Group ids are kept only here, as list takes them from nowhere else.
      await records.change((known) => known.set(id, { url: published.url, sourceIds, groupIds }));
      await copyText(published.url);
      tell('complete', total, total);
      const created_at = Math.floor(Date.now() / 1000);
      // What the service answered overrides the time and version set here, as it is spread after
      // them; status and ids come last and override the answer. The time is in whole seconds, not
      // milliseconds.
      return { id, title, created_at, version: 0, ...published, status: 'published' as const, sourceIds, groupIds };
    } catch (error) {
      // If revoking fails too, that failure is dropped, so the caller hears why publishing failed.
      await ask(api, reviewRoutes.revoke, { review: id }).catch(() => {});
      throw error;
    }
  }

  const copyText = (text: string): Promise<void> => clipboard.write(new Map([['text/plain', text]]));

  /** The address of a link that can still be used. */
  async function address(id: string): Promise<string> {
    // No record and a record without an address end alike.
    const url = (await records.all()).get(id)?.url;
    if (!url) throw new Error('Link not stored on this computer. Publish a new review snapshot.');
    // Asked anew each time, since a link may have expired or been revoked elsewhere while its
    // record here stayed.
    const review = (await ask(api, reviewRoutes.reviews, {})).reviews.find((each) => each.id === id);
    if (!review || !isActive(review, Date.now())) throw new Error('This review link expired or was revoked.');
    // A team's service often begins on one computer, and has an address for others later.
    return isOnlyHere(url) ? (await publicAddress(api, options.origin)) + new URL(url).pathname : url;
  }

  return {
    publish,
    list,
    async reach() {
      // Within this handler, address is the one from the account's answer and hides the function
      // of that name above.
      const { address, isWorkspaceOwner } = await ask(api, accountRoutes.me, {});
      return { isOnlyHere: isOnlyHere(address), isOwner: isWorkspaceOwner };
    },
    async revoke(of) {
      const id = linkOf(of);
      // The service goes first: if it fails, the record stays, and the link can still be copied or
      // revoked again.
      await ask(api, reviewRoutes.revoke, { review: id });
      await records.change((known) => known.delete(id));
      return true;
    },
    async 'send-threads'({ operations, ...of }) {
      const review = linkOf(of);
      // Changing threads needs the right to edit the board; reading them, below, does not.
      if (!canShare()) throw new Error('This board is view-only.');
      return ask(api, reviewRoutes.changeThreads, { review, body: { operations } });
    },
    threads: async (of) => ask(api, reviewRoutes.comments, { review: linkOf(of) }),
    async copy(of) {
      await copyText(await address(linkOf(of)));
      return true;
    },
    async open(of) {
      const url = await address(linkOf(of));
      const { origin, pathname } = new URL(url);
      // Both origins count, because address may have put the public one in place of the one that
      // was stored.
      const own = [await options.origin(), await publicAddress(api, options.origin)];
      // The address comes from a record on disk or an answer, so it goes to the browser only if it
      // has one of these origins and its path is /review/ with exactly 43 letters, digits,
      // underscores or hyphens.
      if (!own.includes(origin) || !/^\/review\/[\w-]{43}$/.test(pathname))
        throw new Error('Invalid shared review link.');
      await options.openLink(url);
      return true;
    },
  };
}

/**
 * The page's request is typed as unknown here, so the id is checked before it goes into a route or
 * is looked up. It must be a text of exactly 36 letters, digits, underscores or hyphens.
 */
function linkOf({ id }: { id: unknown }): string {
  if (isText(id) && /^[\w-]{36}$/.test(id)) return id;
  throw new Error('Choose a review link.');
}

/** An item as guests will see it, and the file to be sent. */
async function snapshot(
  { findAsset, stillOf }: ReviewsOptions,
  { id: sourceId, name, type, text = '', assetId, thumbnail, groupId: folderId }: ReviewItem,
): Promise<{ shown: SnapshotItem; path?: string }> {
  const known = { sourceId, name, folderId: folderId ?? null };
  if (type === 'note') {
    // A note is cut to its limit rather than refused. It returns no path, which is how publish
    // knows that there is nothing to upload.
    const note = startOf(text, reviewLimits.note);
    return { shown: { ...known, type: 'note', mime: 'text/plain', size: 0, note } };
  }
  const asset = await findAsset(assetId);
  // Without an asset the extension is empty; the check below then refuses it with the same
  // sentence as a wrong type.
  const extension = extname(asset?.path ?? '');
  if (!asset || !canPublish(extension))
    throw new Error('Use PNG/JPG/GIF/WebP/AVIF/BMP, MP4/WebM, PDFs or notes for browser reviews.');
  // Two failures are told apart: a drive that doesn't answer gets the general sentence for files,
  // and anything else, such as a missing file, is told as not being here yet. Both name the item.
  const { size } = await onDrivesOf([asset.path], () => stat(asset.path)).catch((cause) => {
    if (isNotAnswering(cause)) throw fileFailure(cause, `publish “${isolated(name)}”`);
    throw new Error(
      `“${isolated(name)}” is not on this computer at the moment. Wait until it has arrived, or leave it out.`,
      {
        cause,
      },
    );
  });
  // An image gets its small picture from its asset; other types use the thumbnail that came with
  // the item.
  const own = asset.type === 'image' ? await stillOf(asset.id) : thumbnail;
  // The still is an extra: if there is none, or it can't be made smaller, the item is published
  // without it, and the spread below adds no such key.
  const still = own && (await smallerPicture(own, reviewLimits.still).catch(() => undefined));
  const shown = { ...known, type: asset.type as ReviewType, mime: mimeType(extension), size };
  return { shown: { ...shown, ...(still && { still }) }, path: asset.path };
}
