/*
 * Runs the table actions as the page would call them, against a test service, with dialogs that
 * answer at once and drafts in a temporary folder. Most tests go through request, which beforeAll
 * sets up for one member's open board; the draft and CSV tests call their modules directly. The
 * folder, the service and the file that the open dialog answers with are shared, so files left by
 * one test are there for the next.
 */
import { appendFileSync, chmodSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { asPage } from '../../../tests/as-page.ts';
import { startTestService, type TestMember, type TestService } from '../../../tests/service.ts';
import type { TeamBoard } from '../../boards/core/open-board.ts';
import { ask } from '../../cloud/core/ask.ts';
import { boardRoutes } from '../../cloud/routes.ts';
import { sharp } from '../../media/core/decoder.ts';
import type { Dialogs } from '../../platform/host.ts';
import { draftFiles } from './draft-files.ts';
import { exportTableCsv } from './export-table.ts';
import { tableActions } from './table-requests.ts';

const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
/**
 * The save dialog accepts the proposed name but puts the file into the test folder. The open
 * dialog reads chosen at each call, so a test can change the answer later; null means that the
 * user cancelled.
 */
const dialogs: Dialogs = { open: async () => chosen, save: async ({ path }) => join(folder, path.replace(/.*\//, '')) };
let chosen: string[] | null = null;
let service: TestService;
let mara: TestMember;
let board: string;
let request: (action: string, data?: object) => Promise<unknown>;

beforeAll(async () => {
  service = await startTestService();
  mara = service.member('Mara');
  board = (await ask(mara, boardRoutes.createBoard, { body: { name: 'River', visibility: 'private' } })).board.id;
  const open: TeamBoard = { id: board, name: 'River', access: 'editor' };
  const projectTableRequest = asPage(
    tableActions({
      ...{ api: mara, dialogs, drafts: draftFiles(folder) },
      teamBoard: () => open,
    }),
  );
  // data comes last, so that a case can put another boardId in place of the open one.
  request = (action, data) => projectTableRequest(action, { boardId: board, ...data });
});
afterAll(async () => {
  await service.stop();
  rmSync(folder, { recursive: true });
});

test('a change that something else than the service has answered doesn’t count as stored', async () => {
  // This answer has status 200 and is valid JSON, so only its content shows that it isn't the
  // service's.
  const answering = asPage(
    tableActions({
      ...{ api: async () => new Response('{}'), dialogs, drafts: draftFiles(folder) },
      teamBoard: () => ({ id: board, name: 'River', access: 'editor' }),
    }),
  );
  const payload = { operationId: 'a', catalogRevision: 0, operations: [] };
  await expect(answering('tables-transaction', { boardId: board, payload })).rejects.toThrow(
    'Could not reach Quillfen',
  );
});

test('what can’t be done ends in a sentence, and mostly before the service is asked', async () => {
  const open = 'Open this board before editing its tables.';
  const other = 'Load the current account’s table catalog before accessing its drafts.';
  // Each case has one thing wrong. 'AA==' is a proper image text of one byte, so only the field is
  // missing; a section needs no field, so there the text itself is refused, with the sentence for
  // images that are too large.
  const cases: [string, object, string][] = [
    ['tables-list', { boardId: 'another' }, open],
    ['calendar-create', { boardId: 'another' }, 'Open a cloud test board first.'],
    ['tables-get', { tableId: '../me' }, 'Choose a table.'],
    ['tables-draft', { kind: 'read', accountId: mara.id }, other],
    ['tables-photo-read', { tableId: 't', recordId: 'r', photoId: 'a/b' }, 'Choose an uploaded image.'],
    ['tables-photo-upload', { tableId: 't', recordId: 'r', bytes: 'AA==' }, 'Choose an image field.'],
    ['tables-photo-upload', { tableId: 't', sectionId: 's', bytes: '<>' }, 'Use images up to 10 MiB.'],
  ];
  for (const [action, data, sentence] of cases) await expect(request(action, data)).rejects.toThrow(sentence);
  // As JSON the text gets two quotes, so it comes to exactly the given length.
  const payload = (length: number) => ({ payload: 'x'.repeat(length - 2) });
  await expect(request('tables-transaction', payload(8_000_001))).rejects.toMatchObject({ status: 413 });
  // At exactly 8,000,000 the size is accepted, and the payload fails for not being a transaction.
  await expect(request('tables-transaction', payload(8_000_000))).rejects.toMatchObject({ status: 400 });
  await service.diagnose('rules', {
    ...{ method: 'GET', path: '/api/features/project-table' },
    effect: { status: 403, error: 'Not for you.' },
  });
  await expect(request('enabled')).rejects.toThrow('Not for you.');
  // One refusal must not stick: the same request succeeds afterwards.
  expect(await request('enabled')).toBe(true);
});

test('drafts outlive a crash in the middle of a write, and the file doesn’t grow for ever', async () => {
  const file = join(folder, 'ana', 'b.json');
  // Each call starts with nothing in memory, as after a restart, so what it reads comes from the
  // disk.
  const drafts = () => draftFiles(folder);
  const first = drafts();
  await first.write('ana', 'b', [
    ['drafts', '[1]'],
    ['version 1', '{"id":"plan"}'],
  ]);
  // null takes version 1 away. The text of version 2 has escaped breaks and tabs, not real ones,
  // so it stays on its line.
  await first.write('ana', 'b', [
    ['drafts', '[2]'],
    ['version 1', null],
    ['version 2', '"\\n\\t."'],
  ]);
  const kept = [
    ['drafts', '[2]'],
    ['version 2', '"\\n\\t."'],
  ];
  // A write without its full stop: neither drafts nor version 3 may count, although the line of
  // drafts is complete.
  appendFileSync(file, '\ndrafts\t[3]\nversion 3\t"cut o');
  expect(await drafts().read('ana', 'b')).toEqual(kept);
  const second = drafts();
  await second.write('ana', 'b', [['version 4', '4']]);
  expect(await drafts().read('ana', 'b')).toEqual([...kept, ['version 4', '4']]);

  // Each write adds about 2 MB and makes the one before worthless. The fifth brings the waste just
  // over 8 MB, so the file is written anew with about 2 MB; three more make about 8 MB, where all
  // eight together would take 16.
  for (let edit = 0; edit < 8; edit++) await second.write('ana', 'b', [['drafts', JSON.stringify('x'.repeat(2e6))]]);
  expect(statSync(file).size).toBeLessThan(12_000_000);
  // Now the last large text is waste too, which passes 8 MB again, so this small write shrinks the
  // file by itself.
  await second.write('ana', 'b', [['drafts', '[5]']]);
  expect(new Map(await drafts().read('ana', 'b')).get('drafts')).toBe('[5]');
  expect(statSync(file).size).toBeLessThan(100);
  // With its quotes this is 32,000,002 bytes, just over the limit.
  const large = JSON.stringify('x'.repeat(32_000_000));
  await expect(second.write('ana', 'b', [['drafts', large]])).rejects.toThrow('Table recovery draft exceeds 32 MB.');
  expect(await drafts().read('cem', 'b')).toEqual([]);

  // As earlier versions wrote it: one document, until something new takes its place.
  writeFileSync(file, JSON.stringify({ version: 2, pending: [] }, null, '\t'));
  // The file starts with a brace and has no full stop on a line of its own, so all of it comes
  // back as one text named earlier. Its line breaks have become spaces, which JSON doesn't mind.
  const [[name, text]] = (await drafts().read('ana', 'b')) as [[string, string]];
  expect([name, JSON.parse(text)]).toEqual(['earlier', { version: 2, pending: [] }]);
  const third = drafts();
  // This write is appended behind the old document and brings the first full stop, so the file is
  // read by lines from now on. The empty line ahead of the write discards those of the document.
  await third.write('ana', 'b', [
    ['earlier', null],
    ['drafts', '[6]'],
  ]);
  expect(await drafts().read('ana', 'b')).toEqual([['drafts', '[6]']]);
});

test('images come back whole or small, and the user may choose them himself', async () => {
  const pictureOf = (width: number, height: number) =>
    sharp({ create: { width, height, channels: 3, background: '#a33' }, limitInputPixels: false })
      .jpeg()
      .toBuffer();
  const picture = await pictureOf(2000, 1000);
  const place = { tableId: 'plan', recordId: 'r1' };
  const upload = (more: object) => request('tables-photo-upload', { ...place, columnId: 'photos', ...more });
  const { id } = (await upload({ bytes: picture.toString('base64'), name: 'Küste 🏖' })) as { id: string };
  const read = async (more: object = {}, photoId = id) => {
    const { url } = (await request('tables-photo-read', { ...place, photoId, ...more })) as { url: string };
    const [type, text] = url.split(',');
    return { type, bytes: Buffer.from(text!, 'base64') };
  };
  // Two million pixels are few enough, so the very bytes of the upload come back, still as JPEG.
  expect(await read({ full: true })).toEqual({ type: 'data:image/jpeg;base64', bytes: picture });
  const small = await read();
  expect(small.type).toBe('data:image/png;base64');
  expect(await sharp(small.bytes).metadata()).toMatchObject({ width: 512, height: 256 });

  // As it is, it would take the page a gigabyte.
  const large = (await upload({ bytes: (await pictureOf(10_000, 9000)).toString('base64') })) as { id: string };
  // At 90 million pixels even the full view is a smaller picture.
  for (const [full, width] of [[true, 2048] as const, [false, 512] as const])
    expect(await sharp((await read({ full }, large.id)).bytes).metadata()).toMatchObject({ width });

  // Without bytes the dialog opens, and chosen is still null here.
  expect(await upload({})).toBeNull();
  const file = join(folder, 'coast.jpg');
  writeFileSync(file, picture);
  chosen = [file];
  expect(await upload({})).toEqual({ id: expect.any(String) });
  // Relies on chosen from above: this action opens the dialog as well.
  expect(await request('local-file')).toMatchObject({ assets: [{ name: 'coast.jpg', type: 'image' }], errors: [] });
});

test('a table is saved as the user names it', async () => {
  const name = '../../Plan: May.csv';
  expect(await exportTableCsv(dialogs, { name, text: 'Näme,1' })).toBe(true);
  // The folders are gone from the name, and the colon has become a hyphen.
  const file = join(folder, 'Plan- May.csv');
  expect(readFileSync(file, 'utf8')).toBe('Näme,1');
  // A private file stays private, and a write-protected one as it is.
  for (const [mode, text] of [
    [0o600, 'Näme,2'],
    [0o400, 'Näme,3'],
  ] as const) {
    chmodSync(file, mode);
    const saving = exportTableCsv(dialogs, { name, text });
    if (mode === 0o400) await expect(saving).rejects.toThrow(/^Could not save this file. Check the permissions/);
    else await saving;
    // Holds after the failed save too: the file must not have been replaced by a new one with
    // other permissions.
    expect(statSync(file).mode & 0o777).toBe(mode);
  }
  // The text of the second save; the third has left no trace.
  expect(readFileSync(file, 'utf8')).toBe('Näme,2');
  // One letter more than 4 × 1024 × 1024.
  await expect(exportTableCsv(dialogs, { name, text: 'x'.repeat(4_194_305) })).rejects.toThrow('Invalid table export.');
});
