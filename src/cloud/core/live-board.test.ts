// What becomes of somebody's work when the service goes back on its word.

import { randomBytes } from 'node:crypto';
import { cpSync, mkdtempSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, expect, test, vi } from 'vitest';
import { lineTo, silence } from '../../../tests/line.ts';
import { LiveMember } from '../../../tests/live-member.ts';
import { callAt, startTestService, type TestMember } from '../../../tests/service.ts';
import { item } from '../../../tests/small-scene.ts';
import { soon } from '../../../tests/soon.ts';
import { findAsset, forgetAssets, registerAsset } from '../../media/core/assets.ts';
import { boardMediaRoutes } from '../routes.ts';
import { createBoard, deleteBoard } from '../service/boards.ts';
import { setRole } from '../service/members.ts';
import { askBytes } from './ask.ts';
import { readLiveCopy } from './live-copy.ts';

/** Drives that don't answer: folders, for these tests. */
const lost: string[] = [];
vi.mock('../../core/drives.ts', async (load) => {
  const drives = await load<typeof import('../../core/drives.ts')>();
  return {
    ...drives,
    lostDrives: () => lost,
    async onDrivesOf(files: string[], work: () => unknown) {
      if (files.some((file) => drives.isOn(lost, file))) throw drives.notAnswering();
      return work();
    },
  };
});

const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
afterAll(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));

async function start(name: string) {
  const data = join(folder, name);
  const service = await startTestService({ folder: data });
  const [mara, ilse] = [service.member('Mara'), service.member('Ilse')];
  const id = createBoard(service.service, mara.id, 'Chairs', 'private');
  const role = (role: string) =>
    setRole(service.service, { id, owner: mara.id } as never, ilse.id, role === 'none' ? null : role);
  role('editor');
  const open = (api: TestMember) => new LiveMember(api, id, join(data, api.id)).open();
  await open(mara).then((owner) => owner.stop());
  /** What the copy on a member's computer holds, once there is one. */
  const copied = async ({ id: account }: TestMember) => {
    const copy = await readLiveCopy(join(data, account, 'team-board-cache'), account, id);
    return copy && ids(copy.scene);
  };
  return { service, data, id, mara, ilse, role, open, copied };
}
const add = (member: LiveMember, id: string) => member.edit(({ items }) => void items.push(item(id, { type: 'note' })));
const ids = ({ items }: { items: readonly { id: string }[] } = { items: [] }) => items.map(({ id }) => id);

test('after a change of network a board opens on the next line, though the last one never says so', async () => {
  const { service, ilse, open } = await start('next-line');
  const line = await lineTo(service.origin);
  const there = Object.assign(callAt(line.origin, ilse.token), ilse, { origin: line.origin });
  await open(there as TestMember).then((member) => member.stop());
  line.lose();
  const member = await open(there as TestMember);
  add(member, 'oak');
  await member.finish();
  member.stop();
  line.close();
  await service.stop();
});

test('whoever loses the right to edit in the middle of it keeps a copy, and looks on from then on', async () => {
  const { service, ilse, role, open } = await start('role');
  const member = await open(ilse);
  add(member, 'oak');
  await expect.poll(() => member.errors.length + member.sent.length).toBe(1);
  await member.finish();
  role('viewer');
  add(member, 'ash');
  await expect.poll(() => member.access).toBe('viewer');
  await expect.poll(() => member.errors.join()).toContain('view');
  expect(ids(member.now)).toEqual(['oak', 'ash']);
  member.stop();

  await expect(member.open()).rejects.toThrow('Your pending edits are preserved, but this board is now view-only.');
  expect(member.kept.map(ids)).toEqual([['oak', 'ash']]);
  await member.open();
  expect(ids(member.now)).toEqual(['oak']);
  member.stop();
  await service.stop();
});

test('what somebody did before he might only look arrives as soon as he may edit again', async () => {
  const { service, mara, ilse, role, open } = await start('role-again');
  const [owner, member] = [await open(mara), await open(ilse)];
  role('viewer');
  add(member, 'ash');
  await expect.poll(() => member.access).toBe('viewer');
  role('editor');
  // Before he asks by himself, every twenty seconds.
  await expect.poll(() => ids(owner.now), { timeout: 15_000 }).toEqual(['ash']);
  for (const each of [owner, member]) each.stop();
  await service.stop();
});

test('two who write in one note lose no word, also when answers are late', async () => {
  const { service, mara, ilse, open } = await start('note');
  const first = await open(mara);
  first.edit(({ items }) => void items.push(item('plan', { type: 'note', text: 'Oak?' })));
  await first.finish();
  const second = await open(ilse);
  const write = (member: LiveMember, letter: string): void =>
    member.edit(({ items: [note] }) => void (note!.text += letter));
  const words = [' The legs are fine, says Mara.', ' The legs look heavy, says Ilse.'] as const;
  // Nothing of the others shows while somebody writes.
  first.isBusy = second.isBusy = true;
  const path = '/api/boards/*/canvas/ops';
  await service.diagnose('rules', { method: 'POST', path, count: 9, effect: { delay: 30 } });
  await service.diagnose('rules', { method: 'POST', path, count: 2, effect: { hangUp: 'after' } });
  for (let at = 0; at < words[1].length; at++) {
    if (words[0][at]) write(first, words[0][at]!);
    write(second, words[1][at]!);
    if (at % 5 === 0) await wait(20);
  }
  for (const member of [first, second, first, second]) await member.finish();
  expect(first.now).toEqual(second.now);
  const text = String(first.now.items[0]!.text);
  for (const part of words) expect(text).toContain(part.trim());
  expect(text).toHaveLength(['Oak?', ...words].join('').length);
  first.undo();
  await first.finish();
  expect(String(first.now.items[0]!.text)).toContain(words[1]);
  for (const member of [first, second]) member.stop();
  await service.stop();
});

test('what can’t be sent doesn’t stay away in silence, and keeps nothing else waiting', async () => {
  const { service, data, ilse, open } = await start('gone');
  const member = await open(ilse);
  const file = async (name: string, size: number) => {
    const path = join(data, name);
    writeFileSync(path, '');
    truncateSync(path, size);
    return (await registerAsset(path)).id;
  };
  const media = [await file('Oak.png', 3), await file('Stair.mp4', 2 ** 31 + 1), await file('Ash.png', 4)];
  rmSync(join(data, 'Oak.png'));
  for (const assetId of media) member.edit(({ items }) => void items.push(item(assetId, { type: 'image', assetId })));
  await member.finish();
  expect(member.errors).toEqual([
    '“Oak.png” can’t be sent to the team. Its file has been moved or deleted. Import it again.',
    '“Stair.mp4” can’t be sent to the team. A file may have up to 2 GB.',
  ]);
  member.stop();
  await service.stop();
});

test('a film for which there is no room keeps no picture from the team', async () => {
  const { service, data, mara, ilse, open } = await start('room');
  const [near, member] = [await open(mara), await open(ilse)];
  const { disk } = service.service.files;
  vi.spyOn(service.service.files, 'disk', 'get').mockReturnValue({ ...disk, size: 1000 });
  for (const [name, size] of [
    ['Stair.mp4', 900],
    ['Ash.png', 4],
  ] as const) {
    writeFileSync(join(data, name), randomBytes(size));
    const { id: assetId } = await registerAsset(join(data, name));
    member.edit(({ items }) => void items.push(item(assetId, { type: 'image', assetId })));
  }
  const arrived = () => near.now.items.map(({ name }) => name);
  await expect.poll(() => member.errors.at(-1)).toContain('take up too much room');
  expect(arrived()).toHaveLength(2);
  const ready = async () => (await service.requests()).filter(({ path }) => path.endsWith('/complete')).length;
  await expect.poll(ready).toBe(1);
  for (const each of [near, member]) each.stop();
  await service.stop();
});

test('a drive that hangs keeps neither edits nor other media waiting', async () => {
  const { service, data, ilse, open } = await start('hanging');
  const member = await open(ilse);
  const drive = mkdtempSync(join(data, 'drive-'));
  for (const path of [join(drive, 'Oak.png'), join(data, 'Ash.png')]) {
    writeFileSync(path, 'bark');
    const { id: assetId } = await registerAsset(path);
    lost.splice(0, 1, drive);
    member.edit(({ items }) => void items.push(item(assetId, { type: 'image', assetId })));
  }
  const sent = async () =>
    (await service.requests()).filter(({ method, path }) => method === 'POST' && path.endsWith('/complete')).length;
  await expect.poll(() => member.errors.at(-1)).toContain('does not answer');
  expect([member.sent.length, await sent()]).toEqual([2, 1]);
  lost.pop();
  await member.finish();
  expect(await sent()).toBe(2);
  member.stop();
  await service.stop();
});

test('films and words arrive both ways over a slow line that breaks all the time', { timeout: 60_000 }, async () => {
  const { service, data, mara, ilse, open } = await start('film');
  // 0.5 MBit/s there and 2 back, a break every minute, and the limits of half a minute and more: twenty times as fast.
  const times = 20;
  const line = await lineTo(service.origin, { up: 62_500 * times, down: 250_000 * times, breaksAfter: 62_500 * 60 });
  const { setTimeout: usual } = globalThis;
  vi.stubGlobal('setTimeout', (work: () => void, time = 0, ...rest: []) =>
    usual(work, time < 30_000 ? time : time / times, ...rest),
  );
  const far = Object.assign(callAt(line.origin, ilse.token), { ...ilse });
  try {
    for (const [from, to] of [
      [far, mara],
      [mara, far],
    ] as const) {
      const films = ['Stair', 'Hall'].map((name) => ({
        path: join(data, `${from.id}-${name}.mp4`),
        bytes: randomBytes(4e6),
      }));
      const [sender, reader] = [await open(from), await open(to)];
      const ids: string[] = [];
      for (const { path, bytes } of films) {
        writeFileSync(path, bytes);
        const { id: assetId } = await registerAsset(path);
        ids.push(assetId);
        sender.edit(({ items }) => void items.push(item(assetId, { type: 'video', assetId })));
      }
      const written = performance.now();
      add(sender, `word of ${from.id}`);
      await soon(() => expect(reader.now.items.map(({ id }) => id)).toContain(`word of ${from.id}`));
      // The films take longer.
      expect(performance.now() - written).toBeLessThan(3000);
      reader.stop();
      await sender.finish();
      sender.stop();
      // The other computer has no such files.
      forgetAssets();
      const receiver = await open(to);
      await soon(() => expect(ids.map((id) => findAsset(id)?.path.includes(to.id))).toEqual([true, true]));
      for (const [at, id] of ids.entries())
        expect(readFileSync(findAsset(id)!.path).equals(films[at]!.bytes)).toBe(true);
      receiver.stop();
    }
  } finally {
    vi.unstubAllGlobals();
    line.close();
    await service.stop();
  }
});

test('words arrive within two seconds, also while films are on a slow line', { timeout: 60_000 }, async () => {
  const { service, data, id, mara, ilse, open } = await start('words');
  const line = await lineTo(service.origin, { up: 62_500, down: 250_000, queue: 3000 });
  const [near, far] = [await open(mara), await open(Object.assign(callAt(line.origin, ilse.token), { ...ilse }))];
  const addFilm = async (member: LiveMember, size = 5e6): Promise<string> => {
    const path = join(data, `${member.api.id}-${size}.mp4`);
    writeFileSync(path, randomBytes(size));
    const { id: assetId } = await registerAsset(path);
    member.edit(({ items }) => void items.push(item(assetId, { type: 'video', assetId })));
    return assetId;
  };
  await addFilm(near);
  await near.finish();
  // The other computer has no such file.
  forgetAssets();
  const film = await addFilm(far);
  await wait(3000);
  const times: number[] = [];
  for (let word = 0; word < 6; word++) {
    const [from, to] = word % 2 ? [near, far] : [far, near];
    const begun = performance.now();
    add(from, `${word}`);
    await soon(() => expect(ids(to.now)).toContain(`${word}`));
    times.push(performance.now() - begun);
  }
  // A busy computer may hold one up.
  expect(times.sort((a, b) => a - b)[3]).toBeLessThan(2000);
  // Nor does a small one wait for a large one.
  const short = await addFilm(far, 50_000);
  const hasArrived = async (medium: string): Promise<boolean> =>
    askBytes(mara, boardMediaRoutes.medium, { board: id, medium }).then(
      () => true,
      () => false,
    );
  await soon(async () => expect(await hasArrived(short)).toBe(true));
  expect(await hasArrived(film)).toBe(false);
  for (const each of [near, far]) each.stop();
  line.close();
  await service.stop();
});

test('after a change of network edits arrive as soon as the old line has been given up', async () => {
  const { service, mara, ilse, open } = await start('network');
  const line = await lineTo(service.origin);
  const far = Object.assign(callAt(line.origin, ilse.token), { ...ilse });
  const [near, member] = [await open(mara), await open(far)];
  add(member, 'oak');
  await expect.poll(() => ids(near.now)).toEqual(['oak']);
  line.lose();
  add(member, 'ash');
  await wait(200);
  expect(ids(near.now)).toEqual(['oak']);
  await silence(() => soon(() => expect(ids(near.now)).toEqual(['oak', 'ash'])));
  expect(member.errors).toEqual([]);
  for (const each of [near, member]) each.stop();
  line.close();
  await service.stop();
});

test('a board that its owner deletes stays with whoever has it open, and can be had back later', async () => {
  const { service, id, mara, ilse, open, copied } = await start('deleted');
  const member = await open(ilse);
  await expect.poll(() => copied(ilse)).toEqual([]);
  deleteBoard(service.service, id, mara.id);
  add(member, 'oak');
  await expect.poll(() => member.errors).toContain('This board is not available to you.');
  expect(ids(member.now)).toEqual(['oak']);
  member.leave();
  await expect.poll(() => member.kept.map(ids)).toEqual([['oak']]);
  await service.stop();
});

test('a service that was restored from yesterday takes nobody’s work with it', async () => {
  const { service, data, ilse, open } = await start('restored');
  const member = await open(ilse);
  add(member, 'yesterday');
  await member.finish();
  const port = Number(new URL(service.origin).port);
  const backup = `${data}-backup`;
  await service.stop();
  cpSync(data, backup, { recursive: true });

  const today = await startTestService({ folder: data, port });
  add(member, 'today');
  await member.finish();
  await today.stop();

  const restored = await startTestService({ folder: backup, port });
  member.refresh();
  await expect.poll(() => ids(member.now)).toEqual(['yesterday']);
  await expect.poll(() => member.errors.at(-1)).toContain('went back to an older copy of this board. Yours is kept');
  expect(member.kept.map(ids)).toEqual([['yesterday', 'today']]);
  add(member, 'tomorrow');
  await member.finish();
  expect(ids(member.now)).toEqual(['yesterday', 'tomorrow']);
  member.stop();
  await restored.stop();
});

test('who opens a board after the service was restored gets a copy of what only his computer has', async () => {
  const { service, data, mara, ilse, open, copied } = await start('restored-behind');
  // The last line led to the service that was there before.
  const openAgain = (api: TestMember) => open(api).catch(() => open(api));
  const port = Number(new URL(service.origin).port);
  const backup = `${data}-backup`;
  await service.stop();
  cpSync(data, backup, { recursive: true });
  const today = await startTestService({ folder: data, port });
  const member = await openAgain(ilse);
  add(member, 'today');
  await member.finish();
  await expect.poll(() => copied(ilse)).toEqual(['today']);
  member.stop();
  await today.stop();

  const restored = await startTestService({ folder: backup, port });
  const owner = await openAgain(mara);
  add(owner, 'tomorrow');
  await owner.finish();
  await member.open().catch(() => member.open());
  expect([ids(member.now), member.kept.map(ids)]).toEqual([['tomorrow'], [['today']]]);
  for (const each of [member, owner]) each.stop();
  await restored.stop();
});

test('a picture that never came keeps no words from whoever is taken off the board', async () => {
  const { service, ilse, role, open, copied } = await start('copy');
  const member = await open(ilse);
  add(member, 'oak');
  member.edit(({ items }) => void items.push(item('ash', { type: 'image', name: 'Ash', assetId: 'nowhere' })));
  await member.finish();
  await expect.poll(() => copied(ilse)).toEqual(['oak', 'ash']);
  role('none');
  add(member, 'elm');
  await expect.poll(() => member.errors).toContain('This board is not available to you.');
  member.leave();
  await expect.poll(() => member.kept.map(ids)).toEqual([['oak', 'ash', 'elm']]);
  expect(member.kept[0]!.items[1]).toMatchObject({ type: 'note', text: 'Ash isn’t in this copy.' });
  // Once is enough, and should he come back, it still goes there.
  member.leave();
  role('editor');
  await member.open();
  await member.finish();
  await expect.poll(() => ids(member.now)).toEqual(['oak', 'ash', 'elm']);
  expect(member.kept.length).toBe(1);
  member.stop();
  await service.stop();
});

test('whoever comes back to a board before all of it was sent loses nothing', async () => {
  const { service, id, mara, ilse, open } = await start('back');
  const member = await open(ilse);
  const sent = { method: 'POST', path: `/api/boards/${id}/canvas/ops` };
  await service.diagnose('rules', { ...sent, count: 3, effect: { delay: 50 } });
  await service.diagnose('rules', { ...sent, effect: { hangUp: 'before' } });
  const names = ['oak', 'ash', 'elm', 'fir', 'yew'];
  for (const name of names) add(member, name);
  member.leave();
  await member.open().catch(() => member.open());
  add(member, 'box');
  await member.finish();
  member.stop();
  const owner = await open(mara);
  expect(ids(owner.now)).toEqual([...names, 'box']);
  owner.stop();
  await service.stop();
});

test('who owns a board that the service has lost is offered his copy, and nobody else is', async () => {
  const { service, id, mara, ilse, open, copied } = await start('lost');
  const people = [await open(mara), await open(ilse)];
  add(people[0]!, 'oak');
  for (const member of people) await member.finish();
  for (const api of [mara, ilse]) await expect.poll(() => copied(api)).toEqual(['oak']);
  for (const member of people) member.stop();
  deleteBoard(service.service, id, mara.id);
  for (const member of people) await member.open().catch(() => {});
  expect(people.map(({ asked }) => asked)).toMatchObject([[{ isLost: true }], []]);
  await service.stop();
});

test('a picture on a board is the board’s, whatever becomes of its file', async () => {
  const { service, data, id, mara, ilse, open, copied } = await start('card');
  const card = join(data, 'Oak.png');
  writeFileSync(card, randomBytes(3000));
  const { id: oak } = await registerAsset(card);
  const member = await open(ilse);
  await service.diagnose('rules', { method: 'POST', path: '/api/media-uploads', count: 99, effect: { status: 503 } });
  const owner = await open(mara);
  member.edit(({ items }) => void items.push(item('oak', { assetId: oak })));
  await expect.poll(() => ids(owner.now)).toEqual(['oak']);
  await member.copied();
  // The application is closed, and the card taken out.
  member.leave();
  const bytes = readFileSync(card);
  rmSync(card);
  forgetAssets();
  // Offline, too, the picture is there.
  await expect.poll(() => copied(ilse)).toEqual(['oak']);
  await service.diagnose('rules', { method: 'POST', path: '/api/media-uploads', count: 0, effect: { delay: 0 } });
  await member.open();
  const read = () => askBytes(mara, boardMediaRoutes.medium, { board: id, medium: oak });
  await soon(async () => expect(Buffer.from(await (await read()).arrayBuffer())).toEqual(bytes));
  for (const each of [member, owner]) each.stop();
  await service.stop();
});
