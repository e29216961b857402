import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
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
import { basename, join } from 'node:path';
import { afterEach, beforeEach, test } from 'vitest';
import { openPromise } from 'yauzl';
import { versionOf } from '../../core/file-version.ts';
import type { Item, Scene } from '../../model/scene.ts';
import type { EarlierSaves } from './archive-versions.ts';
import { openArchive, openToSave } from './open-archive.ts';
import { saveArchive, saveArchives } from './save-archive.ts';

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
  const earlier: EarlierSaves = { profile, archives: [] };
  const recovery = join(profile, 'recovery.pelliton');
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
    saveArchives([copy], scene, (path) => ({ path }), { profile, archives: [{ ...archive!, version }] });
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

test('in the profile a save copies no medium that is already there', async () => {
  await writeFile(join(folder, 'big.png'), Buffer.alloc(2 ** 24, 'x'));
  const earlier: EarlierSaves = { profile, archives: [] };
  const file = join(profile, 'recovery.pelliton');
  const inodes: number[] = [];
  for (const scene of ['cat=big.png', 'cat=big.png note', 'note cat=big.png', 'cat=big.png']) {
    await saveArchives([file], board(scene), getAsset, earlier);
    inodes.push((await stat(file)).ino);
  }
  assert.deepEqual(inodes.slice(2), inodes.slice(0, 2));
  assert.deepEqual(
    (await readdir(profile)).map((name) => basename(name)),
    ['recovery.pelliton', 'spare.pelliton'],
  );
});

test.runIf(existsSync('/dev/shm'))('a folder of the profile may lie on another drive', async () => {
  await write({ 'a.png': 'meow' });
  const drive = await mkdtemp('/dev/shm/quillfen-');
  try {
    await symlink(drive, join(profile, 'My boards'));
    const [autosave, own] = [join(profile, 'recovery.pelliton'), join(profile, 'My boards', 'cat.pelliton')];
    const earlier: EarlierSaves = { profile, archives: [] };
    // The second one leaves a spare.
    for (const files of [[autosave], [autosave], [own], [autosave, own]])
      await saveArchives(files, board('cat=a.png'), getAsset, earlier);
    assert.equal(await content(own), 'cat=meow | cat');
  } finally {
    await rm(drive, { recursive: true });
  }
});

test('a file keeps its mode, and one that is write-protected its content', async () => {
  await write({ 'a.png': 'meow', 'b.png': 'woof' });
  const [file, copy] = [join(folder, 'board.pelliton'), join(profile, 'recovery.pelliton')];
  const earlier: EarlierSaves = { profile, archives: [] };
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
