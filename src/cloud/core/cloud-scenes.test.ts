/*
 * Lets several computers open and save the same online board through `CloudScenes`, against a test
 * service started once for all tests. Each test gets a new board of Mara's, and each computer name
 * a folder of its own for that board, so a second object with the same name acts as the same
 * computer after a restart. A failed upload leaves a pending file in that folder, and the next
 * `open` has to settle it, alone or by asking. `choice` is the user's answer, while `asked` and
 * `packed` record the questions put and the archives written.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { copyFile, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { startTestService, type TestMember, type TestService } from '../../../tests/service.ts';
import { type BoardText, readBoard, writeBoard } from '../../boards/core/board-text.ts';
import { createBoard } from '../service/boards.ts';
import { setRole } from '../service/members.ts';
import { CloudScenes, type RecoveryChoice, type RecoveryQuestion } from './cloud-scenes.ts';

const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
let service: TestService;
let mara: TestMember;
beforeAll(async () => {
  service = await startTestService();
  mara = service.member('Mara');
});
afterAll(async () => {
  await service.stop();
  rmSync(folder, { recursive: true });
});

/** What the user was asked, and what he answers. */
const asked: RecoveryQuestion[] = [];
/**
 * This is read at the moment of the question and not reset between tests, so a test that expects a
 * question sets it first.
 */
let choice: RecoveryChoice = 'cancel';
let packed = 0;
let id = '';
beforeEach(() => {
  // Setting the length empties the array in place, which is needed because it is a constant that
  // `chooseRecovery` also writes to.
  asked.length = packed = 0;
  id = createBoard(service.service, mara.id, 'Chairs', 'private');
});

/** The boards of one computer. An archive is just the board's text here. */
const scenes = (computer: string, api = mara): CloudScenes =>
  new CloudScenes({
    directory: join(folder, `${id}-${computer}`),
    api,
    // Counting here shows whether a repeated save packs the board again or uses the archive it
    // already has.
    async saveArchive(path, scene) {
      packed++;
      await writeFile(path, scene);
    },
    openArchive: async (path) => new Uint8Array(readFileSync(path)),
    async chooseRecovery(question) {
      asked.push(question);
      return choice;
    },
  });
const text = (words: string): BoardText => writeBoard({ words });
/**
 * `open` may also resolve to nothing, so this is only for boards that are expected to open.
 */
const words = (opened: Awaited<ReturnType<CloudScenes['open']>>) =>
  (readBoard(opened!.text) as { words?: string }).words;
/**
 * Three refusals match `mostRefusals` in ask.ts: a call that waits goes again after the first and
 * second 503 and gives up at the third. Only the upload of parts is hit, so other calls still
 * work.
 */
const losePart = () =>
  service.diagnose('rules', {
    method: 'PUT',
    path: '/api/media-uploads/*',
    count: 3,
    effect: { status: 503, error: 'Resting.' },
  });

test('a new board is empty; what one saves, the next one opens', async () => {
  const [here, there] = [scenes('here'), scenes('there')];
  expect(await here.open(id)).toMatchObject({ load: { name: 'Chairs', cloud: true, access: 'owner' } });
  // Opening an empty board leaves no copy on the computer; the file comes with the first save.
  expect(existsSync(here.target(id))).toBe(false);
  expect(await here.save(text('oak'))).toEqual({ name: 'Chairs', cloud: true });
  expect(words(await there.open(id))).toBe('oak');
  // The one who saved first is no longer up to date.
  await there.save(text('ash'));
  // `here` still builds on its own oak while ash is online, so the service reports a conflict and
  // doesn't overwrite ash.
  await expect(here.save(text('beech'))).rejects.toMatchObject({ status: 409 });
  expect(asked).toEqual([]);
});

test('an upload that fails is packed once, and goes on where the user wants it', async () => {
  const here = scenes('here');
  await here.open(id);
  for (let attempt = 0; attempt < 2; attempt++) {
    await losePart();
    await expect(here.save(text('oak'))).rejects.toMatchObject({ status: 503 });
  }
  // Both attempts save the same text, so the second uses the archive of the first.
  expect(packed).toBe(1);

  choice = 'recover';
  // A new object knows nothing of the failed save, so the upload can only be found by its pending
  // file.
  const again = scenes('here');
  expect(await again.open(id)).toMatchObject({ load: { recovery: 'resume' } });
  // Nobody has saved in between, so the upload may still be resumed.
  expect(asked).toEqual([{ name: 'Chairs', offline: false, canResume: true }]);
  await again.save(text('oak'));
  expect(existsSync(again.pending(id))).toBe(false);
  expect(words(await scenes('there').open(id))).toBe('oak');
});

test('an upload that had arrived needs no question', async () => {
  const here = scenes('here');
  await here.open(id);
  await here.save(text('oak'));
  // This recreates the moment when the service has the whole upload but the pending file hasn't
  // been cleared away. Online and pending content are equal, so `open` can settle it without
  // asking.
  await copyFile(here.target(id), here.pending(id));
  expect(await scenes('here').open(id)).toMatchObject({ load: { recovery: 'completed' } });
  expect([asked.length, existsSync(here.pending(id))]).toEqual([0, false]);
});

test('where somebody else was faster, both versions are kept', async () => {
  const [here, there] = [scenes('here'), scenes('there')];
  // Both open before either saves, so they start from the same version and only one of them can be
  // first.
  for (const each of [here, there]) await each.open(id);
  await losePart();
  await expect(here.save(text('oak'))).rejects.toThrow();
  await there.save(text('ash'));

  // The answer asks for a resumption that the question has ruled out. `open` refuses and leaves
  // the pending file, or the next attempt would have no oak to recover.
  choice = 'recover';
  await expect(scenes('here').open(id)).rejects.toThrow('A different version is saved online.');
  expect(asked).toEqual([{ name: 'Chairs', offline: false, canResume: false }]);
  choice = 'local';
  const copy = await scenes('here').open(id);
  // The recovered version becomes a local board with a name of its own, so saving it can't touch
  // the one online.
  expect([words(copy), copy?.load.cloud, copy?.load.name]).toEqual(['oak', false, 'Chairs (recovered)']);
  // The pending upload is settled by now, so the online version opens without another question.
  expect(words(await scenes('here').open(id))).toBe('ash');
  const kept = readdirSync(join(here.options.directory, 'Recovered boards'));
  expect(kept.some((name) => name.endsWith('.original-pending'))).toBe(true);
});

test('without the service only the copy of this computer can be had', async () => {
  const here = scenes('here');
  await here.open(id);
  await losePart();
  await expect(here.save(text('oak'))).rejects.toThrow();
  // The function takes on Mara's properties but fails at every call. Its error has no `status`,
  // which is how a service that didn't answer differs from one that refused.
  const offline = Object.assign(
    async () => {
      throw new Error('Could not reach Quillfen.');
    },
    { ...mara },
  ) as unknown as TestMember;
  choice = 'local';
  expect(words(await scenes('here', offline).open(id))).toBe('oak');
  expect(asked).toMatchObject([{ offline: true, canResume: false }]);
  // A computer that never had the board has no copy to offer, so the failure itself comes through
  // despite the choice.
  await expect(scenes('elsewhere', offline).open(id)).rejects.toThrow('Could not reach Quillfen.');
});

test('whoever only looks saves nothing', async () => {
  const guest = service.member('Guest');
  setRole(service.service, { id, owner: mara.id } as never, guest.id, 'viewer');
  const theirs = scenes('theirs', guest);
  // Opening works for a viewer; the refusal comes only with the save.
  await theirs.open(id);
  await expect(theirs.save(text('oak'))).rejects.toThrow('This board is view-only.');
});
