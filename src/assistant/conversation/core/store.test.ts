/*
 * Runs the store against real encrypted files in a temporary folder, with `StateFile` working in
 * the same thread instead of in a worker. Each call of `start()` makes a store with empty memory
 * over the same folder and key file, so calling it again stands for a restart of the application:
 * what the new store loads must have come from disk. The tests write through one store and compare
 * with what another reads, or damage, replace or prepare files in between.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { fileStore, userSecrets } from '../../../platform/secrets.ts';
import { StateFile } from './state-file.ts';
import { createStore } from './store.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'store-'));
});
afterEach(() => rm(folder, { recursive: true }));

/**
 * Built anew for each store from the same key file, so a later store can open what an earlier one
 * wrote.
 */
const secrets = () => userSecrets(fileStore(join(folder, 'key')));
const start = () =>
  createStore({
    folder,
    secrets: secrets(),
    earlier: join(folder, 'earlier'),
    open: (path, key) => new StateFile(path, key),
  });
/**
 * The key and the `earlier` folder lie here as well; the ending leaves the users' files.
 */
const files = async () => (await readdir(folder)).filter((name) => name.endsWith('.enc'));

test('what is said is there after a restart, whatever it holds, and nobody else can read it', async () => {
  const store = start();
  const session = await store.create('mara', 'stairs');
  const other = await store.create('mara', 'lamps');
  // Longer than the 4000 at which a text gets a number of its own. The first save names the two
  // equal pictures 1 and the one ending in `B` 2; the second save sends along just the new text of
  // 5000 characters, as 3.
  const picture = `data:image/png;base64,${'A'.repeat(50_000)}`;
  // Quotes, brackets, a backslash and a null character: what would lead the search for the ends of
  // conversations astray if it looked inside strings or took an escaped quote for an end.
  const nasty = `"${'\0'}1":[{"\\u00001"}]`;
  const attachments = [picture, picture, `${picture}B`].map((url) => ({ kind: 'image' as const, name: nasty, url }));
  session.messages.push({ id: 'm1', role: 'user', text: nasty, attachments });
  await store.save('mara', session);
  session.messages.push({ id: 'm2', role: 'assistant', text: 'x'.repeat(5000) });
  session.messages[0]!.attachments!.shift();
  await store.save('mara', session);

  const again = start();
  // New conversations go to the front, so this is `other`. Saving it alone makes the store write
  // `session` from the bytes it was read as, its pictures never having been parsed.
  const [unseen] = (await again.load('mara')).sessions;
  unseen!.title = 'Renamed';
  await again.save('mara', unseen!);
  const kept = await start().load('mara');
  expect(kept.sessions).toEqual([{ ...other, title: 'Renamed' }, session]);
  expect((await start().load('ilse')).sessions).toEqual([]);
  expect((await readFile(join(folder, (await files())[0]!))).includes('AAAAAAAA')).toBe(false);
});

test('a call that the end of the application has cut short reads as interrupted', async () => {
  const store = start();
  const session = await store.create('mara', 'stairs');
  session.messages.push({ id: 'm1', role: 'tool', text: 'edit_board', status: 'running' });
  // A running call stands in two places, as a message and as a job, and both have to be marked
  // when the next store reads them.
  session.jobs = { c1: { id: 'c1', name: 'edit_board', status: 'running', boardKey: 'stairs', requestId: 'r' } };
  await store.save('mara', session);
  const [again] = (await start().load('mara')).sessions;
  expect([again!.messages[0]!.status, again!.jobs!['c1']!.status]).toEqual(['interrupted', 'interrupted']);
});

test('whoever keeps the texts may die, and no conversation goes with them', async () => {
  let keeper: StateFile;
  const hire = (path: string, key: Uint8Array) => (keeper = new StateFile(path, key));
  let again = (): unknown => undefined;
  // The store opens its file once and keeps this handle. `again()` puts a keeper with no texts
  // behind it, as happens when a worker has died and a new one starts.
  const open = (path: string, key: Uint8Array) => {
    (again = () => hire(path, key))();
    return { read: () => keeper.read(), write: (news: Parameters<StateFile['write']>[0]) => keeper.write(news) };
  };
  const store = createStore({ folder, secrets: secrets(), earlier: join(folder, 'earlier'), open });
  const session = await store.create('mara', 'stairs');
  session.messages.push({ id: 'm1', role: 'user', text: 'x'.repeat(5000) });
  await store.save('mara', session);
  const other = await store.create('mara', 'lamps');
  // The two rounds fail at different points. Saving `session` names its long text by a number the
  // new keeper has never got; saving `other` goes well until the order asks for `session`, which
  // wasn't sent. Either way the file is untouched, and the save after it sends everything.
  for (const changed of [session, other]) {
    again();
    await expect(store.save('mara', changed)).rejects.toThrow('The conversations could not be saved.');
    expect((await start().load('mara')).sessions).toEqual([other, session]);
    await store.save('mara', changed);
  }
  expect((await start().load('mara')).sessions).toEqual([other, session]);
});

test('a damaged file is never replaced, but put aside for whoever wants to begin anew', async () => {
  await start().create('mara', 'stairs');
  const path = join(folder, (await files())[0]!);
  await writeFile(path, 'damaged');
  const store = start();
  await expect(store.create('mara', 'lamps')).rejects.toThrow('The existing copy has been preserved.');
  expect(await readFile(path, 'utf8')).toBe('damaged');
  await store.beginAnew('mara');
  const [aside] = (await readdir(folder)).filter((name) => name.includes('.damaged-'));
  expect(await readFile(join(folder, aside!), 'utf8')).toBe('damaged');
  await store.create('mara', 'lamps');
  // This history can be read, so nothing is put aside and the conversation just created stays.
  await store.beginAnew('mara');
  expect((await start().load('mara')).sessions).toHaveLength(1);
});

test('conversations of the earlier panel come along once, each to its owner', async () => {
  await mkdir(join(folder, 'earlier'));
  // Names are one hexadecimal digit 64 times over, since files with other names are passed over.
  const keep = async (name: string, value: unknown) =>
    writeFile(join(folder, 'earlier', `${name.repeat(64)}.enc`), await secrets().encrypt(JSON.stringify(value)));
  const turn = { prompt: 'Where? '.repeat(20), answer: 'Here.', outcome: 'Placed.', at: 5 };
  await keep('a', { owner: 'mara', id: 'b1', turns: [turn], at: 7 });
  await keep('b', { owner: 'ilse', id: 'b1', turns: [turn], at: 7 });
  await keep('c', { owner: 'mara', id: 'b2', turns: [], at: 9 });
  // One file that can't be decrypted and one that decrypts to something other than JSON: each is
  // skipped without holding up the rest.
  await writeFile(join(folder, 'earlier', `${'d'.repeat(64)}.enc`), 'damaged');
  await writeFile(join(folder, 'earlier', `${'e'.repeat(64)}.enc`), await secrets().encrypt('No JSON'));

  const store = start();
  const { sessions } = await store.load('mara');
  expect(sessions.map(({ title, updated }) => [title.length, updated])).toEqual([
    [55, 7],
    ['Previous conversation'.length, 9],
  ]);
  expect(sessions[0]!.messages[1]!.text).toBe('Here.\nApplication result: Placed.');
  // No conversation is named here; those brought along are already waiting to be saved. Their
  // messages got random ids on import, so equality below shows that they were stored and not
  // imported a second time.
  await store.save('mara');
  expect((await start().load('mara')).sessions).toEqual(sessions);
});
