// A local board becomes a team board, with the connection failing at each step.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { scene as written } from '../../../tests/notation.ts';
import { startTestService, type TestMember, type TestService } from '../../../tests/service.ts';
import { writeBoard } from '../../boards/core/board-text.ts';
import { ask } from '../../cloud/core/ask.ts';
import { boardRoutes, liveRoutes } from '../../cloud/routes.ts';
import { deleteBoard } from '../../cloud/service/boards.ts';
import { localMember } from '../../tables/changes/local-tables.ts';
import { tableRoutes } from '../../tables/routes.ts';
import { cloudBoardSaver } from './first-save.ts';

/**
 * Runs the first cloud save of a local board against a test service that is told to fail at chosen
 * requests. Each save gets a new saver over the same directory, so a retry can't lean on the saver
 * object that failed before it. The tests then compare two things: the boards the service lists
 * under the test's name, and `reached`, the log of callbacks the saver has run. The service is
 * shared by all tests, and `number` keeps their boards apart.
 */
let service: TestService;
let mara: TestMember;
let directory: string;
let reached: string[];
let number = 0;

beforeAll(async () => {
  service = await startTestService();
  mara = service.member('Mara');
});
// A new directory hides what earlier tests left on disk, and a new number does the same for boards
// on the shared service.
beforeEach(() => {
  directory = mkdtempSync(join(tmpdir(), 'quillfen-test-'));
  reached = [];
  number++;
});
afterAll(async () => {
  await service.stop();
  rmSync(directory, { recursive: true, force: true });
});

/**
 * Within one test every notation carries the same `colorLibraryId`: with number 2, 'a1,1' and
 * 'a2,2' both have 'board-2'. They are thus one board after an edit, not two boards.
 */
const board = (notation = 'a300,300') => ({ ...written(notation), colorLibraryId: `board-${number}` });
const choice = () => ({ name: `Chairs ${number}`, destination: 'cloud' as const, accountId: mara.id });
const boards = async () =>
  (await ask(mara, boardRoutes.boards, { query: { q: `Chairs ${number}` } })).boards.map(({ id }) => id);

function saver() {
  return cloudBoardSaver({
    directory,
    api: mara,
    // The pattern drops all up to the last dot, so a path that ends in '.pelliton' is logged as
    // 'backup as pelliton' and the random directory name doesn't matter.
    saveLocal: async (file) => void reached.push(String(file).replace(/.*\./, 'backup as ')),
    initialize: async (id) => void reached.push(id),
    // The id comes back as the name, so that `opened` in a save's result shows which board was
    // taken.
    take: async (id) => ({ name: id }) as never,
  });
}

test('a board is made once, however often its save is cut off', async () => {
  await service.diagnose('rules', { method: 'GET', path: '/api/boards/*', count: 1, effect: { status: 503 } });
  await expect(saver()(writeBoard(board()), choice())).rejects.toThrow();
  const saved = await saver()(writeBoard(board()), choice());
  const [id, ...others] = await boards();
  expect(others).toEqual([]);
  expect(saved).toEqual({ name: `Chairs ${number}`, cloud: true, opened: { name: id } });
  // The log covers both saves: one backup, then one initialized board, with nothing repeated by
  // the retry.
  expect(reached).toEqual(['backup as pelliton', id]);
});

test('a board whose answer was lost is found by the next save, also after an edit and under another name', async () => {
  const cut = (hangUp: 'before' | 'after') =>
    service.diagnose('rules', { method: 'POST', path: '/api/boards', count: 4, effect: { hangUp } });
  // The suffix still leaves the name findable: `boards` searches for 'Chairs 2', which also finds
  // 'Chairs 2 at last'.
  const save = (notation: string, name = '') =>
    saver()(writeBoard(board(notation)), { ...choice(), name: choice().name + name });
  // First the answer is lost after the request, then the connection ends before it. With the last
  // save that makes three contents, which must still end as one board.
  for (const [notation, when] of [
    ['a1,1', 'after'],
    ['a2,2', 'before'],
  ] as const) {
    await cut(when);
    await expect(save(notation)).rejects.toThrow(/Your local board is safe\./);
  }
  const saved = await save('a3,3', ' at last');
  const [id, ...others] = await boards();
  expect(others).toEqual([]);
  expect(saved).toMatchObject({ name: `Chairs ${number} at last`, opened: { name: id } });
});

test('a board may change after its save was cut off, until something of it is on the team board', async () => {
  const cutOff = async (notation: string) => {
    await service.diagnose('rules', { method: 'GET', path: '/api/boards/*', count: 1, effect: { status: 503 } });
    await expect(saver()(writeBoard(board(notation)), choice())).rejects.toThrow();
  };
  await cutOff('a1,1');
  const [id] = await boards();
  await saver()(writeBoard(board('a2,2')), choice());
  expect(reached.at(-1)).toBe(id);

  // Starts a second board in the same test, with its own name and library id, so that `boards`
  // lists it alone.
  number++;
  await cutOff('a1,1');
  const [other] = await boards();
  const { localTables: _, ...scene } = board('');
  // Puts content on the team board behind the saver's back. From here a changed local board must
  // be refused, while the unchanged 'a1,1' may still go on to the same board.
  await ask(mara, liveRoutes.goLive, { board: other!, body: { scene, archiveRevision: 0 } });
  await expect(saver()(writeBoard(board('a2,2')), choice())).rejects.toThrow('This board changed after its cloud save');
  // He has only looked elsewhere.
  await saver()(writeBoard({ ...board('a1,1'), camera: { x: 9, y: 9, z: 2 } }), choice());
  expect(reached.at(-1)).toBe(other);
});

test('a board whose save was cut off can be saved after its team board was deleted', async () => {
  await service.diagnose('rules', { method: 'GET', path: '/api/boards/*', count: 1, effect: { status: 503 } });
  await expect(saver()(writeBoard(board()), choice())).rejects.toThrow();
  const [id] = await boards();
  // Deleted directly at the service, so the saver isn't told and must find out by itself that the
  // board of its cut-off save is gone.
  deleteBoard(service.service, id!, mara.id);
  await saver()(writeBoard(board('a2,2')), choice());
  // The deleted board is no longer listed, so the single id left must be that of the newly made
  // one.
  expect(await boards()).toEqual([reached.at(-1)]);
});

test('a copy of a board that was saved before is another board, changed or not', async () => {
  // None of these saves is cut off, so there is nothing to resume: even the second 'a1,1', equal
  // to the first, has to become a board of its own.
  for (const notation of ['a1,1', 'a1,1', 'a2,2']) await saver()(writeBoard(board(notation)), choice());
  const made = await boards();
  expect(new Set(made).size).toBe(3);
  // Both sides are sorted because the service's listing need not follow the order of saving.
  expect(reached.filter((step) => !step.startsWith('backup')).sort()).toEqual(made.sort());
});

test('after a refusal the next save begins anew', async () => {
  await service.diagnose('rules', {
    method: 'POST',
    path: '/api/boards',
    count: 1,
    effect: { status: 403, error: 'No.' },
  });
  // A refusal is an answer, unlike a lost connection, and gives another message than the cut-off
  // saves above.
  await expect(saver()(writeBoard(board()), choice())).rejects.toThrow(/check Home before saving another copy/);
  await saver()(writeBoard(board('a1,1')), choice());
  expect(await boards()).toHaveLength(1);
});

test('tables come along once, with their one member by his account', async () => {
  const columns = [
    { id: 'name', name: 'Name', type: 'text' },
    { id: 'who', name: 'Who', type: 'person' },
  ];
  // The person in the row is the local member, who has to be replaced by the account's id on the
  // way.
  const table = {
    id: 'shots',
    name: 'Shots',
    columns,
    rows: [{ id: 'r1', values: { name: 'Stair', who: localMember.id } }],
  };
  const store = { version: 1, id: 's', revision: 1, tables: [{ table, revision: 1 }], trash: {}, receipts: [] };
  const text = () => writeBoard({ ...board(), localTables: store });
  // The requests get through and only their answers are lost, so a retry meets tables that may be
  // there already. The count has to last for both failing saves.
  const cut = { method: 'POST', path: '/api/boards/*', count: 8, effect: { hangUp: 'after' } } as const;
  await service.diagnose('rules', cut);
  // The strings only name the step at which each save is meant to fail; the loop doesn't use them.
  for (const _ of ['opening the tables', 'sending them']) await expect(saver()(text(), choice())).rejects.toThrow();
  await saver()(text(), choice());
  const [id] = await boards();
  const { tables } = await ask(mara, tableRoutes.catalog, { board: id!, query: {} });
  expect(tables).toHaveLength(1);
  const kept = await ask(mara, tableRoutes.table, { board: id!, table: 'shots', query: {} });
  expect(kept.table.rows[0]!.values).toEqual({ name: 'Stair', who: mara.id });
});
