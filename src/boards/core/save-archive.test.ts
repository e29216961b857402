import assert from 'node:assert/strict';
import { existsSync, renameSync, rmSync, statSync } from 'node:fs';
import {
  chmod,
  link,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  rm,
  stat,
  symlink,
  truncate,
  writeFile,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, test, vi } from 'vitest';
import { openPromise } from 'yauzl';
import { versionOf } from '../../core/file-version.ts';
import type { Item, Scene } from '../../model/scene.ts';
import type { EarlierSaves } from './archive-versions.ts';
import { openArchive, openToSave } from './open-archive.ts';
import { saveArchive, saveArchives } from './save-archive.ts';

/** What is done to open files, and how many times more they can be written before the disk is full. */
const disk = vi.hoisted(() => ({
  steps: [] as ({ bytes: Buffer; at: number } | { size: number } | 'waited')[],
  left: Number.POSITIVE_INFINITY,
  /** What another program does while the next save waits for the disk. */
  meanwhile: undefined as (() => void) | undefined,
}));
vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>();
  return {
    ...fs,
    writeSync(file: number, bytes: Buffer, offset: number, length: number, at: number) {
      if (disk.left-- <= 0) throw Object.assign(new Error('No.'), { code: 'ENOSPC' });
      disk.steps.push({ bytes: Buffer.from(bytes.subarray(offset, offset + length)), at });
      return fs.writeSync(file, bytes, offset, length, at);
    },
    ftruncateSync(file: number, size: number) {
      disk.steps.push({ size });
      fs.ftruncateSync(file, size);
    },
    fsyncSync(file: number) {
      disk.steps.push('waited');
      fs.fsyncSync(file);
      disk.meanwhile?.();
      disk.meanwhile = undefined;
    },
  };
});

let folder = '';
let profile = '';
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'quillfen-'));
  profile = join(folder, 'profile');
  await mkdir(profile);
});
afterEach(() => rm(folder, { recursive: true }));

/** 'cat=a.png note' is a board with the picture a.png, named cat, and a note. */
function board(text: string): Scene {
  const items = text.split(' ').map((word, i): Item => {
    const [name = '', assetId] = word.split('=');
    const common = { id: String(i), name, x: i, y: 0, w: 9, h: 9, locked: false };
    return assetId ? { ...common, type: 'image', assetId } : { ...common, type: 'note', text: 'Hello' };
  });
  return {
    colorLibraryId: '',
    version: 1,
    items,
    annotations: [],
    groups: [],
    layers: [],
    camera: { x: 0, y: 0, z: 1 },
  };
}
const getAsset = (name: string) => (name === 'unknown' ? undefined : { path: join(folder, name) });
const write = (files: Record<string, string>) =>
  Promise.all(Object.entries(files).map(([name, text]) => writeFile(join(folder, name), text)));

/** The board in a file as `board` reads it, with each medium's content in place of its id. */
async function content(file: string): Promise<string> {
  const names: string[] = [];
  const scene = await openArchive(file, join(folder, 'cache'), async (path, name) => {
    names.push(name);
    return { id: path, name, type: 'image', url: '' };
  });
  const words = await Promise.all(
    scene.items.map(async ({ name, assetId }) => (assetId ? `${name}=${await readFile(assetId)}` : name)),
  );
  return `${words.join(' ')} | ${names.join(' ')}`;
}

test('a saved board comes back with its media, each once and named after the first item that uses it', async () => {
  await write({ 'a.PNG': 'meow', 'b.png': '' });
  const file = join(folder, 'board.pelliton');
  await saveArchive(file, board('cat=a.PNG note dog=b.png kitten=a.PNG'), getAsset);
  assert.equal(await content(file), 'cat=meow note dog= kitten=meow | cat dog');
  const names: string[] = [];
  for await (const { fileName } of (await openPromise(file)).eachEntry()) names.push(fileName);
  assert.match(names.join(' '), /^(media\/[0-9a-f-]{36}\.png ){2}scene\.json$/);
});

test('a board may have the longest name that the system takes', async () => {
  const file = join(folder, `${'木'.repeat(82)}.pelliton`);
  await saveArchive(file, board('note'), getAsset);
  assert.equal(await content(file), 'note | ');
});

test('a board that can not be saved leaves the file as it was and nothing beside it', async () => {
  await write({ 'a.png': 'meow', 'board.pelliton': 'before' });
  await writeFile(join(folder, 'big.png'), '');
  await truncate(join(folder, 'big.png'), 2 ** 30 + 1);
  const file = join(folder, 'board.pelliton');
  const before = await readdir(folder);
  const cases = [
    ['cat=gone.png', 'Missing media: cat. Reimport it before saving.'],
    ['cat=a.png =unknown', 'Missing media: Untitled. Reimport it before saving.'],
    ['cat=big.png', 'This scene is too large to save safely. Split it into smaller boards.'],
  ] as const;
  for (const [scene, message] of cases) await assert.rejects(saveArchive(file, board(scene), getAsset), { message });
  await assert.rejects(saveArchive(join(folder, 'gone', 'x.pelliton'), board('note'), getAsset), {
    message: 'Could not save this scene. This file or its folder is no longer there. Choose another place.',
  });
  assert.equal(await readFile(file, 'utf8'), 'before');
  assert.deepEqual(await readdir(folder), before);
});

test('each save holds the board as it is, whatever earlier saves left to build on', async () => {
  const recovery = join(profile, 'recovery.pelliton');
  const earlier: EarlierSaves = { ours: [recovery], archives: [] };
  const file = join(folder, 'board.pelliton');
  await write({ 'a.png': 'meow', 'b.png': 'woof', 'c.png': 'moo' });
  const steps: [change: () => Promise<unknown>, scene: string, content: string][] = [
    [async () => {}, 'cat=a.png', 'cat=meow | cat'],
    [async () => {}, 'cat=a.png note', 'cat=meow note | cat'],
    [async () => {}, 'tom=a.png dog=b.png', 'tom=meow dog=woof | tom dog'],
    [async () => {}, 'dog=b.png', 'dog=woof | dog'],
    [async () => {}, 'dog=b.png cow=c.png cat=a.png', 'dog=woof cow=moo cat=meow | dog cow cat'],
    [() => write({ 'b.png': 'growl' }), 'dog=b.png cow=c.png', 'dog=growl cow=moo | dog cow'],
    // The user has cleared the folder that the pictures came from.
    [() => rm(join(folder, 'b.png')), 'cow=c.png dog=b.png note', 'cow=moo dog=growl note | cow dog'],
    [() => writeFile(recovery, 'damaged'), 'cow=c.png dog=b.png', 'cow=moo dog=growl | cow dog'],
    [() => link(recovery, join(profile, 'copy')), 'cow=c.png', 'cow=moo | cow'],
    [async () => {}, 'cow=c.png', 'cow=moo | cow'],
    [async () => {}, 'note', 'note | '],
  ];
  for (const [change, scene, expected] of steps) {
    await change();
    await saveArchives([recovery, file], board(scene), getAsset, earlier);
    assert.deepEqual([await content(recovery), await content(file)], [expected, expected]);
  }
  assert.equal(await content(join(profile, 'copy')), 'cow=moo dog=growl | cow dog');
});

test('the media of a board that was opened come from its archive, as long as that and they are unchanged', async () => {
  await write({ 'a.png': 'meow', 'b.png': 'woof' });
  const [file, copy] = [join(folder, 'board.pelliton'), join(folder, 'copy.pelliton')];
  await saveArchive(file, board('cat=a.png dog=b.png'), getAsset);
  const register = async (path: string) => ({ id: path, name: '', type: 'image', url: '' }) as const;
  const { scene, archive } = await openToSave(file, join(folder, 'cache'), register);
  const save = (version = archive!.version) =>
    saveArchives([copy], scene, (path) => ({ path }), { archives: [{ ...archive!, version }] });
  await save();
  assert.equal(await content(copy), 'cat=meow dog=woof | cat dog');
  // What differs in the archive alone shows where the bytes come from.
  await writeFile(file, (await readFile(file, 'latin1')).replace('meow', 'miau'), 'latin1');
  for (const [version, word] of [
    [versionOf(await stat(file)), 'miau'],
    [archive!.version, 'meow'],
  ] as const) {
    await save(version);
    assert.ok((await readFile(copy, 'latin1')).includes(word));
  }
  await writeFile(scene.items[0]!.assetId!, 'purr purr');
  await save(versionOf(await stat(file)));
  assert.equal(await content(copy), 'cat=purr purr dog=woof | cat dog');
});

test('media keep apart that came from two copies of one board', async () => {
  await write({ 'a.png': 'meow' });
  const [file, both] = [join(folder, 'board.pelliton'), join(folder, 'both.pelliton')];
  await saveArchive(file, board('cat=a.png'), getAsset);
  const register = async (path: string) => ({ id: path, name: '', type: 'image', url: '' }) as const;
  const opened = [1, 2].map(() => openToSave(file, join(folder, 'cache'), register));
  const [one, two] = (await Promise.all(opened)) as [Awaited<(typeof opened)[0]>, Awaited<(typeof opened)[0]>];
  const items = [...one.scene.items, { ...two.scene.items[0]!, id: 'two', name: 'tom' }];
  const archives = [one.archive!, two.archive!];
  await saveArchives([both], { ...one.scene, items }, (path) => ({ path, version: versionOf(statSync(path)) }), {
    archives,
  });
  assert.equal(await content(both), 'cat=meow tom=meow | cat tom');
});

/** Each board is saved into the file of the one before. */
const acts = [
  'cat=a.png',
  'cat=a.png note',
  'note cat=a.png dog=b.png',
  'dog=b.png',
  'dog=b.png note note note note note note note note',
  'cow=c.png dog=b.png',
  'cat=a.png dog=b.png cow=c.png',
  'cat=a.png cow=c.png',
  'note',
  'cat=a.png',
];

test('whenever the power or a save fails, the recovery copy is whole: as it was, or as it will be', async () => {
  const recovery = join(profile, 'recovery.pelliton');
  await write({ 'a.png': 'meow'.repeat(300), 'b.png': 'woof'.repeat(30), 'c.png': 'moo' });
  let earlier: EarlierSaves = { ours: [recovery], archives: [] };
  const save = (scene: string) => saveArchives([recovery], board(scene), getAsset, earlier);
  await save('note');
  for (const scene of acts) {
    const before = {
      earlier: structuredClone(earlier),
      bytes: await readFile(recovery),
      text: await content(recovery),
    };
    disk.steps.length = 0;
    await save(scene);
    const steps = disk.steps.splice(0);
    const after = { earlier, bytes: await readFile(recovery), text: await content(recovery) };
    let kept: Buffer = before.bytes;
    while (steps.length) {
      const group = steps.splice(0, steps.indexOf('waited') + 1);
      for (let round = 0; round < 6; round++) {
        // The disk may have done any of it when nobody has waited yet.
        const done = group.filter(() => Math.random() < round / 5);
        await writeFile(recovery, done.reduce(carryOut, kept));
        const found = await content(recovery);
        assert.ok([before.text, after.text].includes(found), `${found}, not ${before.text} or ${after.text}`);
        // If only the save has died, the next one knows no more than it did.
        earlier = structuredClone(before.earlier);
        await save(`${scene} more`);
        assert.equal(await content(recovery), after.text.replace(' |', ' more |'));
      }
      kept = group.reduce(carryOut, kept);
    }
    assert.ok(kept.equals(after.bytes));
    await writeFile(recovery, kept);
    earlier = after.earlier;
  }
});

/** What the file is after this step. */
function carryOut(file: Buffer, step: (typeof disk.steps)[number]): Buffer {
  if (step === 'waited') return file;
  const size = 'size' in step ? step.size : Math.max(file.length, step.at + step.bytes.length);
  const now = Buffer.alloc(size);
  file.copy(now);
  if ('bytes' in step) step.bytes.copy(now, step.at);
  return now;
}

test('a full disk leaves the recovery copy as it was, for the next save to go on with', async () => {
  const recovery = join(profile, 'recovery.pelliton');
  await write({ 'a.png': 'meow', 'b.png': 'woof' });
  const earlier: EarlierSaves = { ours: [recovery], archives: [] };
  const save = (scene: string) => saveArchives([recovery], board(scene), getAsset, earlier);
  await save('cat=a.png');
  await rm(join(folder, 'a.png'));
  const { ino } = await stat(recovery);
  for (const left of [0, 1, 2, 3]) {
    disk.left = left;
    await assert.rejects(save('cat=a.png dog=b.png'), /The disk is full/);
    disk.left = Number.POSITIVE_INFINITY;
    assert.equal(await content(recovery), 'cat=meow | cat');
  }
  await save('cat=a.png dog=b.png');
  assert.deepEqual([await content(recovery), (await stat(recovery)).ino], ['cat=meow dog=woof | cat dog', ino]);
});

test('a save holds the board, whatever another program does to its file meanwhile', async () => {
  const [own, other] = [join(profile, 'own.pelliton'), join(folder, 'other.pelliton')];
  await write({ 'a.png': 'meow', 'b.png': 'woof' });
  const earlier: EarlierSaves = { ours: [profile], archives: [] };
  const save = (scene: string) => saveArchives([own], board(scene), getAsset, earlier);
  await save('cat=a.png');
  for (const meanwhile of [() => rmSync(own), () => renameSync(other, own)]) {
    await saveArchive(other, board('dog=b.png cat=a.png'), getAsset);
    disk.meanwhile = meanwhile;
    await save('cat=a.png note');
    assert.equal(await content(own), 'cat=meow note | cat');
    await save('cat=a.png dog=b.png');
    assert.equal(await content(own), 'cat=meow dog=woof | cat dog');
  }
});

test('nothing builds on a board whose file was replaced while it was opened', async () => {
  const [file, other] = [join(folder, 'board.pelliton'), join(folder, 'other.pelliton')];
  await write({ 'a.png': 'meow', 'b.png': 'woof' });
  await saveArchive(file, board('cat=a.png'), getAsset);
  await saveArchive(other, board('dog=b.png cat=a.png'), getAsset);
  const { scene, archive } = await openToSave(file, join(folder, 'cache'), async (path) => {
    if (existsSync(other)) renameSync(other, file);
    return { id: path, name: '', type: 'image', url: '' };
  });
  await saveArchives([file], scene, (path) => ({ path }), { archives: [archive!] });
  assert.equal(await content(file), 'cat=meow | cat');
});

test('in our own files a save copies no medium that is already there, and what has gone takes little room', async () => {
  const size = 2 ** 22;
  for (const name of ['a.png', 'b.png', 'c.png']) await writeFile(join(folder, name), Buffer.alloc(size, name));
  const recovery = join(profile, 'recovery.pelliton');
  const earlier: EarlierSaves = { ours: [recovery, join(folder, 'ours')], archives: [] };
  const written = async (scene: string, file = recovery) => {
    disk.steps.length = 0;
    await saveArchives([file], board(scene), getAsset, earlier);
    const bytes = disk.steps.reduce((sum, step) => sum + (Object(step).bytes?.length ?? 0), 0);
    return [Math.round(bytes / size), Math.round((await stat(file)).size / size)];
  };
  assert.deepEqual(await written('cat=a.png'), [1, 1]);
  assert.deepEqual(await written('cat=a.png note'), [0, 1]);
  assert.deepEqual(await written('cat=a.png note dog=b.png'), [1, 2]);
  assert.deepEqual(await written('dog=b.png'), [0, 2]);
  assert.deepEqual(await written('dog=b.png cow=c.png'), [1, 2]);
  assert.deepEqual(await written('cow=c.png note'), [0, 1]);
  await written('cow=c.png cat=a.png');
  assert.deepEqual(await written('cat=a.png'), [0, 2]);
  // A board that gets its first file needs no copy either, and the recovery copy is a file of its own again.
  await mkdir(join(folder, 'ours'));
  const own = join(folder, 'ours', 'own.pelliton');
  assert.deepEqual(await written('cat=a.png note', own), [0, 2]);
  const saved = await content(own);
  await written('cat=a.png');
  assert.deepEqual([await content(own), (await stat(own)).nlink], [saved, 1]);
  // What was taken off the board stays with us.
  assert.deepEqual(await written('cat=a.png', join(folder, 'elsewhere.pelliton')), [1, 1]);
});

test.runIf(existsSync('/dev/shm'))('a folder of the profile may lie on another drive', async () => {
  await write({ 'a.png': 'meow' });
  const drive = await mkdtemp('/dev/shm/quillfen-');
  try {
    await symlink(drive, join(profile, 'My boards'));
    const [autosave, own] = [join(profile, 'recovery.pelliton'), join(profile, 'My boards', 'cat.pelliton')];
    const earlier: EarlierSaves = { ours: [autosave, dirname(own)], archives: [] };
    for (const files of [[autosave], [autosave], [own], [autosave, own]])
      await saveArchives(files, board('cat=a.png'), getAsset, earlier);
    assert.equal(await content(own), 'cat=meow | cat');
    // There a program may be syncing it, or another computer have it open: the last version stays as it was.
    const { ino } = await stat(own);
    await saveArchives([own], board('cat=a.png note'), getAsset, earlier);
    assert.notEqual((await stat(own)).ino, ino);
  } finally {
    await rm(drive, { recursive: true });
  }
});

test('a file keeps its mode, and one that is write-protected its content', async () => {
  await write({ 'a.png': 'meow', 'b.png': 'woof' });
  const [file, copy] = [join(folder, 'board.pelliton'), join(profile, 'recovery.pelliton')];
  const earlier: EarlierSaves = { ours: [copy], archives: [] };
  const save = (path: string, scene: string) => saveArchives([path], board(scene), getAsset, earlier);
  await save(file, 'cat=a.png');
  for (const mode of [0o600, 0o664, 0o444]) {
    await chmod(file, mode);
    const saving = save(file, `cat=a.png ${mode}`);
    if (mode === 0o444) await assert.rejects(saving, /^Error: Could not save this scene. Check the permissions/);
    else await saving;
    assert.equal((await stat(file)).mode & 0o777, mode);
  }
  // What is built on it can be written.
  for (const scene of ['cat=a.png dog=b.png', 'cat=a.png']) await save(copy, scene);
  assert.equal(await content(copy), 'cat=meow | cat');
});
