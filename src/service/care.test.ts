// What keeps a team's data when the disk fills up, the folder is copied while everybody works, or a copy is restored.

import { cpSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { publishReview } from '../../tests/published-review.ts';
import { startTestService, type TestMember, visit } from '../../tests/service.ts';
import { board as emptyBoard, item } from '../../tests/small-scene.ts';
import { chatRoutes } from '../chat/routes.ts';
import { ask } from '../cloud/core/ask.ts';
import { boardMediaRoutes, boardRoutes, liveRoutes, uploadRoutes } from '../cloud/routes.ts';
import { reviewRoutes } from '../review/routes.ts';
import { copiedAt } from './copies.ts';
import { Store } from './store.ts';

const day = 24 * 60 * 60 * 1000;
/**
 * Shared by the tests that need to reach into their data. Each takes a subfolder of its own.
 */
const folder = mkdtempSync(join(tmpdir(), 'quillfen-care-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

const newBoard = async (member: TestMember): Promise<string> =>
  (await ask(member, boardRoutes.createBoard, { body: { name: 'Chairs', visibility: 'team' } })).board.id;

/**
 * Saves a scene the way a board does, as an upload in three steps, and answers the new revision.
 * The next save has to hand that in; 0 is for a board that was never saved. The size is counted in
 * letters, which equals the bytes only for plain ASCII.
 */
async function save(member: TestMember, board: string, text: string, revision = 0): Promise<number> {
  const body = { kind: 'scene', target: board, size: text.length, revision };
  const { id: upload } = await ask(member, uploadRoutes.startUpload, { body });
  await ask(member, uploadRoutes.uploadPart, { upload, part: 1, body: Buffer.from(text) });
  return Number((await ask(member, uploadRoutes.completeUpload, { upload }))['revision']);
}

test('the copy of the database finds its files again, and newer ones wait for whoever restores it', async () => {
  let now = Date.now();
  const [data, restored] = [join(folder, 'data'), join(folder, 'restored')];
  const service = await startTestService({ folder: data, now: () => now });
  const mara = service.member('Mara');
  const board = await newBoard(mara);
  const revision = await save(mara, board, 'yesterday');
  // This makes service-copy.sqlite, which knows the scene of yesterday. The save after it replaces
  // that scene, but its file has to stay as long as the copy names it.
  await service.tidy();
  await save(mara, board, 'today', revision);
  cpSync(data, restored, { recursive: true });
  await service.stop();

  // The write-ahead log belongs to the database that is removed. Left beside the renamed copy, it
  // would be taken for the log of that one. It may not exist, hence `force`.
  for (const name of ['service.sqlite', 'service.sqlite-wal']) rmSync(join(restored, name), { force: true });
  renameSync(join(restored, 'service-copy.sqlite'), join(restored, 'service.sqlite'));
  const again = await startTestService({ folder: restored, now: () => now });
  const archives = () => again.service.files.ids('archives').length;
  await again.tidy();
  const scene = await fetch(`${again.origin}/api/boards/${board}/scene`, {
    headers: { Authorization: `Bearer ${mara.token}` },
  });
  // Two archives: the one that the restored database names, and the newer one that it knows
  // nothing of, which a single tidy must not delete.
  expect([await scene.text(), archives()]).toEqual(['yesterday', 2]);
  now += 8 * day;
  // The clock stands still between these rounds. It takes both, the eight days and many rounds in
  // a row, until the unknown file goes.
  for (let hour = 0; hour < 24; hour++) await again.tidy();
  await expect.poll(archives).toBe(1);
  await again.stop();
});

test('a database that gets damaged is named with its whole copy, whose place no other takes', async () => {
  const data = join(folder, 'damaged');
  const service = await startTestService({ folder: data });
  const mara = service.member('Mara');
  await newBoard(mara);
  await service.tidy();
  const copied = await copiedAt(service.service);
  await service.stop();
  const file = join(data, 'service.sqlite');
  const pages = readFileSync(file);
  const damaged = `The database ${file} is damaged.`;
  // Nobody reads the last page at the start.
  writeFileSync(file, pages.fill(7, pages.length - 4096));
  // Opening works, as the damage is in the last 4096 bytes only. Copying reads every page and
  // comes upon it.
  const store = new Store(file);
  await expect(store.copy(join(data, 'service-copy.sqlite'))).rejects.toThrow(damaged);
  store.close();
  // The failed copy has left the earlier one in its place, with its time unchanged. The service is
  // stopped by now, but copiedAt needs no more of it than the folder.
  expect(await copiedAt(service.service)).toBe(copied);
  // Now everything after the first 4096 bytes is overwritten, so the start itself fails with the
  // same message.
  writeFileSync(file, pages.fill(7, 4096));
  await expect(startTestService({ folder: data })).rejects.toThrow(damaged);
});

test('a clock that is weeks ahead for a while deletes nothing', async () => {
  let now = Date.now();
  const service = await startTestService({ now: () => now });
  await publishReview(service.member('Mara'), [{ path: 'tests/media/frames-25.mp4', type: 'video' }]);
  const films = () => service.service.files.ids('reviews').length;
  // One round of tidying stands for one hour. The clock isn't moved by it.
  const wait = async (hours: number): Promise<void> => {
    for (let hour = 0; hour < hours; hour++) await service.tidy();
  };
  now += 30 * day;
  await wait(20);
  // A single round at the right time makes the count begin anew. So the film outlives 20 rounds
  // ahead of time twice, 40 in all, and goes only when five more make 25 in a row.
  now -= 30 * day;
  await wait(1);
  now += 30 * day;
  await wait(20);
  expect(films()).toBe(1);
  await wait(5);
  await expect.poll(films).toBe(0);
  await service.stop();
});

test('a studio that has just begun loses an hour at most', async () => {
  let now = Date.now();
  const { service, tidy, stop } = await startTestService({ now: () => now });
  await tidy();
  const first = await copiedAt(service);
  // 60 minutes are more than the 50 after which a database below 256 MB is due for a copy. The
  // times compared are those of the file itself, which come from the real clock, so the second
  // copy is later by moments and not by an hour.
  now += 3_600_000;
  await tidy();
  expect(await copiedAt(service)).toBeGreaterThan(first);
  await stop();
});

test('a board that is deleted for good gives its room back, but for what other boards show as well', async () => {
  const service = await startTestService();
  const [mara, ilse] = [service.member('Mara'), service.member('Ilse')];
  const media = () => service.service.files.ids('media').length;
  async function add(member: TestMember, board: string, id: string): Promise<void> {
    const size = 1e6;
    const body = { id, name: 'Cut.png', extension: '.png', size };
    // If the service already has the file, it says so and nothing is uploaded. This is how both
    // boards come to show one and the same `common`.
    if ((await ask(member, boardMediaRoutes.declare, { board, body })).ready) return;
    const { id: upload } = await ask(member, uploadRoutes.startUpload, { body: { kind: 'canvas', target: id, size } });
    await ask(member, uploadRoutes.uploadPart, { upload, part: 1, body: Buffer.alloc(size) });
    await ask(member, uploadRoutes.completeUpload, { upload });
  }
  const [first, second] = [await newBoard(ilse), await newBoard(ilse)];
  for (const id of ['own', 'common']) await add(ilse, first, id);
  await add(ilse, second, 'common');
  // Two files of 1e6 bytes each, hence 2 MB for the first board.
  expect((await visit(mara, '/usage')).text).toMatch(/Chairs\s*<small>· Ilse<\/small>[\s\S]*?2 MB/);

  const yes = { confirmed: 'yes' };
  // The order matters: a board can't be erased before it is deleted. Afterwards neither Ilse at
  // /usage nor Mara at /boards can do it, and both files are still there. Mara at /usage can.
  expect((await visit(ilse, `/boards/${first}/erase`, yes)).status).toBe(404);
  await visit(ilse, `/boards/${first}/delete`, yes);
  expect((await visit(ilse, `/usage/${first}/erase`, yes)).status).toBe(403);
  expect((await visit(mara, `/boards/${first}/erase`, yes)).status).toBe(404);
  expect(media()).toBe(2);
  expect((await visit(mara, `/usage/${first}/erase`, yes)).to).toBe('/usage');
  // `own` went with its board, while `common` stays for the second one. The tidy below must not
  // take it either.
  expect(media()).toBe(1);
  expect((await visit(ilse, `/boards/${first}/restore`, {})).status).toBe(404);
  await service.tidy();
  expect(media()).toBe(1);
  await service.stop();
});

test('files that are never finished count as their sender’s, and go after a day', async () => {
  let now = Date.now();
  const service = await startTestService({ now: () => now });
  const mara = service.member('Mara');
  const ilse = service.member('Ilse');
  const board = await newBoard(mara);
  // Announces a file in the chat and starts its upload, but never sends a part of it.
  const begin = async (size: number) => {
    const { file } = await ask(ilse, chatRoutes.attach, {
      kind: 'boards',
      place: board,
      body: { name: 'cut.mp4', size },
    });
    return ask(ilse, uploadRoutes.startUpload, { body: { kind: 'chat', target: file.id, size } });
  };
  // A pretended disk, so that the outcome doesn't hang on the machine that runs the test.
  vi.spyOn(service.service.files, 'disk', 'get').mockReturnValue({ free: 4e9, size: 4e9 });
  // All at the same moment, since none may overtake the look at the disk.
  const begun = await Promise.allSettled([1, 2, 3, 4].map(() => begin(6e8)));
  // One upload of 6e8 bytes fits and two don't, although none of their bytes has arrived: the
  // announced size is what counts.
  expect(begun.filter(({ status }) => status === 'fulfilled')).toHaveLength(1);
  await expect(begin(6e8)).rejects.toThrow('Your messages and files take up too much room.');
  now += 2 * day;
  await service.tidy();
  expect(service.service.files.ids('uploads')).toEqual([]);
  // The same size that was refused before is taken again, since the abandoned upload no longer
  // counts.
  await begin(6e8);
  // Nor can anybody fill it with empty ones.
  const { file } = await ask(ilse, chatRoutes.attach, {
    kind: 'boards',
    place: board,
    body: { name: 'a.png', size: 1 },
  });
  const body = { kind: 'chat', target: file.id, size: 1 };
  // None of the 220 may be refused, as that would end the test here. The service has to keep their
  // number down in another way.
  for (let at = 0; at < 220; at++) await ask(ilse, uploadRoutes.startUpload, { body });
  expect(service.service.files.ids('uploads').length).toBeLessThanOrEqual(200);
  await service.stop();
});

test('the pictures of review links that are never published count as well, and go after a day', async () => {
  let now = Date.now();
  const service = await startTestService({ now: () => now });
  service.member('Mara');
  const ilse = service.member('Ilse');
  // The 90,000 letters of base64 are 67,500 bytes. With 100 items, one draft comes to about 6.75
  // MB.
  const still = `data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAAB${'A'.repeat(90_000)}`;
  const item = {
    sourceId: 'a',
    name: 'a.png',
    type: 'image',
    mime: 'image/png',
    size: 9,
    folderId: null,
    still,
  } as const;
  const draft = () =>
    ask(ilse, reviewRoutes.createReview, { body: { title: 'Cuts', folders: [], items: Array(100).fill(item) } });
  // A disk of 60 MB is small enough for the second draft to be refused. After two days and a tidy,
  // the same draft fits again.
  vi.spyOn(service.service.files, 'disk', 'get').mockReturnValue({ free: 6e7, size: 6e7 });
  await draft();
  await expect(draft()).rejects.toThrow('Your messages and files take up too much room.');
  now += 2 * day;
  await service.tidy();
  await draft();
  await service.stop();
});

test('what was taken off a board gives its room back after months, unless something still names it', async () => {
  let now = Date.now();
  const service = await startTestService({ now: () => now });
  const mara = service.member('Mara');
  const board = await newBoard(mara);
  const media = () => service.service.files.ids('media').length;
  const image = (assetId: string) => item(assetId, { assetId, type: 'image' });
  const scene = emptyBoard({ items: ['kept', 'gone'].map(image) });
  // The scene names both files before they are uploaded. `gone` is taken off below, `kept` stays
  // to the end.
  await ask(mara, liveRoutes.goLive, { board, body: { scene, archiveRevision: 0 } });
  for (const id of ['kept', 'gone']) {
    const size = 1000;
    await ask(mara, boardMediaRoutes.declare, { board, body: { id, name: 'Cut.png', extension: '.png', size } });
    const { id: upload } = await ask(mara, uploadRoutes.startUpload, { body: { kind: 'canvas', target: id, size } });
    await ask(mara, uploadRoutes.uploadPart, { upload, part: 1, body: Buffer.alloc(size) });
    await ask(mara, uploadRoutes.completeUpload, { upload });
  }
  const changes = [{ collection: 'items', id: 'gone', remove: true }] as const;
  // The change has to say which revision it builds on, so that is asked for first.
  const { revision: since = 0 } = (await ask(mara, liveRoutes.live, { board, query: {} })) as { revision?: number };
  await ask(mara, liveRoutes.change, { board, body: { id: 'list', changes, since } });
  const wait = async (days: number): Promise<void> => {
    for (let at = 0; at < days; at++) {
      now += day;
      await service.tidy();
    }
  };
  // After 85 days both files are still there, after 95 only the one that the board still shows.
  // Tidying runs once for each day, so the time passes in steps and not in one leap.
  await wait(85);
  expect(media()).toBe(2);
  await wait(10);
  expect(media()).toBe(1);
  await service.stop();
});
