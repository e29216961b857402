/*
 * Runs the conversation store against real encrypted files in a temporary folder, so that saving,
 * reading back and refusing are tested on the disk itself. Each test gets its own folder, and the
 * stores made within it share that folder's key file. A second store begins with nothing in
 * memory, which stands for a restart of the program. The calls are awaited one by one, because the
 * totals and texts expected later build on the turns added before.
 */
import { copyFile, mkdtemp, readdir, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { fileStore, userSecrets } from '../../../platform/secrets.ts';
import { sha256 } from '../../core/fingerprint.ts';
import { conversationStore } from './store.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'store-'));
});
afterEach(() => rm(folder, { recursive: true }));

const start = () => conversationStore(join(folder, 'kept'), userSecrets(fileStore(join(folder, 'key'))));
const all = { email: true, board: true, dropbox: true };
const plan = { summary: 'A note', actions: [{ kind: 'note', text: 'Brass' }] };
/**
 * Has to follow keyOf and fileOf of the store, or the checks below look for a file that isn't
 * there.
 */
const file = (owner: string) => join(folder, 'kept', `${sha256(`${owner}\0stairs`)}.enc`);

test('what was said is there after a restart, page by page, for its owner alone', async () => {
  const store = start();
  for (let at = 0; at < 45; at++) await store.add('mara', 'stairs', `Question ${at}`, { text: `Answer ${at}` }, all);
  // Sets includeBoard to false. The next draft passes no flag, and the page must still show false.
  await store.draft('mara', 'stairs', 'x'.repeat(15_000), false);
  await store.draft('mara', 'stairs', 'Half a question');
  const page = await start().transcript('mara', 'stairs', {});
  // 45 turns less the default limit of 40 leave 5, which is where the next older page ends.
  expect(page).toMatchObject({ before: 5, total: 45, draft: 'Half a question', includeBoard: false });
  expect(page.turns.map(({ prompt }) => prompt).at(0)).toBe('Question 5');
  expect((await store.transcript('mara', 'stairs', { before: 5 })).turns).toHaveLength(5);
  expect(await store.transcript('mara', 'stairs', { before: 0 })).toMatchObject({ turns: [], before: null });
  expect((await store.transcript('ilse', 'stairs', {})).total).toBe(0);
  expect((await stat(file('mara'))).mode & 0o777).toBe(0o600);

  // The copy decrypts with the shared key, so only the owner written inside gives it away. A new
  // store has to open it, since the first already holds an empty conversation for ilse.
  await copyFile(file('mara'), file('ilse'));
  const preserved = 'Conversation history could not be opened. Your saved file is preserved.';
  await expect(start().draft('ilse', 'stairs', 'Mine')).rejects.toThrow(preserved);
  expect(await readdir(join(folder, 'kept'))).toHaveLength(2);
});

test('a request that goes on replaces its own turn, and a plan has what came of it', async () => {
  const store = start();
  await store.add('mara', 'stairs', 'Go', { runId: 'r', text: 'Halfway.' }, all);
  await store.add('mara', 'stairs', 'Go', { runId: 'r', text: 'Done.' }, all);
  await store.add('mara', 'stairs', 'A note', { plan }, all, 'p');
  expect((await store.read('mara', 'stairs', all)).at(-1)!.content).toMatch(/^Proposal for review; not executed: {/);
  await store.result('mara', 'stairs', 'p', 'Created.');
  expect((await store.read('mara', 'stairs', all)).at(-1)!.content).toMatch(
    /^Action plan: {.*\nApplication result: Created\.$/s,
  );
  const { turns } = await start().transcript('mara', 'stairs', {});
  expect(turns.map(({ answer, outcome }) => [answer, outcome])).toEqual([
    ['Done.', undefined],
    ['A note', 'Created.'],
  ]);
  await expect(store.result('mara', 'stairs', 'q', '')).rejects.toThrow('no longer in the current conversation');
});

test('a model hears the last turns whole, excerpts of those before, and nothing from a source that is off', async () => {
  const store = start();
  for (let at = 0; at < 20; at++)
    await store.add('mara', 'stairs', `Question ${at}`, { text: 'Yes.' }, { ...all, email: at === 19 });
  // The last turn could use email and drops out, which leaves 19: turns 4 to 18 whole, and 0 to 3
  // as excerpts in one pair of messages.
  const heard = await store.read('mara', 'stairs', { ...all, email: false });
  expect(heard).toHaveLength(2 + 15 * 2);
  expect(heard[0]!.content).toContain('"request":"Question 3"');
  expect(heard.at(-2)!.content).toBe('Question 18');

  // 50,000 characters exceed the budget of 48,000, yet the newest turn goes whole; the others
  // shrink to the excerpt pair.
  await store.add('mara', 'stairs', 'x'.repeat(50_000), { text: 'Long.' }, all);
  expect(await store.read('mara', 'stairs', all)).toHaveLength(4);
});

test('what can’t be kept isn’t remembered either', async () => {
  const store = start();
  await store.add('mara', 'stairs', 'Question', { text: 'Answer' }, all);
  // Above the limit of 16,777,216 bytes.
  const tooLong = { text: 'x'.repeat(17_000_000) };
  await expect(store.add('mara', 'stairs', 'Again', tooLong, all)).rejects.toThrow('local size limit');
  expect((await store.transcript('mara', 'stairs', {})).total).toBe(1);
});
