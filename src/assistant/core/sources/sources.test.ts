import { randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { Api } from '../../../cloud/core/api.ts';
import { type Fields, fields } from '../../../model/reading.ts';
import { sourceContext } from './context.ts';
import { discover, lookIntoDropbox } from './dropbox.ts';
import { readMail, searchMail } from './mail.ts';
import { contentHash, upload } from './upload.ts';

type Sent = { route: string; body: unknown };
let sent: Sent[];
/** Answers in place of the online service; a number is a refusal's status, and 0 no answer at all. */
const service =
  (play: (call: Sent) => unknown): Api =>
  async (route, { body } = {}) => {
    // A JSON body is parsed for easy comparison, while the bytes of an upload stay as they are.
    const call = { route, body: typeof body === 'string' ? JSON.parse(body) : body };
    sent.push(call);
    const answer = play(call);
    // With 0 nothing is assigned, so the error has no status, as when a connection fails.
    if (typeof answer === 'number') throw Object.assign(new Error('Refused.'), answer && { status: answer });
    return Response.json(answer);
  };

let folder: string;
beforeEach(() => {
  sent = [];
  folder = mkdtempSync(join(tmpdir(), 'sources-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

test('what can’t be meant isn’t asked', async () => {
  const api = service(() => ({}));
  await expect(searchMail(api, { query: 'a'.repeat(501) })).rejects.toThrow('Invalid email search.');
  await expect(readMail(api, { id: '../drafts' })).rejects.toThrow('Invalid email ID.');
  // The empty path is valid as the root, so it is the query of 501 characters that is refused.
  const long = { path: '', cursor: null, query: 'a'.repeat(501) };
  await expect(lookIntoDropbox(api, 'search_dropbox_files', long)).rejects.toThrow('Invalid Dropbox request.');
  expect(sent).toEqual([]);
  // The null token must not show up in the body that was sent.
  await searchMail(api, { query: 'lamp', pageToken: null });
  expect(sent).toEqual([{ route: '/api/assistant/gmail/search', body: { query: 'lamp' } }]);
});

test('a model gets long texts in pages, and the same text once', () => {
  const { present, read } = sourceContext();
  // Longer than both limits for mails, so the full form is cut as well, at 24,000.
  const mail = { id: 'a', url: 'u', text: 'm'.repeat(30_000) };
  expect(present(mail, { full: true })).toMatchObject({ textTruncated: false, textCharacters: 30_000 });
  expect((present(mail, { full: true })['text'] as string).length).toBe(24_000);
  // The mail was given in full above, so the list only refers to it.
  expect(fields((present({ emails: [mail] })['emails'] as Fields[])[0])).toMatchObject({ alreadyProvided: true });

  // 2499 times 12 characters and 12 more make 30,000. What remains after the first page is then
  // exactly one page of 12,000.
  const text = `${'Brass lamp. '.repeat(2499)}The end.....`;
  const documents = [
    { name: 'A.pdf', sourceImportId: 'a', pages: 9, text },
    { name: 'B.pdf', sourceImportId: 'b', pages: 9, text: text.replaceAll(' ', '\n ') },
    { name: 'C.pdf', sourceImportId: 'c', alreadyIncluded: true },
  ];
  // Without a list of emails this is presented as one mail, with its three documents. B differs
  // from A in white space alone, and C has no text.
  const shown = present({ id: 'b', documents })['documents'] as Fields[];
  expect(shown[0]).toMatchObject({ textTruncated: true, textCharacters: 30_000, nextOffset: 18_000 });
  expect(shown[1]).toEqual({
    name: 'B.pdf',
    sourceImportId: 'b',
    pages: 9,
    alreadyProvided: true,
    readSourceImportId: 'a',
  });
  // The default limit ends this page at 30,000, which is the length of the text, so no offset
  // follows.
  expect(read({ sourceImportId: 'a', offset: 18_000 })).toMatchObject({ text: text.slice(18_000), nextOffset: null });
  for (const wrong of [{ limit: 99 }, { limit: 12_001 }, { offset: -1 }, { offset: 1.5 }])
    expect(() => read({ sourceImportId: 'a', ...wrong })).toThrow('Use a valid document offset and limit.');
  // The limit of 1 would be refused too, but the document is looked for first.
  expect(() => read({ sourceImportId: 'c', limit: 1 })).toThrow('Use a sourceImportId');
});

const folderAt = (path: string) => ({ kind: 'folder', id: path, name: 'f', path });

test('a tree of folders is read as far as that is sensible, and what was left out is named', async () => {
  // Every folder holds one more folder. Depths 0 to 20 are read, which makes 21, and the one at
  // depth 21 is named as a failure.
  const deep = await discover(
    service(({ body }) => ({ entries: [folderAt(`${fields(body)['path']}/a`)], cursor: null })),
    '',
  );
  expect(deep).toMatchObject({ foldersRead: 21, complete: false });
  expect(deep.failures).toEqual([{ path: '/a'.repeat(21), error: 'Folder discovery limit reached.' }]);

  const files = Array.from({ length: 500 }, (_, at) => ({
    kind: 'file',
    id: `${at}`,
    name: 'a',
    path: `/a${at}`,
    size: 1,
  }));
  // The root has six pages of 500 files, 3000 in all, of which 2000 are kept and the limit is
  // named once. "/root" is the root itself in other letters, and "/ROOT/b" comes on each page but
  // is tried once. Its refusal still counts in foldersRead.
  const wide = await discover(
    service(({ body }) => {
      const { path, cursor } = fields(body);
      if (path !== '/Root') return path === '/ROOT/b' ? 404 : { entries: [], cursor: null };
      const page = Number(cursor ?? 0);
      return {
        entries: [...files, folderAt('/root'), folderAt('/ROOT/b')],
        cursor: page < 5 ? String(page + 1) : null,
      };
    }),
    '/Root',
  );
  expect(wide.entries.filter(({ kind }) => kind === 'file')).toHaveLength(2000);
  expect(wide.foldersRead).toBe(2);
  expect(wide.failures).toEqual([
    { path: '/Root', error: 'File inventory limit reached.' },
    { path: '/ROOT/b', error: 'Refused.' },
  ]);
  // The first page answers the cursor "again" and is believed; the second answers it once more and
  // is not.
  const turning = await discover(
    service(() => ({ entries: [], cursor: 'again' })),
    '',
  );
  expect(turning.failures).toEqual([{ path: '', error: 'Dropbox repeated a folder page cursor.' }]);
});

test('originals go up in parts: one that fails is named, and the next follows', async () => {
  const block = 4 * 1024 * 1024;
  const assets: Record<string, { path: string; name: string }> = {};
  // The first file is five bytes longer than the largest chunk, so it takes two chunks. The others
  // fit into one.
  for (const [id, size] of Object.entries({ a: 2 * block + 5, b: 10, c: 10, d: 10, e: 10 })) {
    assets[id] = { path: join(folder, id), name: id === 'a' ? 'x/Gr\\ß.png' : `${id}.png` };
    writeFileSync(assets[id].path, randomBytes(size));
  }
  // The first two chunk requests meet these, and the file is still expected to arrive. So this
  // rests on ask trying again after a 503 and after no answer.
  const troubles = [503, 0];
  const api = service(({ route, body }) => {
    const { path } = fields(body);
    if (path === '/Lamps/b.png') return { complete: true, result: { path_display: '/Lamps/b.png' } };
    // The "&" at the end of the id would break a query that isn't escaped. The finish route cuts
    // it off again to get the path.
    if (path) return { id: `${path}&` };
    const { pathname, searchParams } = new URL(route, 'http://service');
    const id = searchParams.get('id')!;
    if (pathname.endsWith('finish')) return { complete: true, result: { path_display: id.slice(0, -1) } };
    if (id.includes('c.png')) return 409;
    if (id.includes('d.png')) return { offset: 0 };
    // The file grows from 10 to 18 bytes while its chunk is under way, so the look before
    // finishing finds another size.
    if (id.includes('e.png')) writeFileSync(assets['e']!.path, 'changed by another');
    return troubles.shift() ?? { offset: Number(searchParams.get('offset')) + (body as Uint8Array).length };
  });
  const progress: unknown[] = [];
  const send = (ids: unknown, to: unknown) =>
    upload({
      api,
      ids,
      folder: to,
      getAsset: async (id) => assets[id as string],
      progress: (news) => progress.push(news),
    });

  for (const wrong of ['Lamps', '/a/../b', '/a\\b', '/a\nb'])
    await expect(send(['a'], wrong)).rejects.toThrow('Choose files and a valid Dropbox folder.');
  await expect(send(Array(201).fill('a'), '')).rejects.toThrow('Choose files and a valid Dropbox folder.');
  // One missing file refuses the whole request, and the check of sent below shows that the good
  // one wasn't begun either.
  await expect(send(['a', 'gone'], '')).rejects.toThrow('A selected file is unavailable.');
  expect(sent).toEqual([]);

  expect(await send(['a', 'b', 'c', 'd', 'e'], '/Lamps/')).toEqual({
    results: [
      { name: 'Gr_ß.png', path: '/Lamps/Gr_ß.png' },
      { name: 'b.png', path: '/Lamps/b.png', alreadyPresent: true },
    ],
    failures: [
      { name: 'c.png', error: 'Refused.' },
      { name: 'd.png', error: 'Dropbox upload position could not be verified.' },
      { name: 'e.png', error: 'The file changed during upload.' },
    ],
  });
  // The second event, after the last five bytes. The first came at two blocks.
  expect(progress[1]).toEqual({ stage: 'Uploading Gr_ß.png', loaded: 2 * block + 5, total: 2 * block + 5 });
  // The digest of nothing at all, as Dropbox publishes it.
  writeFileSync(join(folder, 'empty'), '');
  expect(await contentHash(join(folder, 'empty'))).toMatch(/^e3b0c44298fc1c14/);
});
