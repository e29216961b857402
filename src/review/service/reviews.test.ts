/*
 * Runs a whole service and speaks to it as its users do: members through `ask` and `uploadFile`,
 * guests through plain `fetch` on the public link. All but the last test share one service, two
 * members and a clock that the tests move forward themselves. Each test makes its own review,
 * mostly through `published`, which drafts, uploads and publishes in the order the service
 * demands. `say`, `heard` and `words` then play the guest.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestService, type TestMember, type TestService } from '../../../tests/service.ts';
import { ask } from '../../cloud/core/ask.ts';
import { uploadFile } from '../../cloud/core/upload-file.ts';
import { removePerson } from '../../cloud/service/members.ts';
import type { GuestNews } from '../links/guests.ts';
import type { Thread } from '../links/threads.ts';
import type { SnapshotItem } from '../published.ts';
import { reviewRoutes } from '../routes.ts';

/**
 * Shared by the tests and only ever moved forward, so a review of an earlier test may have expired
 * by the time a later one runs. Don't count on reviews from other tests.
 */
let time = Date.UTC(2030, 0, 1);
let service: TestService;
let mara: TestMember;
let juno: TestMember;
beforeAll(async () => {
  service = await startTestService({ now: () => time });
  mara = service.member('Mara');
  juno = service.member('Juno');
});
afterAll(() => service.stop());

/**
 * Only its length and bytes matter. It is plain ASCII, so `length` equals the size in bytes that
 * the upload is compared with.
 */
const content = 'a film, as far as this test goes';
const film: SnapshotItem = {
  ...{
    sourceId: 'board-item',
    name: 'cut.mp4',
    type: 'video',
    mime: 'video/mp4',
    size: content.length,
    folderId: null,
  },
};
/**
 * Has its text within the item and needs no upload, which leaves the film as the one file a
 * publish waits for.
 */
const note: SnapshotItem = {
  ...{ sourceId: 'note', name: 'Note', type: 'note', mime: 'text/plain', size: 0, folderId: null, note: 'Hello' },
};

/**
 * The order of the items decides their positions: the note gets 0 and the film 1, which the
 * addresses and `file: 1` in these tests rely on.
 */
async function draft(items: SnapshotItem[] = [note, film], title = 'Second cut'): Promise<string> {
  return (await ask(mara, reviewRoutes.createReview, { body: { title, folders: [], items } })).review.id;
}

/**
 * Sends the film to position 1. `by` lets another member try the same with a review that isn't
 * theirs.
 */
async function upload(review: string, by = mara): Promise<unknown> {
  const path = join(service.folder, 'cut.mp4');
  writeFileSync(path, content);
  return uploadFile(by, path, { kind: 'review', target: review, index: 1 });
}

async function published(title?: string): Promise<{ review: string; url: string }> {
  const review = await draft([note, film], title);
  await upload(review);
  return { review, url: (await ask(mara, reviewRoutes.publish, { review })).url };
}

const say = (url: string, words: object, headers = {}): Promise<Response> =>
  fetch(`${url}/threads`, { method: 'POST', headers, body: JSON.stringify(words) });
/**
 * With `since` at 0 it returns all that guests may see; with an earlier version, only what has
 * changed after it.
 */
const heard = async (url: string, since = 0): Promise<GuestNews> =>
  (await fetch(`${url}/threads?since=${since}`)).json() as Promise<GuestNews>;
/**
 * The text repeats the id unless `fields` says otherwise, so an answer shows which request it came
 * from. Sending the same id again means the same comment.
 */
const words = (id: string, fields = {}): object => ({
  id,
  file: 1,
  author: 'Odile',
  text: id,
  time: 1,
  end: null,
  ...fields,
});

test('a review is public whole or not at all', async () => {
  const review = await draft();
  const isListed = async () => (await ask(mara, reviewRoutes.reviews, {})).reviews.some(({ id }) => id === review);
  // The note needs no file, so the film alone holds this up. The failed attempt must leave no link
  // behind, hence the look at the list.
  await expect(ask(mara, reviewRoutes.publish, { review })).rejects.toThrow('Files of this review are still missing.');
  expect(await isListed()).toBe(false);
  await expect(upload(review, juno)).rejects.toThrow('No review of yours is waiting for this file.');
  await upload(review);
  const first = await ask(mara, reviewRoutes.publish, { review });
  // A SHA-256 digest has 256 bits and base64url carries 6 in each character, which takes 43
  // without padding.
  expect(first.url).toMatch(/\/review\/[\w-]{43}$/);
  expect(await isListed()).toBe(true);
  // The answer may have been lost.
  expect(await ask(mara, reviewRoutes.publish, { review })).toEqual(first);
  // Only a draft takes files, so what guests see can't change once it is public.
  await expect(upload(review)).rejects.toThrow('No review of yours is waiting for this file.');
});

test('guests get the files in any part, and the page names nothing else', async () => {
  // The title would close a script element and open its own if the page wrote it out unescaped.
  const { url, review } = await published('</script><script>alert(1)</script>');
  // Counting from 0, bytes 2 to 5 of the content are "film"; both ends are included.
  const part = await fetch(`${url}/media/1`, { headers: { Range: 'bytes=2-5' } });
  expect([part.status, await part.text(), part.headers.get('content-type')]).toEqual([206, 'film', 'video/mp4']);
  // Position 0 is the note, which has no file, 2 and -1 have no row, and the film was sent without
  // a still.
  for (const path of ['/media/0', '/media/2', '/media/-1', '/media/1%2f..%2f0', '/stills/1'])
    expect((await fetch(url + path)).status).toBe(404);
  const page = await (await fetch(url)).text();
  expect(page).not.toContain('<script>alert');
  for (const secret of [review, mara.id, 'board-item', mara.person.email]) expect(page).not.toContain(secret);
  // The last of the 43 characters carries only 4 bits of the digest, so its value is a multiple of
  // 4. "_" stands for 63 and can't end a real link, so this address is wrong whatever the link
  // was.
  expect((await fetch(`${url.slice(0, -1)}_`)).status).toBe(404);
});

test('guests see what is shared with them, and what changes later', async () => {
  const { url, review } = await published();
  const create = (clientId: string) => ({
    ...{
      kind: 'create' as const,
      clientId,
      sourceId: 'board-item',
      author: 'Mara',
      text: clientId,
      time: 2,
      end: null,
    },
    ...{ strokes: [], styles: [] },
  });
  const send = (operations: object[]) =>
    ask(mara, reviewRoutes.changeThreads, { review, body: { operations: operations as never } });
  // A repeated `clientId` is answered as done but stored once, and an item from outside the review
  // fails alone without stopping the operations after it.
  const { results, comments } = await send([
    create('c1'),
    create('c1'),
    { ...create('c2'), sourceId: 'other' },
    create('c3'),
  ]);
  expect(results).toEqual([
    { clientId: 'c1', ok: true },
    { clientId: 'c1', ok: true },
    { clientId: 'c2', error: 'This item is not part of the review.' },
    { clientId: 'c3', ok: true },
  ]);
  expect(comments.map(({ client_id }) => client_id)).toEqual(['c1', 'c3']);
  const first = await heard(url);
  expect(first.threads.map(({ text, file, author }) => [text, file, author])).toEqual([
    ['c1', 1, 'Mara'],
    ['c3', 1, 'Mara'],
  ]);
  const { id } = comments[0]!;
  // Unsharing doesn't delete. Guests who already have the thread must learn that it is gone, which
  // is why the next request asks from the version they saw first.
  await send([{ kind: 'update', id, version: 1, clientId: 'u', fields: { shared: false } }]);
  expect(await heard(url, first.version)).toMatchObject({ threads: [], gone: [id] });
  expect((await say(url, { id: 'r', thread: id, author: 'Odile', text: 'Hidden?' })).status).toBe(404);
  await expect(ask(juno, reviewRoutes.comments, { review })).rejects.toThrow('This review is not available to you.');
});

test('what a guest says counts once, and is cut to what a board may hold', async () => {
  const { url, review } = await published();
  // Each stroke takes about 6,300 characters as JSON, so 300 of them come to some 1.9 million and
  // exceed the 1,048,576 a guest may send. The 101 strokes further down come to about 640,000 and
  // fit, yet are one more than is kept.
  const strokes = Array.from({ length: 300 }, () => Array.from({ length: 900 }, () => [7, -1]));
  const long = words('a', { author: 'x'.repeat(500), text: 'y'.repeat(9000), time: 'soon', end: -4, strokes });
  expect((await say(url, long)).status).toBe(413);
  const drawn = words('a', {
    author: 'x'.repeat(500),
    text: 'y'.repeat(9000),
    time: 'soon',
    end: -4,
    strokes: strokes.slice(0, 101),
  });
  // The second time stands for a guest whose first answer was lost; the same id must not make a
  // second comment.
  for (const _ of [1, 2]) expect((await say(url, drawn)).status).toBe(200);
  const { comments } = await ask(mara, reviewRoutes.comments, { review });
  expect(comments).toHaveLength(1);
  const [{ author, text, time, end_time, strokes: kept, client_id }] = comments as [Thread];
  // Too long a name or text is cut, while times that make no sense fall back to 0 and null. None
  // of this is refused.
  expect([author.length, text.length, time, end_time, client_id]).toEqual([80, 4000, 0, null, null]);
  const lines = JSON.parse(kept);
  // The 101 strokes are cut to 100 and the 900 points of each to 500. The point [7, -1] is drawn
  // to the edges of the picture, 1 and 0.
  expect([lines.length, lines[0].length, lines[0][0]]).toEqual([100, 500, [1, 0]]);
  // In turn: no id, an id with characters outside the allowed ones, a position past the end, one
  // between two files, and blank text without a drawing.
  for (const bad of [
    {},
    { id: '../x', text: 'a' },
    words('b', { file: 9 }),
    words('c', { file: 0.5 }),
    words('d', { text: ' ' }),
  ])
    expect((await say(url, bad)).status).toBe(400);
  // Browsers set `Origin` themselves, so this is what a page of another site would send.
  expect((await say(url, words('e'), { Origin: 'https://elsewhere.example' })).status).toBe(403);
});

test('a guest whose answer was lost may go on writing before he sends again', async () => {
  const { url } = await published();
  await say(url, words('a'));
  const { id } = (await heard(url)).threads[0]!;
  // The id stays 'r' throughout, so each call is the same reply sent again, whatever its text.
  const reply = (text: string) => say(url, { id: 'r', thread: id, author: 'Odile', text });
  await reply('Yes');
  // Taken after the first 'Yes'. The same words once more must not raise the version, or every
  // guest would be told of a change that isn't one.
  const { version } = await heard(url);
  await reply('Yes');
  expect(await heard(url, version)).toMatchObject({ version, threads: [] });
  await reply('Yes, please.');
  await say(url, words('a', { text: 'Longer, and softer.' }));
  const { threads } = await heard(url, version);
  // `toMatchObject` compares the length of lists too, so this also proves that there is one thread
  // with one reply, both reworded in place.
  expect(threads).toMatchObject([{ text: 'Longer, and softer.', replies: [{ text: 'Yes, please.' }] }]);
});

test('nobody can fill a review', async () => {
  const { url } = await published();
  // All 60 come from one sender while the clock stands still, so the pace can't recover between
  // them.
  const answers = await Promise.all(Array.from({ length: 60 }, (_, at) => say(url, words(`w${at}`))));
  const taken = answers.filter(({ ok }) => ok).length;
  expect(taken).toBeLessThanOrEqual(20);
  // As many threads as there were good answers: what was refused has left nothing behind.
  expect((await heard(url)).threads).toHaveLength(taken);
  // Whoever only writes a lot goes on soon.
  time += 10_000;
  expect((await say(url, words('later'))).status).toBe(200);
});

test('nor does a board: all that was said and drawn there is answered at once', async () => {
  const { review, url } = await published();
  // One long text in place of real strokes, which makes the size of a member's drawing easy to
  // set.
  const drawing = (size: number) => ({ strokes: ['x'.repeat(size)] as never, styles: [] });
  const tell = async (clientId: string, size: number) => {
    const said = { sourceId: 'note', author: 'Mara', text: clientId, time: 0, end: null, ...drawing(size) };
    const operations = [{ kind: 'create', clientId, ...said }] as const;
    return ask(mara, reviewRoutes.changeThreads, { review, body: { operations } });
  };
  // One drawing of 2^24 characters fits, but a second of the same size doesn't, since what is
  // stored with both counts as well.
  const half = 2 ** 24;
  expect((await tell('a', half)).results).toEqual([{ clientId: 'a', ok: true }]);
  const full = { error: 'This review has as many comments and drawings as it can hold. Share it anew.' };
  const { results, comments } = await tell('b', half);
  expect(results).toEqual([{ clientId: 'b', ...full }]);
  const change = (fields: object) => {
    const operations = [{ kind: 'update', clientId: 'c', id: comments[0]!.id, version: 0, fields }] as const;
    return ask(mara, reviewRoutes.changeThreads, { review, body: { operations } });
  };
  // With 2000 characters less it fits. What remains is too little for a guest's 3000 characters
  // but enough for a short comment.
  expect((await tell('d', half - 2000)).results).toEqual([{ clientId: 'd', ok: true }]);
  expect((await say(url, words('long', { text: 'x'.repeat(3000) }))).status).toBe(409);
  expect((await say(url, words('short'))).status).toBe(200);
  // Changing a comment is measured like adding one, or a small one could grow past the limit
  // afterwards. Deleting has to work even in a full review.
  expect((await change(drawing(2 * half))).results).toEqual([{ clientId: 'c', ...full }]);
  expect((await change({ deleted: true })).results).toEqual([{ clientId: 'c', ok: true }]);
});

test('nobody can fill the board with drawings', async () => {
  const { url } = await published();
  const strokes = Array.from({ length: 100 }, () => [[0, 0]]);
  const draw = async (id: string): Promise<number> => {
    // Lets 3 seconds pass before each drawing, so that a refusal comes from the room for drawings
    // and not from the pace.
    time += 3000;
    return (await say(url, words(id, { strokes }))).status;
  };
  // 50 drawings of 100 strokes each make 5000, and the next one is refused while plain text still
  // passes.
  for (let at = 0; at < 50; at++) expect(await draw(`d${at}`)).toBe(200);
  expect(await draw('more')).toBe(409);
  expect((await say(url, words('text'))).status).toBe(200);
  // Nor by drawing on what was only written before.
  expect(await draw('text')).toBe(409);
});

test('after the last day the link shows nothing more, and its owner keeps what was said', async () => {
  const { url, review } = await published();
  await say(url, words('a'));
  // Moves the clock to seven days after publishing. A link is open only while its end lies later
  // than now, so it is over at that very moment.
  time += 7 * 24 * 60 * 60 * 1000;
  for (const path of ['', '/media/1', '/threads']) expect((await fetch(url + path)).status).toBe(410);
  expect((await say(url, words('b'))).status).toBe(410);
  expect(await (await fetch(url)).text()).toContain('This review has ended.');
  expect((await ask(mara, reviewRoutes.comments, { review })).comments).toHaveLength(1);
  // The thread 'x' doesn't exist, which doesn't matter: the review is found closed before any
  // operation is carried out.
  const operations = [{ kind: 'reply', id: 'x', clientId: 'y', author: '', text: '' }] as const;
  await expect(ask(mara, reviewRoutes.changeThreads, { review, body: { operations } })).rejects.toThrow(
    'expired or was revoked',
  );
  // The stored status is still 'published' here; 'expired' is worked out from the clock when
  // reviews are listed.
  const listed = (await ask(mara, reviewRoutes.reviews, {})).reviews.find(({ id }) => id === review);
  expect(listed?.status).toBe('expired');
});

test('links of somebody who has left are the owner’s to end', async () => {
  const leo = service.member('Leo');
  // With nothing but a note, the review can be published without an upload.
  const body = { title: 'Leo’s cut', folders: [], items: [note] };
  const { id: review } = (await ask(leo, reviewRoutes.createReview, { body })).review;
  const { url } = await ask(leo, reviewRoutes.publish, { review });
  // Removing the person leaves the link open, so Mara must be able to revoke a review that she
  // didn't publish.
  await removePerson(service.service, leo.id);
  expect((await fetch(url)).status).toBe(200);
  await ask(mara, reviewRoutes.revoke, { review });
  expect((await fetch(url)).status).toBe(410);
});

test('a service that would rest stays as long as a link is open', async () => {
  // A clock of its own, since this test runs two services in turn over one folder. The second
  // finds the review that the first one stored.
  let now = time;
  const folder = mkdtempSync(join(tmpdir(), 'quillfen-reviews-'));
  const before = await startTestService({ now: () => now, folder });
  const owner = before.member('Mara');
  const { id } = (await ask(owner, reviewRoutes.createReview, { body: { title: '', folders: [], items: [note] } }))
    .review;
  const { url } = await ask(owner, reviewRoutes.publish, { review: id });
  await before.stop();
  const resting = await startTestService({ now: () => now, folder, restAfter: 60 });
  await new Promise((later) => setTimeout(later, 400));
  // The second service has its own origin, so only the path of the link is taken over.
  expect((await fetch(new URL(new URL(url).pathname, resting.origin))).status).toBe(200);
  now += 8 * 24 * 60 * 60 * 1000;
  // Resolves once the service has gone to rest, now that no link is open. If it never did, this
  // test would time out. The folder can be removed only afterwards.
  await resting.ended;
  rmSync(folder, { recursive: true });
});
