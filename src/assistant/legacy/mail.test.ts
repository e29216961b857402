/*
 * Runs the scan and the guard together against a mailbox held in memory, so that a scan which used
 * an id or page token too early would be refused as in real use. The mailbox records the calls
 * that get past the guard, which lets the tests count what was really fetched and what came from
 * the store. They cover the message limit, partial failures, an expired account and the fallback
 * to a keyword. The last cases turn errors into results that name their code.
 */
import { expect, test } from 'vitest';
import { type Fields, fields } from '../../model/reading.ts';
import { mailGuard } from './mail-guard.ts';
import { mailScan } from './mail-scan.ts';
import { dropboxRead, gmailRead } from './read-failure.ts';

/**
 * Gives back a function, so the error arises only when the code under test calls it.
 */
const failing = (message: string, status?: unknown) => async () => {
  throw Object.assign(new Error(message), { status });
};

/** A mailbox of that many mails, ten on a page, two in a thread. `broken` are ids that can't be read, with their status. */
function mailbox(count: number, broken: Record<string, number> = {}) {
  const asked: string[] = [];
  // Cuts the range at the end of the mailbox: with 201 mails, the thread from 200 to 202 lists
  // one, and a range past the end lists none.
  const list = (from: number, to: number) =>
    Array.from({ length: Math.max(0, Math.min(to, count) - from) }, (_, n) => ({
      id: `${from + n}`,
      threadId: `t${(from + n) >> 1}`,
    }));
  const execute = async (name: string, { id, query, pageToken }: Fields): Promise<Fields> => {
    asked.push(`${name} ${id ?? query}`);
    // Claims 7 but lists nothing, so the fallback must go by the listed messages.
    if (query === 'ACME OR brass') return { messages: [], estimate: 7 };
    if (name === 'search_email') {
      const from = Number(pageToken ?? 0);
      // The token is the offset of the next page. Of 20 mails, the first page names 10 and the
      // second names null. The estimate of 3 is wrong on purpose of the count, and must show up
      // only as providerEstimate.
      return { messages: list(from, from + 10), nextPageToken: from + 10 < count ? `${from + 10}` : null, estimate: 3 };
    }
    // Mails and threads share this table, since their ids differ by the leading t.
    if (broken[String(id)]) return failing('Gone', broken[String(id)])();
    if (name === 'read_email') return { id, text: 'Brass' };
    // Undoes the halving above: t3 starts at 6 and lists 6 and 7.
    const first = Number(String(id).slice(1)) * 2;
    return { messages: list(first, first + 2) };
  };
  const stages: string[] = [];
  const scan = mailScan({
    execute: mailGuard(execute),
    decorate: async (message) => message,
    onRead: () => {},
    onSearch: () => {},
    progress: ({ stage }) => stages.push(stage),
  });
  // This execute is unguarded, for the test that puts its own guard around it.
  return { execute, scan, asked, stages };
}

test('a mailbox is read to its end, each mail once', async () => {
  // Exactly the default limit, which must still pass.
  const { scan, asked, stages } = mailbox(200);
  const { coverage, emails } = await scan.search({ query: 'lamps' });
  expect(coverage).toMatchObject({ pages: 20, matched: 200, read: 200, complete: true, providerEstimate: 3 });
  expect(emails).toHaveLength(200);
  // Neither this search nor the read after it may add to the 200 fetches counted below.
  await scan.search({ query: 'lamps' });
  await scan.read('7');
  expect(asked.filter((call) => call.startsWith('read_email'))).toHaveLength(200);
  expect(scan.summary()).toMatchObject({ complete: true, incompleteQueries: [], failed: 0 });
  expect(stages.at(-1)).toBe('Reading project emails · 200 / 200');
});

test('one mail too many fails the search, and the summary says so', async () => {
  const { scan } = mailbox(201);
  await expect(scan.search({ query: 'lamps' })).rejects.toThrow('exceeds 200 messages');
  expect(scan.summary()).toMatchObject({ complete: false, incompleteQueries: ['lamps'] });
});

test('a mail or a thread that can’t be read leaves the scan incomplete, an account that has expired ends it', async () => {
  // Thread t4 holds mails 8 and 9, which the search has listed already, so its failure costs no
  // mail: only 3 is missing from the 20.
  const { scan } = mailbox(20, { 3: 404, t4: 500 });
  const { coverage, failures } = await scan.search({ query: 'lamps' });
  expect(coverage).toMatchObject({ read: 19, failed: 1, complete: false, threadFailures: [{ id: 't4' }] });
  expect(failures).toEqual([{ id: '3', message: 'Gone', status: 404 }]);

  const expired = mailbox(20, { 3: 401 });
  await expect(expired.scan.search({ query: 'lamps' })).rejects.toThrow('Gone');
  // Mail 3 is the fourth in the queue. The other worker may finish the mail it is on, so the bound
  // is loose, but far below 20.
  expect(expired.asked.filter((call) => call.startsWith('read_email')).length).toBeLessThan(8);
});

test('a search of several words that finds nothing goes on with the keyword', async () => {
  const { scan, asked } = mailbox(2);
  expect((await scan.search({ query: 'ACME OR brass' })).estimate).toBe(2);
  // The repeated search must be answered without a single new call.
  const before = asked.length;
  expect((await scan.search({ query: 'ACME OR brass' })).estimate).toBe(2);
  expect(asked.length).toBe(before);
});

test('nothing can be read that no search has found', async () => {
  const read = mailGuard(mailbox(20).execute);
  await expect(read('read_email', { id: '1' })).rejects.toMatchObject({ status: 400 });
  // Lists mails 0 to 9 and makes token 10 valid, for lamps alone.
  await read('search_email', { query: 'lamps' });
  await read('read_email', { id: '1' });
  await expect(read('search_email', { query: 'chairs', pageToken: '10' })).rejects.toThrow('page token');
  await read('search_email', { query: 'lamps', pageToken: '10' });
  // Mail 1 was found, but as a message: its thread is t0, and the two kinds of id are kept apart.
  await expect(read('list_email_thread', { id: '1' })).rejects.toThrow('thread ID');
});

// The row with '404' as text expects a null status: only a number counts as one.
test.each([
  [gmailRead, ['Slow down', 429], { code: 'rate_limited', requiresReconnect: false }],
  [gmailRead, ['Expired', 401], { code: 'read_failed', requiresReconnect: true }],
  [gmailRead, ['Odd', '404'], { code: 'read_failed', status: null }],
  [dropboxRead, ['path/not_found/', 409], { code: 'folder_not_found', requiresReconnect: false, path: '/Lamps' }],
  [dropboxRead, ['Refused', 403], { code: 'read_failed', requiresReconnect: true }],
] as const)('a failed read is an explicit result: %o %j', async (read, [message, status], expected) => {
  const answer = await read(failing(message, status), 'list', { path: '/Lamps' });
  expect(fields(answer)['error']).toMatchObject(expected);
});
