// Turns what the assistant has found into files that a board can take. The model proposes ids; what each stands for, only
// this service knows.

import { mkdir } from 'node:fs/promises';
import type { Api } from '../../../cloud/core/api.ts';
import { ask } from '../../../cloud/core/ask.ts';
import { accountRoutes } from '../../../cloud/routes.ts';
import type { AcquisitionPolicy } from '../../../imports/acquisition-policy.ts';
import { docsHost } from '../../../imports/hosts.ts';
import { publicLink } from '../../../imports/project-links.ts';
import { isolated } from '../../../model/isolated.ts';
import { demand, type Fields, isList, isObject, isText } from '../../../model/reading.ts';
import { Recent } from '../../../model/recent.ts';
import type { FollowLinks, ImportService } from '../../imported.ts';
import type { PdfContent } from '../../pdf-content.ts';
import { Refusal } from '../../refusal.ts';
import { type Download, type Downloaded, reasonOf } from './downloads.ts';
import { importRun, mostSources, type RunSetting } from './run.ts';
import { digestOf, isPdf } from './staging.ts';
import { createTickets, placeOf, type Ticket } from './tickets.ts';

export type ImportSetting = RunSetting & {
  api: Api;
  download: Download;
  inspectPdf(path: string): Promise<PdfContent>;
};

export function importService(setting: ImportSetting): ImportService {
  const { api, dir, progress } = setting;
  const tickets = createTickets();
  // Keeps promises, not results, so that two who ask at the same time share one inspection.
  const inspections = new Recent<Promise<PdfContent>>({ entries: 100 });

  /** However many ask, it comes once. */
  function download(ticket: Ticket, policy: AcquisitionPolicy | null): Promise<Downloaded> {
    // The promise is put on the ticket before it settles; whoever asks meanwhile waits for the
    // same transfer.
    ticket.download ??= setting.download(ticket, { allowLarge: !!ticket.allowLarge, policy }).catch((error) => {
      // A failure isn't kept, or the ticket could not be tried again. It is still thrown on to
      // those who wait.
      delete ticket.download;
      throw error;
    });
    return ticket.download;
  }

  /** The same document comes with many mails. */
  function inspect(path: string, digest: string): Promise<PdfContent> {
    // Known by its content, not its path, since each download lies under a path of its own.
    const known = inspections.get(digest);
    if (known) return known;
    const inspection = setting
      .inspectPdf(path)
      .then((content) => ({ ...content, links: content.links.flatMap(followed) }));
    inspections.set(digest, inspection);
    // Forgets a failed inspection so that the next request starts afresh. The caller still gets
    // the rejection from `inspection` itself.
    inspection.catch(() => inspections.delete(digest));
    return inspection;
  }

  /** `seen` are documents whose text the model has already. What was found before a failure stays. */
  async function readDocuments(
    owner: string,
    importId: unknown,
    seen: Set<string>,
    found: { documents: Fields[]; links: Map<unknown, Fields> },
  ): Promise<void> {
    // Reads the PDFs of one source into `found`, which belongs to the caller and is filled step by
    // step.
    const ticket = tickets.find(owner, importId);
    demand(!!ticket, 'Document source is unavailable.');
    progress({ stage: `Inspecting ${isolated(ticket.name)}` });
    for (const { path, name } of (await download(ticket, null)).files.filter(isPdf)) {
      const digest = await digestOf(path);
      // What remains in `text` after `pages` and `links` are taken out is what a document already
      // seen is listed without.
      const { pages, links, ...text } = await inspect(path, digest);
      found.documents.push({
        ...{ name, sourceImportId: importId, pages },
        ...(seen.has(digest) ? { alreadyIncluded: true } : text),
      });
      // Marked after the entry is made, so the first time a document comes it has its text, and a
      // copy later in the same mail doesn't.
      seen.add(digest);
      for (const { url, page } of links) {
        const link = { url, importId: tickets.issueLink(owner, url), discoveredFrom: { document: name, page } };
        // The first finder stays: a link that the mail itself contains is not replaced by the same
        // one from a document.
        if (!found.links.has(link.importId)) found.links.set(link.importId, link);
      }
    }
  }

  const live = (owner: string, id: string): Ticket => {
    const ticket = tickets.find(owner, id);
    demand(!!ticket, 'The import proposal contains an unavailable source.');
    return ticket;
  };

  return {
    // Adds an id to each attachment and link and leaves the rest of the message as it is. The ids
    // are what `preview`, `admit` and `import` take later.
    decorate: (owner, message) => ({
      ...message,
      attachments: listOf(message['attachments']).map((attachment) => {
        const { partId, name, size } = attachment as { partId: string; name: string; size?: number };
        const messageId = String(message['id']);
        return { ...attachment, importId: tickets.issue(owner, { kind: 'attachment', messageId, partId, name, size }) };
      }),
      links: listOf(message['links'])
        .map(String)
        .map((url) => ({ url, importId: tickets.issueLink(owner, url) })),
    }),

    dropbox: (owner, listing) => ({
      ...listing,
      entries: (listOf(listing['entries']) as DropboxEntry[]).map((entry) => {
        const { kind, id: fileId, name, size, path } = entry;
        // Folders get no id, so they can't be proposed for import.
        if (kind !== 'file') return entry;
        const url = `dropbox:${path}`;
        return { ...entry, importId: tickets.issue(owner, { kind: 'dropbox', fileId, name, size, url }) };
      }),
    }),

    preview: (owner, ids) =>
      ids.map((id) => {
        const ticket = live(owner, id);
        return { id, name: ticket.name, source: placeOf(ticket, 'Email attachment') };
      }),

    async admit(owner, ids, follow) {
      // Looks up the whole proposal first: an id that isn't found ends it before the user is asked
      // anything.
      const all = ids.map((id) => live(owner, id));
      const links = all.flatMap((ticket) => (ticket.kind === 'link' ? ticket.url : []));
      // `follow` gives back the links that the user agrees to, so fewer than were asked means a
      // refusal: two out of three admit nothing.
      if ((await follow(links)).length < links.length)
        throw new Refusal('The user doesn’t want files from all of these sites.', 'DECLINED');
      // Reached only with full consent. `import` finds `follow` on the ticket and applies it to
      // what the sources lead to.
      for (const ticket of all) ticket.follow = follow;
    },

    async inspectDocuments(owner, message, { seen = new Set<string>(), follow = anywhere } = {}) {
      const { attachments = [], links = [] } = message;
      // By import id, beginning with the mail's own links; `readDocuments` adds those it finds.
      const all = new Map<unknown, Fields>(links.map((link) => [link['importId'], link]));
      const documents: Fields[] = [];
      const documentWarnings: Fields[] = [];
      // Asked about documents alone, as nothing else is opened here. Attachments come with the
      // mail and need no such consent.
      const open = await follow(links.map(({ url }) => String(url)).filter(isDocument));
      const candidates = [
        ...attachments.filter(({ name }) => /\.pdf$/i.test(String(name))),
        ...links.filter(({ url }) => open.includes(String(url))),
      ];
      // One after the other. A document that fails leaves a warning, and the next is still read.
      for (const { importId, name, url } of candidates)
        try {
          await readDocuments(owner, importId, seen, { documents, links: all });
        } catch (error) {
          documentWarnings.push({ name: name ?? url, message: reasonOf(error) });
        }
      return { ...message, documents, documentWarnings, links: [...all.values()] };
    },

    async import(ids, { excluded = [], reviewSources = [], policy = null, signal } = {}) {
      demand(areIds(excluded), 'Invalid excluded project sources.');
      demand(isList(reviewSources, mostSources) && reviewSources.every(isObject), 'Invalid file review requests.');
      demand(areIds(ids) && ids.length > 0, 'Choose up to 200 project files per import.');
      // The owner comes from the service, not from the caller, so an id issued to another account
      // is not found.
      const { id: owner } = (await ask(api, accountRoutes.me, {})).user;
      // Ids named twice count once. A single one that is missing stops the import before anything
      // is fetched.
      const sources = [...new Set(ids)].map((id) => {
        const ticket = tickets.find(owner, id);
        demand(!!ticket, 'The import proposal expired or belongs to another account. Ask again.');
        return { id, ticket };
      });
      await mkdir(dir, { recursive: true });
      // A source without a stated reason is still in doubt: it is kept with empty text.
      const doubts = new Map(reviewSources.map(({ importId, reason }) => [importId, String(reason ?? '')]));
      // `admit` puts the same `follow` on each ticket of a proposal, so the first speaks for the
      // rest. Without it links are followed freely.
      const follow = sources[0]!.ticket.follow ?? anywhere;
      const run = importRun({
        ...setting,
        ...{ tickets, download, inspect, follow, owner, policy, excluded, doubts, signal },
      });
      // A file that is on its way comes to its end, for the next time.
      return Promise.race([run(sources), ...(signal ? [stopped(signal)] : [])]);
    },
  };
}

const anywhere: FollowLinks = async (links) => links;

/**
 * Never resolves, so in a race it can only end things early.
 */
const stopped = (signal: AbortSignal): Promise<never> =>
  new Promise((_, reject) => {
    // A signal that was already aborted sends no further event, and it may have been aborted while
    // the account was asked for.
    if (signal.aborted) reject(signal.reason);
    signal.addEventListener('abort', () => reject(signal.reason));
  });

type DropboxEntry = Fields & { kind: string; id: string; name: string; path: string; size?: number };

/**
 * A message or listing may lack the field or hold something else there; either counts as an empty
 * list.
 */
const listOf = (value: unknown): readonly Fields[] => (isList(value) ? (value as readonly Fields[]) : []);
const areIds = (value: unknown): value is readonly string[] =>
  isList(value, mostSources) && value.every((id) => isText(id));

/** Some of them lead to where nothing is downloaded from. */
const followed = (link: PdfContent['links'][number]): PdfContent['links'] => {
  // An unusable link becomes an empty list, which `flatMap` drops in `inspect`.
  const url = publicLink(link.url);
  return url === undefined ? [] : [{ ...link, url }];
};

/** A PDF, or something that the service makes one of. */
function isDocument(link: string): boolean {
  const { hostname, pathname } = new URL(link);
  // Matches paths such as `/document/d/abc`, but not the start page `/document`.
  const isOffice = hostname === docsHost && /^\/(presentation|document|spreadsheets)\/d(\/|$)/.test(pathname);
  // `.pdf` must end the link or be followed by a query or fragment: `a.pdf?x=1` counts, `a.pdfx`
  // doesn't.
  return isOffice || /\.pdf($|[?#])/i.test(link);
}
