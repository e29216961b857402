// One import, from the ids that the model has chosen to files that a board can take. A source that fails holds up no
// other: each ends in one of the lists of the answer.

import type { OnProgress } from '../../../bridge/progress.ts';
import { type AcquisitionPolicy, acquisitionKind, staysLink } from '../../../imports/acquisition-policy.ts';
import { largestStaging, stagedBytes } from '../../../imports/core/share-page.ts';
import type { FileReview } from '../../../imports/file-policy.ts';
import { FileReviewError } from '../../../imports/file-policy.ts';
import { mailHost } from '../../../imports/hosts.ts';
import { isMeetingLink } from '../../../imports/project-links.ts';
import { byteLimit } from '../../../model/byte-limit.ts';
import { decoded } from '../../../model/decoded.ts';
import { isolated } from '../../../model/isolated.ts';
import { demand } from '../../../model/reading.ts';
import type { Asset } from '../../../model/scene.ts';
import type { FollowLinks, ImportResult } from '../../imported.ts';
import type { PdfContent } from '../../pdf-content.ts';
import { type Downloaded, reasonOf } from './downloads.ts';
import { digestOf, isPdf, isSystemFile, type StagedFile } from './staging.ts';
import { placeOf, type Ticket, type Tickets } from './tickets.ts';

export type RunSetting = {
  /** Where files wait to be saved with a board. */
  dir: string;
  registerAsset(path: string, name: string): Promise<Asset>;
  /** Answers which of these files the user wants, by their places in the list. */
  reviewFiles(files: readonly FileReview[]): Promise<readonly number[]>;
  progress: OnProgress;
};

type Asked = RunSetting & {
  tickets: Tickets;
  download(ticket: Ticket, policy: AcquisitionPolicy | null): Promise<Downloaded>;
  inspect(path: string, digest: string): Promise<PdfContent>;
  /** For what documents link to. */
  follow: FollowLinks;
  owner: string;
  policy: AcquisitionPolicy | null;
  /** Ids that the model doesn't want, though documents lead there. */
  excluded: readonly string[];
  /** By id, why the user should say whether it belongs here. */
  doubts: ReadonlyMap<unknown, string>;
  signal?: AbortSignal | undefined;
};

type Place = { readonly depth: number; readonly relativePath: readonly string[] };
type Entry = Place & { readonly id: string; readonly ticket: Ticket };
/** A file that the user has to decide on; `entry` is missing for one that was only met on the way. */
type Waiting = Place & { readonly file: FileReview; readonly entry?: Entry; readonly isDoubted?: boolean };

export const mostSources = 200;
/** How many documents may lead to a source, one through the other. */
const deepest = 8;
const mostReviews = 2;

export function importRun(asked: Asked) {
  const { dir, registerAsset, reviewFiles, progress, tickets, owner, policy, excluded, doubts, signal } = asked;
  const answer: ImportResult = { files: [], failures: [], duplicates: [], skipped: [], references: [] };
  const { files, failures, duplicates, skipped, references } = answer;
  /** In the order in which they are worked on; it grows meanwhile. */
  const entries: Entry[] = [];
  const waiting: Waiting[] = [];
  /** By their content, the names of files that have come. */
  const contents = new Map<string, string>();

  async function bring(entry: Entry): Promise<void> {
    const { id: importId, ticket, depth, relativePath } = entry;
    const { name, size = null } = ticket;
    const reason = doubts.get(importId);
    if (reason !== undefined && !ticket.isWanted) {
      const file = { name, source: placeOf(ticket, 'Email attachment'), size, reason };
      waiting.push({ file, entry, depth, relativePath, isDoubted: true });
      return;
    }
    try {
      demand(
        (await stagedBytes(dir)) <= largestStaging,
        `Staged project imports reached ${byteLimit(largestStaging)}. Save the board before importing more.`,
      );
      progress({ stage: `Importing ${isolated(name)}` });
      const found = await asked.download(ticket, policy);
      references.push(...(found.references ?? []));
      for (const file of found.files) await take(file, entry);
      for (const file of found.deferred ?? []) wait({ relativePath, ...file, file, depth: depth + 1 });
      failures.push(...found.failures.map((failure) => ({ name, ...failure })));
    } catch (error) {
      if (error instanceof FileReviewError) {
        const file = { ...error.review, source: placeOf(ticket, error.review.source) };
        wait({ file, entry, depth, relativePath });
      } else failures.push({ importId, name, source: placeOf(ticket, 'Gmail attachment'), error: reasonOf(error) });
    }
  }

  /** Nobody is asked about the size of what stays a link anyway. */
  function wait(large: Waiting): void {
    const { name, source } = large.file;
    if (staysLink({ name }, policy)) keepLink(name, source, large.relativePath, 'downloading');
    else waiting.push(large);
  }

  function keepLink(name: string, url: string, relativePath: readonly string[], not: string): void {
    const description = `${acquisitionKind({ name })} asset; link retained as requested instead of ${not}.`;
    references.push({ name, url, description, relativePath });
  }

  async function take(file: StagedFile, entry: Entry): Promise<void> {
    const { id: importId, ticket } = entry;
    const { name, path, copyKind = 'original' } = file;
    const relativePath = file.relativePath?.length ? file.relativePath : entry.relativePath;
    if (isSystemFile(name)) {
      skipped.push({ name, reason: 'System metadata file, not project content.' });
      return;
    }
    if (staysLink({ name }, policy)) {
      keepLink(name, file.source ?? addressOf(ticket), relativePath, 'adding it to the board');
      return;
    }
    const contentHash = await digestOf(path);
    if (isPdf(file))
      await follow(file, contentHash, entry.depth, relativePath).catch((error) => {
        const source = placeOf(ticket, 'Email attachment');
        failures.push({ name, source, error: `PDF link inspection: ${reasonOf(error)}` });
      });
    const first = contents.get(contentHash);
    if (first) {
      duplicates.push({ importId, name, duplicateOf: first });
      return;
    }
    const asset = await registerAsset(path, name);
    contents.set(contentHash, asset.name);
    files.push({ importId, asset, source: file.source ?? labelOf(ticket), copyKind, relativePath, contentHash });
  }

  /** What a PDF links to belongs to the project as well. */
  async function follow(
    { path, name: document }: StagedFile,
    digest: string,
    depth: number,
    relativePath: readonly string[],
  ): Promise<void> {
    const found = new Map<string, string>();
    for (const { url } of (await asked.inspect(path, digest)).links) {
      if (isMeetingLink(url)) continue;
      const kind = acquisitionKind({ url });
      if (kind !== 'other' && staysLink({ url }, policy)) {
        const description = `${kind} linked from ${document}; retained as a link as requested.`;
        references.push({ name: lastNameOf(url), url, description, relativePath });
        continue;
      }
      const id = tickets.issueLink(owner, url);
      if (excluded.includes(id) || entries.some((entry) => entry.id === id)) continue;
      if (depth < deepest && entries.length + found.size < mostSources) found.set(id, url);
      else {
        const error = 'Project link discovery limit reached; this source was not imported.';
        failures.push({ name: url, source: url, error });
      }
    }
    const open = await asked.follow([...found.values()]);
    for (const [id, url] of found) {
      const ticket = tickets.find(owner, id)!;
      if (open.includes(url)) entries.push({ id, ticket, depth: depth + 1, relativePath: [] });
      else skipped.push({ name: url, reason: 'The user doesn’t want files from this site.' });
    }
  }

  async function review(): Promise<void> {
    const all = waiting.splice(0);
    const chosen = new Set(await reviewFiles(all.map(({ file }) => file)));
    for (const [at, { file, entry, isDoubted, depth, relativePath }] of all.entries()) {
      const { name, source } = file;
      if (!chosen.has(at)) {
        skipped.push({ ...file, reason: 'Skipped at file review.' });
        continue;
      }
      try {
        const id = entry?.id ?? tickets.issueLink(owner, source, name);
        const ticket = entry?.ticket ?? tickets.find(owner, id)!;
        ticket.isWanted = true;
        // Whoever finds that it belongs here hasn't been asked about its size.
        if (!isDoubted) ticket.allowLarge = true;
        delete ticket.download;
        entries.push({ id, ticket, depth, relativePath });
      } catch {
        failures.push({ name, source, error: 'The reviewed source is unavailable.' });
      }
    }
  }

  return async (sources: readonly Pick<Entry, 'id' | 'ticket'>[]): Promise<ImportResult> => {
    entries.push(...sources.map((source) => ({ ...source, depth: 0, relativePath: [] })));
    let reviews = 0;
    for (let at = 0; at < entries.length; ) {
      await bring(entries[at++]!);
      signal?.throwIfAborted();
      if (at < entries.length || !waiting.length) continue;
      if (reviews++ < mostReviews) await review();
      else
        for (const { file } of waiting.splice(0))
          skipped.push({ ...file, reason: 'Further nested files require another review.' });
    }
    return answer;
  };
}

const lastNameOf = (url: string): string => decoded(new URL(url).pathname.replace(/^.*\//, '')) || url;

/** Where the user finds it again. */
const addressOf = (ticket: Ticket): string =>
  placeOf(ticket, ticket.kind === 'attachment' ? `https://${mailHost}/mail/u/0/#all/${ticket.messageId}` : '');
const labelOf = (ticket: Ticket): string =>
  placeOf(ticket, ticket.kind === 'attachment' ? `gmail:${ticket.messageId}:${ticket.partId}` : '');
