// The accounts that members have linked, as the application asks for them: mail, Google Drive and Dropbox.

import { member } from '../../cloud/service/guards.ts';
import type { Account } from '../../cloud/service/sessions.ts';
import { driveFolder } from '../../imports/routes.ts';
import { Refusal } from '../../service/refusal.ts';
import { type Handler, on, type Service } from '../../service/subject.ts';
import { assistantRoutes, sourceRoutes } from '../routes.ts';
import { dropboxOf } from './dropbox.ts';
import { largestChunk, uploadsOf } from './dropbox-uploads.ts';
import { googleOf } from './google.ts';
import type { Links } from './links.ts';
import type { Site } from './sites.ts';

/**
 * Builds the handlers for the routes of linked accounts. Every route here asks for a member, and
 * the helpers below take the id from that member's account, not from the request's body, so nobody
 * can name somebody else's link. The handlers themselves keep no state between requests.
 */
export function sourceHandlers(service: Service, links: Links): Handler[] {
  const google = ({ id }: Account) => googleOf(links, id);
  const dropbox = ({ id }: Account) => dropboxOf(links, id);
  // Made anew for each request, so progress can't rest in this closure: the id in the query ties
  // start, chunks and finish together. The member's id goes along, which lets an upload be refused
  // to others.
  const uploads = (account: Account) => uploadsOf(service, dropbox(account), account.id);
  /** Test users have nothing of their own to link. */
  const link = (site: Site, { id, isTest }: Account) => {
    // Checked before `begin`, so that no linking is started for a test user.
    if (isTest) throw new Refusal(403, 'Test users can’t link accounts.');
    // Nothing is linked yet: the caller gets the address at which the user has to agree.
    return { url: links.begin(id, site) };
  };
  // `revoked` tells whether the access was withdrawn at the site too. False doesn't mean that the
  // unlinking failed: it also comes when another member shares the mailbox.
  const unlink = async (site: Site, { id }: Account) => ({ revoked: await links.unlink(id, site) });

  return [
    on(sourceRoutes.mail, member, ({ account }) => links.status(account.id, 'google')),
    on(sourceRoutes.unlinkMail, member, ({ account }) => unlink('google', account)),
    on(sourceRoutes.linkMail, member, ({ account }) => link('google', account)),
    on(sourceRoutes.searchMail, member, async ({ account, body }) => {
      const { query, pageToken } = await body();
      return google(account).search(query, pageToken);
    }),
    on(sourceRoutes.thread, member, async ({ account, body }) => ({
      messages: await google(account).thread((await body()).id),
    })),
    on(sourceRoutes.message, member, async ({ account, body }) => google(account).read((await body()).id)),
    on(assistantRoutes.downloadMail, member, async ({ account, body }) => {
      // Typed as unknown because the fields depend on `kind`: `drive` comes with `url`, an
      // attachment with `messageId` and `partId`. Any kind other than `drive` is taken as an
      // attachment.
      const { kind, messageId, partId, url } = (await body()) as Readonly<Record<string, unknown>>;
      return kind === 'drive' ? google(account).file(url) : google(account).attachment(messageId, partId);
    }),
    on(driveFolder, member, async ({ account, body }) => {
      const { url, pageToken } = await body();
      return google(account).folder(url, pageToken);
    }),

    on(sourceRoutes.dropbox, member, ({ account }) => {
      // Picked one by one, so that further fields of the status, such as `driveConnected`, don't
      // go out for Dropbox.
      const { linked, email, configured } = links.status(account.id, 'dropbox');
      return { linked, email, configured };
    }),
    on(sourceRoutes.unlinkDropbox, member, ({ account }) => unlink('dropbox', account)),
    on(sourceRoutes.linkDropbox, member, ({ account }) => link('dropbox', account)),
    on(sourceRoutes.files, member, async ({ account, body }) => {
      const { path, cursor } = await body();
      return dropbox(account).files(path, cursor);
    }),
    on(sourceRoutes.folders, member, async ({ account, body }) => {
      const { path, cursor } = await body();
      const { entries, ...rest } = await dropbox(account).files(path, cursor);
      // Filtered after the page was fetched, so a page of files alone gives an empty list although
      // more may follow. Go by what `rest` carries on, not by the number of entries.
      return { entries: entries.filter(({ kind }) => kind === 'folder'), ...rest };
    }),
    on(sourceRoutes.searchFiles, member, async ({ account, body }) => {
      const { query, path, cursor } = await body();
      return dropbox(account).search(query, path, cursor);
    }),
    on(assistantRoutes.downloadDropbox, member, async ({ account, body }) =>
      dropbox(account).download((await body()).id),
    ),
    on(sourceRoutes.startUpload, member, async ({ account, body }) => uploads(account).start(await body())),
    on(sourceRoutes.uploadChunk, member, async ({ account, query, bytes }) =>
      uploads(account).chunk(query.id, Number(query.offset), await bytes(largestChunk)),
    ),
    on(sourceRoutes.finishUpload, member, ({ account, query }) => uploads(account).finish(query.id)),
  ];
}
