// Reads everything that a project's mails say, for a request that wants all of it: each page of a search, the replies in the
// same threads, and every message. What is missing at the end is told, and never passes for complete.

import { sentence } from '../../bridge/bridge.ts';
import { type Fields, fields } from '../../model/reading.ts';
import type { AssistantProgress } from '../imported.ts';
import { listed } from './mail-guard.ts';
import type { Execute } from './read-failure.ts';

export type ScanOptions = {
  execute: Execute;
  /** Gives a message its import ids and the texts of its documents. */
  decorate(message: Fields): Promise<Fields>;
  /**
   * Called when a message has been fetched and kept, not when it is answered from the store.
   */
  onRead(message: Fields): void;
  /**
   * Hears each page before the limit is checked, so also pages of a search that then fails.
   */
  onSearch(query: string, page: Fields): void;
  progress(news: AssistantProgress): void;
  /**
   * Bounds the distinct messages of the whole scan, not those of one query.
   */
  maxMessages?: number;
};

type Failure = { id: string; message: string; status: unknown };

/**
 * For one query, matched is read plus failed. A thread that couldn't be listed also prevents
 * complete, though no message failed.
 */
export type Coverage = {
  readonly query: string;
  readonly pages: number;
  readonly matched: number;
  readonly read: number;
  readonly failed: number;
  readonly complete: boolean;
  readonly threads: number;
  readonly threadFailures: readonly Failure[];
  readonly providerEstimate: unknown;
};

/**
 * Has the form of a single search page, with nextPageToken null because every page has been
 * followed already.
 */
type Found = {
  readonly messages: readonly { id: string }[];
  readonly estimate: number;
  readonly nextPageToken: null;
  readonly coverage: Coverage;
  readonly emails: readonly Fields[];
  readonly failures: readonly Failure[];
};

export type ScanSummary = Pick<Coverage, 'matched' | 'read' | 'failed' | 'threadFailures' | 'complete'> & {
  readonly queries: readonly Coverage[];
  readonly incompleteQueries: readonly string[];
  readonly failures: readonly Failure[];
};

export type MailScan = ReturnType<typeof mailScan>;

/**
 * Page 101 may be the last one, but must not name another.
 */
const mostPages = 101;
/** In characters, as JSON. */
const longestResult = 320_000;
const readers = 2;

const failureOf = (id: string, error: unknown): Failure => ({
  id,
  message: sentence(error),
  status: fields(error)['status'] ?? null,
});

/**
 * All searches of one scan share this state: a message that two queries find is fetched for the
 * first and taken from the store for the second.
 */
export function mailScan({ execute, decorate, onRead, onSearch, progress, maxMessages = 200 }: ScanOptions) {
  const searches = new Map<string, Found>();
  /** The keyword that a search without matches was replaced by. */
  const fallbacks = new Map<string, string>();
  // A query enters when its search starts and leaves only when that succeeds. Whatever throws in
  // between leaves it here, and the summary then reports it as incomplete.
  const pending = new Set<string>();
  const messages = new Map<string, Fields>();
  const matched = new Set<string>();
  const failures = new Map<string, Failure>();

  /** Notes what a page or a thread has listed. Answers the threads that it names. */
  function note(list: ReturnType<typeof listed>, ids: Set<string>, tooMany: string): string[] {
    for (const { id } of list) {
      ids.add(id);
      matched.add(id);
    }
    // With a limit of 200, the 200th distinct message passes and the 201st throws. The isTooMany
    // mark lets the thread loop tell this from a thread that merely failed.
    if (matched.size > maxMessages) throw Object.assign(new Error(tooMany), { isTooMany: true });
    return list.flatMap(({ threadId }) => threadId ?? []);
  }

  async function read(id: string): Promise<Fields> {
    // Only successes are kept. An id that failed is fetched again when next asked for, and a
    // success then removes its failure.
    const known = messages.get(id);
    if (known) return known;
    try {
      const message = await decorate(await execute('read_email', { id }));
      messages.set(id, message);
      failures.delete(id);
      onRead(message);
      return message;
    } catch (error) {
      // Noted for the summary and thrown on: readAll goes on to the next id, while a direct caller
      // sees the error.
      failures.set(id, failureOf(id, error));
      throw error;
    }
  }

  async function readAll(ids: readonly string[]): Promise<void> {
    // Both workers draw from this one iterator, so no position in the list is handed out twice.
    const queue = ids.values();
    let done = 0;
    let refused: unknown;
    const work = async (): Promise<void> => {
      for (const id of queue) {
        await read(id).catch((error) => {
          // Only a 401 stops the reading, since the other mails would meet the same refusal. Other
          // failures are already noted by read.
          if (fields(error)['status'] === 401) refused ??= error;
        });
        // Counts failed reads as well, so the progress reaches the total even when some mails are
        // missing.
        progress({ stage: `Reading project emails · ${++done} / ${ids.length}` });
        if (refused) return;
      }
    };
    await Promise.all(Array.from({ length: readers }, work));
    // Thrown only after both workers have stopped, so no read goes on behind the error.
    if (refused) throw refused;
  }

  async function searchNow(query: string): Promise<Found> {
    pending.add(query);
    const ids = new Set<string>();
    const threads = new Set<string>();
    const tokens = new Set<unknown>();
    let pages = 0;
    let providerEstimate: unknown = 0;
    // The first round runs without a token; later ones need the token of the page before, sent
    // with the same query, as the guard demands.
    for (let pageToken: unknown = null; pages === 0 || pageToken; ) {
      const page = await execute('search_email', { query, pageToken });
      if (++pages === 1) providerEstimate = page['estimate'] ?? 0;
      onSearch(query, page);
      const tooMany = `This project search exceeds ${maxMessages} messages. Split it into explicit batches; a partial scan will not be reported as complete.`;
      for (const thread of note(listed(page), ids, tooMany)) threads.add(thread);
      pageToken = page['nextPageToken'];
      // A token seen before would lead round in a circle, so it fails the search instead of
      // returning part of it.
      if (pageToken && (tokens.has(pageToken) || pages === mostPages))
        throw new Error('Gmail pagination repeated or could not complete. No complete project scan is available.');
      tokens.add(pageToken);
      progress({ stage: `Finding project emails · ${ids.size} found` });
    }

    const threadFailures: Failure[] = [];
    for (const id of threads) {
      const tooMany = `The related project threads exceed ${maxMessages} messages. Split the pull into explicit batches.`;
      try {
        // Replies that the search itself didn't match join the same ids. The threads they name are
        // not followed further.
        note(listed(await execute('list_email_thread', { id })), ids, tooMany);
      } catch (error) {
        if (fields(error)['isTooMany']) throw error;
        threadFailures.push(failureOf(id, error));
      }
      progress({ stage: `Finding related replies · ${ids.size} messages` });
    }

    await readAll([...ids]);
    // Follows the order in which ids were found, not the order in which the two workers finished.
    // Of 20 ids with 19 kept, failed is 1.
    const emails = [...ids].map((id) => messages.get(id)).filter((message) => !!message);
    const failed = ids.size - emails.length;
    const found: Found = {
      messages: [...ids].map((id) => ({ id })),
      estimate: ids.size,
      nextPageToken: null,
      coverage: {
        ...{ query, pages, matched: ids.size, read: emails.length, failed },
        complete: failed === 0 && threadFailures.length === 0,
        ...{ threads: threads.size, threadFailures, providerEstimate },
      },
      emails,
      failures: [...ids].flatMap((id) => failures.get(id) ?? []),
    };
    // Measures the whole result, coverage and ids included. Throwing before the search is stored
    // keeps the query pending, though its messages stay in the store.
    if (JSON.stringify(found).length > longestResult)
      throw new Error(
        'All matching messages were read, but their text exceeds one synthesis request. Split the project into explicit batches; no incomplete brief will be presented as complete.',
      );
    searches.set(query, found);
    pending.delete(query);
    return found;
  }

  async function search({ query, pageToken }: { query: string; pageToken?: unknown }): Promise<Found> {
    if (pageToken)
      throw Object.assign(
        new Error('Project scans start without a page token and follow every returned page automatically.'),
        { status: 400 },
      );
    // Looks under the replacement first: once ACME OR brass has fallen back to ACME, asking for it
    // again gives the stored result of ACME.
    const known = searches.get(fallbacks.get(query) ?? query);
    if (known) return known;
    const found = await searchNow(query);
    // The estimate is the number of ids found, not the provider's guess, so a provider that claims
    // 7 and lists none still leads to the keyword.
    const keyword = found.estimate ? undefined : keywordOf(query);
    if (!keyword || keyword === query) return found;
    fallbacks.set(query, keyword);
    progress({ stage: `No matches for compound search; checking ${keyword}` });
    // Goes at most one step deeper, because a single keyword contains no OR and so has no keyword
    // of its own.
    return search({ query: keyword });
  }

  return {
    search,
    read,
    /** Those that were read, by their ids. */
    messages: messages as ReadonlyMap<string, Fields>,
    // Finished searches supply the coverage, pending ones the incomplete queries. Without any
    // finished search the scan isn't complete.
    summary(): ScanSummary {
      const queries = [...searches.values()].map(({ coverage }) => coverage);
      return {
        queries,
        matched: matched.size,
        read: messages.size,
        failed: [...matched].filter((id) => !messages.has(id)).length,
        threadFailures: queries.flatMap((coverage) => coverage.threadFailures),
        incompleteQueries: [...pending],
        complete: queries.length > 0 && !pending.size && queries.every(({ complete }) => complete),
        failures: [...failures.values()].filter(({ id }) => matched.has(id)),
      };
    },
  };
}

const noKeywords = ['OR', 'AND', 'NOT', 'PDF', 'PDFS', 'GMAIL', 'GOOGLE', 'DRIVE', 'HTML', 'URL', 'URLS'];

/** A project's short name in a search of several words, unless that says where to look. */
function keywordOf(query: string): string | undefined {
  // Needs OR in capitals, and gives up at anything like from:lamps, where a bare keyword would
  // drop the restriction.
  if (!/\bOR\b/.test(query) || /(?:^|\s)[a-z_]+:/i.test(query)) return undefined;
  // Takes the first word of 2 to 12 capitals that isn't listed above: PDF OR ACME gives ACME.
  return query.match(/\b[A-Z]{2,12}\b/g)?.find((word) => !noKeywords.includes(word));
}
