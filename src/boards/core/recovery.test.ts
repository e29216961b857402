import assert from 'node:assert/strict';
import { copyFile, mkdir, mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, test, vi } from 'vitest';
import type { Scene } from '../../model/scene.ts';
import { archivePending, preserveRecovery, recoveryFolder } from './recovery.ts';
import { autosaveFile, listRecoveries, preserveStartup, recoveryPath } from './recovery-startup.ts';
import { commentOf, nextRevision } from './revisions.ts';
import { saveArchive, saveArchives } from './save-archive.ts';

const drive = vi.hoisted(() => ({ hidesNames: false }));
vi.mock('node:fs/promises', async (original) => {
  const fs = await original<typeof import('node:fs/promises')>();
  const see = async (path: string) => Object.assign(await fs.stat(path), drive.hidesNames && { nlink: 1 });
  return { ...fs, stat: see };
});

let profile = '';
beforeEach(async () => void (profile = await mkdtemp(join(tmpdir(), 'quillfen-'))));
afterEach(() => rm(profile, { recursive: true }));

const layer = { id: 'l', name: 'Sky' };
const empty: Scene = {
  colorLibraryId: '',
  version: 1,
  items: [],
  annotations: [],
  groups: [],
  layers: [layer],
  camera: { x: 5, y: 0, z: 1 },
};
const withNote = (text: string): Scene => ({
  ...empty,
  items: [{ id: 'n', type: 'note', name: 'Note', x: 0, y: 0, w: 9, h: 9, locked: false, text }],
});
const autosave = (scene: Scene) => saveArchive(autosaveFile(profile), scene, () => undefined);
const keep = () => preserveStartup(profile, 'Untitled board');
const copies = async () => (await listRecoveries(profile)).length;

test('the last autosave is kept once for each content, and again when its copy is gone', async () => {
  assert.equal(await keep(), null);
  await autosave(empty);
  assert.equal(await keep(), null);
  await autosave(withNote('one'));
  const copy = await keep();
  assert.equal(await keep(), copy);
  await autosave(withNote('one'));
  assert.equal(await keep(), copy);
  await autosave(withNote('two'));
  await keep();
  assert.equal(await copies(), 2);
  await rm(join(profile, 'local-recoveries'), { recursive: true });
  await keep();
  assert.equal(await copies(), 1);
});

test('a board that was only looked at is not kept again, whatever its media are called now', async () => {
  await writeFile(join(profile, 'cat.png'), 'meow');
  const cat = { id: 'c', type: 'image', name: 'Cat', x: 0, y: 0, w: 9, h: 9, locked: false, assetId: 'cat' } as const;
  const save = (scene: Scene, o1: number) => {
    const find = () => ({ path: join(profile, 'cat.png') });
    return saveArchives([autosaveFile(profile)], scene, find, { archives: [] }, { comment: commentOf({ o1 }) });
  };
  await save({ ...empty, items: [cat] }, 1);
  const copy = await keep();
  await save({ ...empty, items: [cat], camera: { x: 9, y: 9, z: 2 } }, nextRevision(1, 'view'));
  assert.equal(await keep(), copy);
  await writeFile(join(profile, 'cat.png'), 'purr');
  await save({ ...empty, items: [cat] }, nextRevision(1, 'work'));
  await keep();
  assert.equal(await copies(), 2);
});

test('a damaged autosave is kept too', async () => {
  await writeFile(autosaveFile(profile), 'half of it');
  assert.equal(await readFile((await keep()) ?? '', 'utf8'), 'half of it');
});

test('copies are named for the user and reached by no other name', async () => {
  const folder = join(profile, 'local-recoveries');
  const file = join(profile, 'x');
  await writeFile(file, 'x');
  const names = {
    'a/b:c': 'a b c',
    ' \n ': 'Board',
    [`${'x'.repeat(90)}`]: 'x'.repeat(80),
    [`${'板'.repeat(90)}`]: '板'.repeat(60),
  };
  for (const [name, label] of Object.entries(names)) {
    const copy = basename(await preserveRecovery(file, folder, name));
    assert.match(copy, /^.+ - recovered \d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z [0-9a-f]{8}\.pelliton$/s);
    assert.equal(copy.split(' - recovered ')[0], label);
  }
  await copyFile(file, join(folder, 'Sketch-0123456789ab.pelliton'));
  await writeFile(join(folder, 'notes.txt'), '');
  await writeFile(join(profile, 'outside.pelliton'), '');
  const listed = await listRecoveries(profile);
  assert.equal(listed.length, 5);
  assert.equal(listed.find(({ id }) => id.startsWith('Sketch'))?.name, 'Sketch');
  for (const id of ['../outside.pelliton', 'notes.txt', 'gone.pelliton', undefined, ['Sketch-0123456789ab.pelliton']])
    await assert.rejects(recoveryPath(profile, id), { message: 'Choose an existing recovery.' });
});

test('an interrupted upload is set aside beside its copy', async () => {
  const pending = join(profile, 'board.pelliton.pending');
  await mkdir(join(profile, 'kept'));
  await writeFile(pending, 'board');
  await writeFile(`${pending}.json`, '{}');
  const copy = await preserveRecovery(pending, join(profile, 'kept'), 'Board');
  archivePending(pending, copy);
  assert.equal(await readFile(`${copy}.original-pending`, 'utf8'), 'board');
  assert.equal(await readFile(`${copy}.upload.json`, 'utf8'), '{}');
});

test('a copy keeps what it is, also on a drive that tells of no second names', async () => {
  await autosave(withNote('one'));
  drive.hidesNames = true;
  const copy = await preserveRecovery(autosaveFile(profile), recoveryFolder(profile), 'Board');
  drive.hidesNames = false;
  assert.equal((await stat(copy)).nlink, 1);
});

test('what the last version has noted of its autosave still counts, once', async () => {
  await autosave(withNote('one'));
  const { size, mtimeMs } = await stat(autosaveFile(profile));
  const marks = join(profile, 'autosaved-board.json');
  await writeFile(marks, JSON.stringify({ name: 'Chairs', saved: `${size}:${mtimeMs}` }));
  assert.equal(await keep(), null);
  await writeFile(marks, JSON.stringify({ name: 'Chairs' }));
  assert.match(basename((await keep()) ?? ''), /^Chairs - recovered/);
  await assert.rejects(stat(marks));
});
