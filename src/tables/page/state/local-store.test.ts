/*
 * Tests the tables of a local board, which are kept in its scene and changed by transactions.
 * `openBoard` gives a store on a scene and a disk that can be made to fail; `body` builds a
 * transaction for the board's present state, and `save` turns the answer or refusal into a short
 * text. Later tests go through a whole workspace, through record times and through the size limit.
 */
import { expect, test, vi } from 'vitest';
import { TestComputer } from '../../../../tests/played-service.ts';
import type { LocalTables } from '../../changes/local-tables.ts';
import type { StoredTable, Transaction } from '../../changes/requests.ts';
import { type LocalBoard, localTables } from './local-store.ts';

const table = (id: string, name = id): StoredTable => {
  return { id, name, columns: [{ id: 'name', name: 'Name', type: 'text' }], rows: [] };
};
/**
 * Revision -1 stands for a table that the board doesn't have yet.
 */
const writes = (...tables: [StoredTable, revision: number][]) =>
  tables.map(([table, revision]) => ({ tableId: table.id, revision, table }));

/** A board with its store. `body` makes a transaction on the board as it is. */
function openBoard() {
  const scene: ReturnType<LocalBoard['scene']> = { colorLibraryId: 'c1' };
  const disk = { saves: 0, failure: '' };
  let loaded = scene;
  // The scene has the new tables before the failure is thrown, and `saves` counts failed attempts
  // too. A failure thus leaves a change in memory that the disk never took.
  const persist = async (board: typeof scene, next: LocalTables) => {
    board.localTables = next;
    disk.saves++;
    if (disk.failure) throw new Error(disk.failure);
  };
  const store = localTables({ scene: () => loaded, persist });
  // After the first save this is the very object that was persisted, so `toBe` can show that
  // nothing was written since.
  const kept = () => (scene.localTables ?? { revision: 0, tables: [] }) as LocalTables;
  let count = 0;
  return {
    store,
    disk,
    kept,
    // Only what the store sees as loaded is replaced; `kept` still looks at the board that was
    // left.
    leave: () => (loaded = { colorLibraryId: 'c2' }),
    // The catalog revision is read at the time of the call, so a body made before another save is
    // out of date. `more` comes last and can override it.
    body: (operations: Transaction['operations'], more: Partial<Transaction> = {}): Transaction => {
      return { operationId: `op-${++count}`, catalogRevision: kept().revision, operations, ...more };
    },
    /** The revisions of the tables afterwards, or how the transaction was refused. */
    async save(payload: Transaction): Promise<string> {
      try {
        const { catalog } = await store.request(store.key, 'tables-transaction', { payload });
        return catalog.tables.map(({ id, revision }) => `${id}${revision}`).join(' ');
      } catch (error) {
        return `${(error as { status: number }).status} ${(error as Error).message}`;
      }
    },
  };
}

test('tables are stored by revision, which never repeats', async () => {
  const { save, body, kept } = openBoard();
  expect(await save(body(writes([table('a'), -1], [table('b'), -1])))).toBe('a0 b0');
  expect(await save(body(writes([table('a'), 0])))).toBe('a1 b0');
  expect(await save(body([{ tableId: 'a', revision: 1, table: null }]))).toBe('b0');
  // The table was deleted at revision 1 and comes back as 2, not 0, so an old draft of it can't
  // fit by chance. It also goes to the end of the order.
  expect(await save(body(writes([table('a'), -1])))).toBe('b0 a2');
  expect(await save(body(writes([table('a'), 2]), { order: ['a', 'b'] }))).toBe('a3 b0');
  // One for each of the five transactions, whatever they did.
  expect(kept().revision).toBe(5);
});

test('what was stored already is answered again, and stored once', async () => {
  const { save, body, kept } = openBoard();
  const first = body(writes([table('a'), -1]));
  await save(first);
  await save(body(writes([table('b'), -1])));
  const before = kept();
  // The body still names catalog revision 0, while the board is at 2; it is answered all the same
  // because its operation ID is known. The answer shows the board as it is now, with `b`.
  expect(await save(first)).toBe('a0 b0');
  expect(kept()).toBe(before);
  // The ID alone isn't enough: the content must be the same as well.
  expect(await save({ ...first, operations: [] })).toBe(
    '409 This operation ID was already used for a different change.',
  );
});

test('a transaction that does not fit the board is refused whole', async () => {
  const { save, body, kept } = openBoard();
  await save(body(writes([table('a'), -1], [table('b'), -1])));
  const before = kept();
  // The formula refers to its own column, the shortest circle there is.
  const circle = {
    ...table('a'),
    columns: [...table('a').columns, { id: 'f', name: 'F', type: 'formula', formula: '{F}' }],
  };
  const order = '400 Choose the complete local table order.';
  // All bodies are built beforehand for catalog revision 1. That works because no refusal may
  // raise it. In the second case `c` would fit, but must not be stored when `a` doesn't.
  const cases: [Transaction, string][] = [
    [body(writes([table('a'), 0]), { catalogRevision: 0 }), '409 Local tables changed. Retry to reconcile your draft.'],
    [body(writes([table('c'), -1], [table('a'), 3])), '409 This table changed. Retry to reconcile your draft.'],
    [body(writes([table('a'), 0], [table('a'), 0])), '400 Choose each local table only once.'],
    [body([{ tableId: 'a', revision: 0, table: table('b') }]), '400 The table identity does not match its target.'],
    [body([], { order: ['a'] }), order],
    [body([], { order: ['a', 'a'] }), order],
    [body([], { operationId: '?' }), '400 Invalid local table transaction.'],
    [
      body(writes([circle as StoredTable, 0])),
      '400 Circular calculation: a / F → a / F. Change one of these field references.',
    ],
  ];
  for (const [payload, refusal] of cases) expect(await save(payload)).toBe(refusal);
  expect(kept()).toBe(before);
});

test('a change that did not reach the disk can be sent again', async () => {
  const { save, body, disk, kept } = openBoard();
  disk.failure = 'The disk is full.';
  const change = body(writes([table('a'), -1]));
  expect(await save(change)).toBe('500 The disk is full.');
  disk.failure = '';
  // The same operation ends at revision 1, not 2, though the disk was tried twice.
  expect([await save(change), kept().revision, disk.saves]).toEqual(['a0', 1, 2]);
});

test('nothing goes to another board than it was meant for', async () => {
  const { store, save, body, leave, kept } = openBoard();
  const { key } = store;
  const saving = save(body(writes([table('a'), -1])));
  // Lets the request get under way, so that the board changes in the middle of it and not before.
  await Promise.resolve();
  leave();
  expect(await saving).toBe('409 Board changed before saving.');
  expect(kept().revision).toBe(0);
  // The key was taken from the first board, and with another one loaded even reading is refused.
  await expect(store.request(key, 'tables-list')).rejects.toThrow('Board changed. Reopen its tables.');
});

test('reading a table brings the others that it may link to', async () => {
  const { store, save, body } = openBoard();
  await save(body(writes([table('a'), -1], [table('b'), -1])));
  const state = await store.request(store.key, 'tables-get', { tableId: 'a' });
  expect(state).toMatchObject({ revision: 0, table: { id: 'a' }, relatedTables: { b: { id: 'b' } }, access: 'owner' });
  const refused: [Promise<unknown>, string][] = [
    [store.request(store.key, 'tables-get', { tableId: 'c' }), 'This local table is unavailable.'],
    [
      store.request(store.key, 'related-table', { targetBoard: 'other', targetTable: 'a' }),
      'Cross-board sharing requires a cloud board.',
    ],
    [store.request(store.key, 'calendar-create' as 'enabled'), 'This operation needs a cloud board.'],
  ];
  for (const [answer, refusal] of refused) await expect(answer).rejects.toThrow(refusal);
});

test('a table of a local board is edited, saved with the board and undone', async () => {
  const { store, disk, kept } = openBoard();
  const { workspace } = new TestComputer().start((action, ...data) => store.request(store.key, action, ...data));
  await workspace.create('Plan');
  // Answers whether the edit was stored, which `completion` tells.
  const name = async (name: string) => {
    const { table } = await workspace.current();
    return (await workspace.replace({ ...table!, name })).completion;
  };
  disk.failure = 'The disk is full.';
  expect(await name('Shots')).toBe(false);
  disk.failure = '';
  // The next edit waits behind the one that the disk didn't take, and neither is lost.
  expect([await name('Takes'), workspace.status.pending]).toEqual([false, 2]);
  // The disk works again, but the queue stays stuck behind the failed edit until it is sent anew.
  await workspace.retry();
  await vi.waitFor(() => expect(workspace.status).toMatchObject({ pending: 0, error: '', saving: false }));
  const names = [kept().tables[0]!.table.name];
  // Three undos succeed and the fourth finds no step. The last one takes back the creation, so no
  // table is left and the name is empty.
  while (await workspace.undo()) names.push(kept().tables[0]?.table.name ?? '');
  expect(names).toEqual(['Takes', 'Shots', 'Plan', '']);
});

test('records tell when they were made and changed, also after an undo', async () => {
  vi.useFakeTimers({ now: 1000 });
  try {
    const { save, body, kept } = openBoard();
    const row = (id: string, name: string) => ({ id, values: { name } });
    const audits = () => Object.fromEntries(kept().tables[0]!.table.rows.map(({ id, audit }) => [id, audit]));
    const by = { createdBy: 'You (local)', modifiedBy: 'You (local)' };
    const names = ['Elm', 'Ash', 'Fir'].map((name, at) => row(`r${at}`, name));
    expect(await save(body(writes([{ ...table('a'), rows: names }, -1])))).toBe('a0');
    expect(audits()['r0']).toEqual({ created: 1000, modified: 1000, ...by });
    const before = kept().tables[0]!.table.rows;

    vi.setSystemTime(2000);
    // `r0` gets a new name and comes without an audit, `r1` is left out, and `r2` is sent back as
    // it was stored.
    const changed = [row('r0', 'Oak'), ...before.slice(2)];
    expect(await save(body(writes([{ ...table('a'), rows: changed }, 0])))).toBe('a1');
    // The time of creation must come from the stored record, since the sent one has none.
    expect(audits()['r0']).toEqual({ created: 1000, modified: 2000, ...by });
    expect(audits()['r2']).toEqual({ created: 1000, modified: 1000, ...by });
    // Puts the old rows back as an undo would. `r1` is no longer stored by then, so its times can
    // only come from the row that is sent; they stay at 1000 although the clock says 2000.
    await save(body(writes([{ ...table('a'), rows: before }, 1])));
    expect(audits()['r1']).toEqual({ created: 1000, modified: 1000, ...by });
  } finally {
    // Also when an expectation fails, or the tests after this one would run on a stopped clock.
    vi.useRealTimers();
  }
});

test('a table may be as large as its file may hold, and one that was larger before doesn’t grow', async () => {
  const { save, body, kept, store } = openBoard();
  const rows = (letters: number) =>
    Array.from({ length: 1000 }, (_, at) => ({ id: `r${at}`, values: { name: 'x'.repeat(letters) } }));
  const tooLarge = '413 This table is too large.';
  // With who has made each record.
  expect(await save(body(writes([{ ...table('a'), rows: rows(1820) }, -1])))).toBe(tooLarge);
  // The limit lies between this and the size refused above: 1.7 million letters pass and 1.82
  // million don't, audits coming on top.
  expect(await save(body(writes([{ ...table('a'), rows: rows(1700) }, -1])))).toBe('a0');
  // As earlier versions have filled it.
  const [entry] = kept().tables;
  const large = entry!.table.rows.map((row) => ({ ...row, values: { name: 'x'.repeat(1820) } }));
  const before = { ...kept(), tables: [{ revision: 0, table: { ...entry!.table, rows: large } }] };
  // Changes the stored list in place, past the checks that a transaction would meet.
  kept().tables.splice(0, 1, ...before.tables);
  const { table: read } = await store.request(store.key, 'tables-get', { tableId: 'a' });
  const [first, ...others] = read.rows;
  const named = (name: string) => ({ ...read, rows: [{ ...first!, values: { name } }, ...others] });
  // One letter more than is stored is already growth, while the shorter name below makes the table
  // smaller and passes.
  expect(await save(body(writes([named('x'.repeat(1821)), 0])))).toBe(tooLarge);
  expect(await save(body(writes([named('Elm'), 0])))).toBe('a1');
});
