// A board that grows until the service can hold no more of it.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { LiveMember } from '../../../tests/live-member.ts';
import { startTestService } from '../../../tests/service.ts';
import { item } from '../../../tests/small-scene.ts';
import { validateScene } from '../../model/scene-validation.ts';
import { createBoard } from '../service/boards.ts';
import { withView } from './removed-records.ts';

vi.mock('../../boards/archive.ts', async (load) => {
  const archive = await load<typeof import('../../boards/archive.ts')>();
  return { ...archive, ARCHIVE_LIMITS: { ...archive.ARCHIVE_LIMITS, metadata: 100_000 } };
});
vi.mock('../../service/request.ts', async (load) => ({
  ...(await load<typeof import('../../service/request.ts')>()),
  largestBody: 100_000,
}));

const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
afterAll(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));

test('a full board takes back what doesn’t fit, says so, and goes on', async () => {
  const service = await startTestService({ folder });
  const mara = service.member('Mara');
  const member = await new LiveMember(mara, createBoard(service.service, mara.id, 'Chairs', 'private'), folder).open();
  const add = (id: string, signs: number) =>
    member.edit(({ items }) => void items.push(item(id, { type: 'note', text: 'a'.repeat(signs) })));
  const ids = () => member.now.items.map(({ id }) => id);
  const refused = (times: number) =>
    expect
      .poll(() => member.errors)
      .toEqual(Array(times).fill('This board is full. Your last change has been taken back.'));

  for (const id of ['oak', 'ash', 'elm']) add(id, 45_000);
  await refused(1);
  await expect.poll(ids).toEqual(['oak', 'ash']);
  // More than the service reads at once.
  add('fir', 150_000);
  await refused(2);
  await expect.poll(ids).toEqual(['oak', 'ash']);

  // Whatever doesn't make it larger is welcome, and what goes makes room.
  member.edit(({ items }) => void (items[0]!.x = 70));
  member.edit(({ items }) => void items.pop());
  add('elm', 45_000);
  await member.finish();
  member.stop();
  expect([ids(), member.errors.length]).toEqual([['oak', 'elm'], 2]);
  // The user finds what was taken back among the recovered boards.
  const kept = member.kept.flatMap((board) => validateScene(withView(board)).items.map(({ id }) => id));
  expect(new Set(kept)).toEqual(new Set(['elm', 'fir']));
  await service.stop();
});
