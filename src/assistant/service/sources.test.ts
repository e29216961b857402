/*
 * Runs the routes for linked accounts through a started test service, while `playSites` stands in
 * for Google and Dropbox. The tests fill the `mail`, `drive` and `dropbox` collections of the
 * played sites, call the routes as a member, and compare the answers, the files that arrive and
 * the requests that went out. Two members take part, so that what one may do can be held against
 * what the other is refused. Nothing is linked at the start: a client has to be entered and an
 * account linked before mail or files can be asked for.
 */
import { createHash, randomBytes } from 'node:crypto';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { playSites } from '../../../tests/linked-sites.ts';
import { startTestService, type TestMember, type TestService, visit } from '../../../tests/service.ts';
import { ask, askBytes } from '../../cloud/core/ask.ts';
import { driveFolder } from '../../imports/routes.ts';
import { assistantRoutes, sourceRoutes as routes } from '../routes.ts';

/**
 * Replaced before each test, so requests, mails and files put into the played sites by one test
 * aren't counted in the next.
 */
let sites: ReturnType<typeof playSites>;
let service: TestService;
let mara: TestMember;
let ilse: TestMember;
beforeEach(async () => {
  sites = playSites();
  service = await startTestService();
  // Mara is the owner in these tests: she may enter clients, where Ilse gets a 403 and is told to
  // turn to her.
  mara = service.member('Mara');
  ilse = service.member('Ilse');
});
afterEach(async () => {
  sites.stop();
  await service.stop();
});

/**
 * The client comes first, since linking without one is refused as not set up. Ilse gets no account
 * here; a test that needs hers links it itself.
 */
async function linked(): Promise<void> {
  await sites.setUp(mara);
  await sites.link(mara, 'google');
  await sites.link(mara, 'dropbox');
}

test('without a client nothing can be linked, and only the owner enters one', async () => {
  expect(await ask(mara, routes.mail, {})).toMatchObject({ linked: false, configured: false });
  await expect(ask(mara, routes.linkMail, {})).rejects.toThrow('Gmail is not set up on this service.');
  // The text after the first sentence depends on who asks: the owner is told to enter a client,
  // while Ilse in the next check is told who can.
  await expect(ask(mara, routes.linkDropbox, {})).rejects.toThrow('Dropbox is not set up on this service. Enter');
  await expect(ask(ilse, routes.linkMail, {})).rejects.toThrow(
    'Mara can enter a client for it in Home, under Assistant.',
  );
  expect((await visit(ilse, '/assistant/clients', { site: 'google', client: 'a', secret: 'b' })).status).toBe(403);
  // The same values that gave Ilse a 403 get past the check of the role here, and are then turned
  // down because Google doesn't know them.
  const wrong = await visit(mara, '/assistant/clients', { site: 'google', client: 'a', secret: 'b' });
  expect(wrong.text).toContain('Google doesn’t know this client');
});

test('an account is linked by whoever has begun it, once, and nobody else without a word', async () => {
  await sites.setUp(mara);
  expect((await visit(mara, '/assistant')).text).toContain('Members can link theirs');
  const { url } = await ask(mara, routes.linkMail, {});
  const { origin, pathname, searchParams } = new URL(url);
  expect(origin + pathname).toBe('https://accounts.google.com/o/oauth2/v2/auth');
  // The lookahead lets `drive.readonly` through but matches a bare `drive` or `drive.file`, so the
  // test fails as soon as a scope is asked for that could change files or send mail.
  expect(searchParams.get('scope')).not.toMatch(/modify|send|drive(?!\.readonly)/);
  const back = sites.agree(url);

  // Mara may have sent the address to Ilse, to read her mail.
  const question = await visit(ilse, back.pathname + back.search);
  expect(question.text).toContain('Link this Gmail account to Mara?');
  // Ilse's visit has led to a question and to no link. It hasn't used up the address either, as
  // Mara's own visit below still succeeds with it.
  expect(await ask(mara, routes.mail, {})).toMatchObject({ linked: false });

  expect((await visit(mara, back.pathname + back.search)).text).toContain('Gmail is linked');
  expect(await ask(mara, routes.mail, {})).toEqual({
    ...{ linked: true, email: 'mara@mail.example', configured: true, driveConnected: true },
  });
  // The state in the address works once. A second visit gets the same 410 as a state that was made
  // up.
  expect((await visit(mara, back.pathname + back.search)).status).toBe(410);
  expect((await visit(mara, `/assistant/google?state=guessed&code=x`)).status).toBe(410);
  await expect(ask(ilse, routes.searchMail, { body: { query: '' } })).rejects.toMatchObject({ status: 401 });
});

test('what opens an account is renewed, is nowhere in the clear, and goes when the account is unlinked', async () => {
  await linked();
  sites.mail.push({ id: 'a1' });
  const search = () => ask(mara, routes.searchMail, { body: { query: '' } });
  sites.expire();
  const before = sites.requests.length;
  // Three searches start together after the expiry. With a renewal for each there would be three
  // token requests; at most two are allowed, so the searches have to share.
  await Promise.all([search(), search(), search()]);
  expect(sites.requests.slice(before).filter((address) => address.includes('token')).length).toBeLessThanOrEqual(2);

  // A hundredth of a second is waited out and the search repeated, so the caller sees a result and
  // no refusal.
  sites.fail('messages', 429, {}, { 'retry-after': '0.01' });
  expect((await search()).messages).toHaveLength(1);
  // An hour is too long to wait for, so the refusal comes through. Google sends it as a 403, and
  // its reason `dailyLimitExceeded` turns it into a 429 for the user.
  sites.fail('messages', 403, { error: { errors: [{ reason: 'dailyLimitExceeded' }] } }, { 'retry-after': '3600' });
  await expect(search()).rejects.toMatchObject({ status: 429, message: /^Gmail is limiting requests/ });
  sites.fail('messages');
  await expect(search()).rejects.toMatchObject({ status: 502, message: /^Gmail is temporarily unavailable/ });

  const row = service.service.store.all<object>('SELECT * FROM assistant_links');
  expect(JSON.stringify(row.map((each) => Object.values(each).map(String)))).not.toContain('lasting-');
  expect(await ask(mara, routes.unlinkMail, {})).toEqual({ revoked: true });
  // The last request shows that the token was withdrawn at Google as well, besides the link being
  // removed here.
  expect(sites.requests.at(-1)).toBe('oauth2.googleapis.com/revoke');
  await expect(search()).rejects.toThrow('Gmail is not linked.');

  // The user has taken it back at the site.
  sites.withdraw();
  await expect(ask(mara, routes.files, { body: { path: '', cursor: null } })).rejects.toMatchObject({
    ...{ status: 401, message: /^The authorization for Dropbox has expired/ },
  });
  // Has to follow the failed listing: that call is what finds out about the withdrawal and drops
  // the link. The client stays, hence `configured` is still true.
  expect(await ask(mara, routes.dropbox, {})).toMatchObject({ linked: false, configured: true });
});

test('a slip in the client takes nobody’s account away: what works stays until the new one does', async () => {
  await linked();
  const slip = await visit(mara, '/assistant/clients', { site: 'google', client: 'workspac3', secret: '' });
  expect(slip.text).toContain('Google doesn’t know this client');
  expect(await ask(mara, routes.mail, {})).toMatchObject({ linked: true, configured: true });
  // The status alone could say linked while the tokens no longer fit the client, so a real search
  // has to go through as well.
  await ask(mara, routes.searchMail, { body: { query: '' } });

  // So is a field that was emptied by mistake.
  const empty = { site: 'google', client: '', secret: '' };
  // An emptied client would unlink everybody who uses it, so the first post changes nothing and
  // answers with a question that counts them: here 1, Mara.
  const question = await visit(mara, '/assistant/clients', empty);
  expect(question.text).toContain('from the assistants of 1 member.');
  expect(await ask(mara, routes.mail, {})).toMatchObject({ linked: true, configured: true });
  // The value comes from the form in the question. Sending the same fields again together with it
  // carries the removal out.
  const [, confirmed] = /name="confirmed" value="(\w+)"/.exec(question.text)!;
  await visit(mara, '/assistant/clients', { ...empty, confirmed: confirmed! });
  expect(await ask(mara, routes.mail, {})).toMatchObject({ linked: false, configured: false });
});

test('a mailbox that two members share stays open to the other', async () => {
  await linked();
  await sites.link(ilse, 'google');
  // Nothing is revoked at Google, because that would shut Ilse out of the same mailbox. The search
  // below would then be refused; an estimate of 0 is right, as no mail was put in.
  expect(await ask(mara, routes.unlinkMail, {})).toEqual({ revoked: false });
  expect(await ask(ilse, routes.searchMail, { body: { query: '' } })).toMatchObject({ estimate: 0 });
});

test('mail is found page by page, and read with its files and links', async () => {
  await linked();
  // The odd numbers from 0 to 249 get the subject Lamp, which makes 125. The ids run in
  // hexadecimal up to `f9`, so `abc` and `fff` further down stay free.
  for (let at = 0; at < 250; at++) sites.mail.push({ id: at.toString(16), subject: at % 2 ? 'Lamp' : 'Stairs' });
  const found: string[] = [];
  // The first request carries no `pageToken` at all, since spreading undefined adds no key. The
  // loop ends with the first page that names no next one.
  for (let pageToken: string | undefined; ; ) {
    const page = await ask(mara, routes.searchMail, { body: { query: 'lamp', ...(pageToken && { pageToken }) } });
    found.push(...page.messages.map(({ id }) => id));
    if (!page.nextPageToken) break;
    pageToken = page.nextPageToken;
  }
  expect(new Set(found).size).toBe(125);

  const pdf = randomBytes(70_000);
  // Each piece of this HTML tries one rule: title, style and script vanish from the text, entities
  // are decoded and unclosed list items still become lines. Of the links, plain http and a bare IP
  // address are left out, though their words stay in the text, and Google's redirect is replaced
  // by the address inside it.
  sites.mail.push({
    ...{ id: 'abc', threadId: 'abd', from: 'Ilse <ilse@studio.example>', subject: 'Brass' },
    html: `<head><title>no</title></head><style>p { color: red }</style><p>Gr&ouml;&szlig;e:&nbsp;<b>12</b> cm</p>
      <ul><li>Brass<li>Linen</ul><a class="x" href="https://studio.example/lamp?a=1&amp;b=2">Lamp</a>
      <a href="http://studio.example/plain">no</a> <a href='https://10.0.0.5:8443/'>no</a>
      <a href="https://www.google.com/url?q=https%3A%2F%2Fstudio.example%2Fbase">Base</a> <script>alert(1)</script>`,
    files: [{ name: 'Größen.pdf', body: pdf }],
  });
  const mail = await ask(mara, routes.message, { body: { id: 'abc' } });
  expect(mail).toMatchObject({
    text: 'Größe: 12 cm\n\n- Brass\n- Linen\nLamp no no Base',
    attachments: [{ partId: '1', name: 'Größen.pdf', size: 70_000, mimeType: 'application/pdf' }],
    links: ['https://studio.example/lamp?a=1&b=2', 'https://studio.example/base'],
  });
  expect(mail.headers).toContainEqual({ name: 'From', value: 'Ilse <ilse@studio.example>' });
  expect((await ask(mara, routes.thread, { body: { id: 'abd' } })).messages).toEqual([mail]);

  const download = { kind: 'attachment', messageId: 'abc', partId: '1' } as const;
  const answer = await askBytes(mara, assistantRoutes.downloadMail, { body: download });
  expect(answer.headers.get('content-disposition')).toContain(encodeURIComponent('Größen.pdf'));
  expect(Buffer.from(await answer.arrayBuffer()).equals(pdf)).toBe(true);
  // An id that could lead to another path is refused for its form with a 400, whereas a
  // well-formed one that matches no mail gives a 404.
  await expect(ask(mara, routes.message, { body: { id: '../../drafts' } })).rejects.toMatchObject({ status: 400 });
  await expect(ask(mara, routes.message, { body: { id: 'fff' } })).rejects.toMatchObject({ status: 404 });
});

test('a mail that was written to hold the service up is read all the same', async () => {
  await linked();
  // Each text is close to a megabyte or half of one and repeats a beginning that never finds its
  // end. A pattern that searches to the end from every beginning would need time that grows with
  // the square of the length.
  const tricks = [
    '<a '.repeat(300_000),
    `https://a.example/${')'.repeat(500_000)}x`,
    '&'.repeat(900_000),
    '<a href="'.repeat(99_000),
  ];
  for (const [at, text] of tricks.entries()) sites.mail.push({ id: `b${at}`, html: text, text: at % 2 ? text : '' });
  // Processor time is measured, in microseconds, so waiting doesn't count. All four mails together
  // have to stay below ten seconds.
  const started = process.cpuUsage();
  for (const at of tricks.keys()) await ask(mara, routes.message, { body: { id: `b${at}` } });
  expect(process.cpuUsage(started).user / 1e6).toBeLessThan(10);
});

test('a folder on Google Drive is listed with what its shortcuts lead to, and documents come as PDFs', async () => {
  await linked();
  const doc = 'application/vnd.google-apps.document';
  const body = Buffer.from('%PDF');
  sites.drive.push(
    { id: 'folder1', name: 'Lamp', type: 'application/vnd.google-apps.folder' },
    { id: 'doc1', name: 'Brief', type: doc, body, parent: 'folder1' },
    { id: 'pic1', name: 'Lamp.png', type: 'image/png', body: Buffer.from('png'), parent: 'folder1' },
  );
  const url = 'https://drive.google.com/drive/folders/folder1?usp=sharing';
  const { name, entries } = await ask(mara, driveFolder, { body: { url } });
  expect([name, entries.map(({ url }) => url)]).toEqual([
    'Lamp',
    ['https://docs.google.com/document/d/doc1/edit', 'https://drive.google.com/file/d/pic1/view'],
  ]);
  // The first entry is the document, so its address goes through the export and comes back as a
  // PDF, although its own type is a Google one.
  const file = await askBytes(mara, assistantRoutes.downloadMail, { body: { kind: 'drive', url: entries[0]!.url } });
  expect([file.headers.get('content-type'), await file.text()]).toEqual(['application/pdf', '%PDF']);
  // The id exists, but the address isn't on a Google host. Knowing an id isn't enough to get the
  // file.
  await expect(
    askBytes(mara, assistantRoutes.downloadMail, {
      body: { kind: 'drive', url: 'https://elsewhere.example/?id=doc1' },
    }),
  ).rejects.toMatchObject({ status: 400 });
});

/**
 * Dropbox's content hash: SHA-256 of each block of 4 MiB, then SHA-256 of those digests in a row.
 * Three blocks give 3 × 32 = 96 bytes for the outer one. The caller has to cut the blocks; only
 * the last may be shorter.
 */
const hashOf = (...blocks: Buffer[]): string => {
  const digest = (bytes: Buffer) => createHash('sha256').update(bytes).digest();
  return digest(Buffer.concat(blocks.map(digest))).toString('hex');
};

test('an upload goes on after lost answers, and replaces nothing', async () => {
  await linked();
  sites.dropbox.folders.add('/Lamps');
  const block = 4 * 1024 * 1024;
  const blocks = [block, block, 5000].map((size) => randomBytes(size)) as [Buffer, Buffer, Buffer];
  const whole = Buffer.concat(blocks);
  const wish = { path: '/Lamps/Größe 1.png', size: whole.length, hash: hashOf(...blocks) };
  const start = async () => (await ask(mara, routes.startUpload, { body: wish })) as { id: string; offset: number };
  // Sends two blocks by default. From offset 8,388,608 only the remaining 5,000 bytes go, as
  // `subarray` stops at the end of the buffer.
  const send = (id: string, offset: number, body = whole.subarray(offset, offset + 2 * block)) =>
    ask(mara, routes.uploadChunk, { query: { id, offset: String(offset) }, body });

  const { id, offset } = await start();
  expect(offset).toBe(0);
  await expect(ask(ilse, routes.uploadChunk, { query: { id, offset: '0' }, body: blocks[0] })).rejects.toThrow('ended');
  await send(id, 0);
  // Sent again because the answer was lost.
  expect(await send(id, 0)).toEqual({ offset: 2 * block });
  // The same path, size and hash find the upload already under way, so a client that lost its id
  // can go on from the offset.
  expect(await start()).toEqual({ id, offset: 2 * block });
  await send(id, 2 * block);
  const done = { complete: true, result: { path_display: wish.path } };
  expect(await ask(mara, routes.finishUpload, { query: { id }, body: {} })).toEqual(done);
  expect(sites.dropbox.files.get(wish.path)?.equals(whole)).toBe(true);
  // Once the file is there with the same content, starting again reports it as complete and no
  // bytes need to be sent.
  expect(await start()).toEqual(done);

  // Somebody else's file comes there while ours is on its way.
  sites.dropbox.files.set(wish.path, Buffer.from('another'));
  await expect(start()).rejects.toMatchObject({ status: 409, message: /^Another file named “Größe 1.png”/ });
  sites.dropbox.files.delete(wish.path);
  const second = await start();
  await send(second.id, 0);
  await send(second.id, 2 * block);
  // The other file appears after the last chunk, when the check at the start has long passed, so
  // finishing has to notice it too.
  sites.dropbox.files.set(wish.path, Buffer.from('another'));
  await expect(ask(mara, routes.finishUpload, { query: { id: second.id }, body: {} })).rejects.toMatchObject({
    status: 409,
  });
  expect(String(sites.dropbox.files.get(wish.path))).toBe('another');
});

test('what isn’t the file that was announced doesn’t appear, nor does a folder that isn’t there', async () => {
  await linked();
  const start = (path: string) =>
    ask(mara, routes.startUpload, { body: { path, size: 3, hash: hashOf(Buffer.from('one')) } });
  await expect(start('/Nowhere/a.png')).rejects.toMatchObject({ status: 404, message: /path\/not_found/ });
  const { id } = (await start('/a.png')) as { id: string };
  // As long as the announced content, 3 bytes, so the size can't give it away and the hash has to.
  await ask(mara, routes.uploadChunk, { query: { id, offset: '0' }, body: Buffer.from('two') });
  await expect(ask(mara, routes.finishUpload, { query: { id }, body: {} })).rejects.toThrow('The file changed');
  expect(sites.dropbox.files.size).toBe(0);
  await expect(ask(mara, routes.files, { body: { path: '/Nowhere', cursor: null } })).rejects.toThrow('path/not_found');
});
