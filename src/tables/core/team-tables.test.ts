// Members of a team edit the same tables, each with the page's own workspace, through the core and over HTTP.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import fc from 'fast-check';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { asPage } from '../../../tests/as-page.ts';
import { tableOf } from '../../../tests/example-table.ts';
import { startTestService, type TestMember, type TestService } from '../../../tests/service.ts';
import { soon } from '../../../tests/soon.ts';
import type { Result } from '../../bridge/bridge.ts';
import type { Api } from '../../cloud/core/api.ts';
import { ask } from '../../cloud/core/ask.ts';
import { boardRoutes } from '../../cloud/routes.ts';
import { setRole } from '../../cloud/service/members.ts';
import { canonicalTable } from '../changes/canonical-table.ts';
import { type LocalTables, validateLocalTables } from '../changes/local-tables.ts';
import type { StoredTable } from '../changes/requests.ts';
import { teamTables } from '../page/state/team-store.ts';
import { TableWorkspace } from '../page/state/workspace.ts';
import { rowLimit } from '../table.ts';
import { draftFiles } from './draft-files.ts';
import { KnownTables } from './known-tables.ts';
import { tableActions } from './table-requests.ts';

/**
 * Each name is also the id of the field that this member writes. The same index leads to the name,
 * the member and, in the first test, the application.
 */
const names = ['Ana', 'Ben', 'Cem'];
const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
let service: TestService;
let members: TestMember[];

beforeAll(async () => {
  service = await startTestService();
  members = names.map((name) => service.member(name));
});
afterAll(async () => {
  await service.stop();
  rmSync(folder, { recursive: true });
});

/** A board of Ana's that everybody edits, with one table: a field for each of them. */
async function newBoard(): Promise<string> {
  const [ana] = members;
  const { board } = await ask(ana!, boardRoutes.createBoard, { body: { name: 'River', visibility: 'private' } });
  // setRole wants the whole row of the board, not just its id.
  const row = service.service.store.get<never>('SELECT * FROM boards WHERE id = ?', board.id)!;
  // Ana is left out, since she made the board.
  for (const { id } of members.slice(1)) setRole(service.service, row, id, 'editor');
  // The records get the ids r1, r2 and r3, which the tests below rely on.
  const plan = tableOf('plan', { Name: 'text', Ana: 'text', Ben: 'text', Cem: 'text' }, ['A'], ['B'], ['C']);
  const { workspace } = start(ana!, board.id);
  // Waits for the service, so that every test begins with exactly one stored transaction and no
  // draft left over.
  await (await workspace.commit(new Map([['plan', plan]]))).completion;
  return board.id;
}

/** Starts the application of a member. Once it is killed, it neither asks nor keeps anything. */
function start(member: TestMember, boardId: string, api: Api = member, known = new KnownTables()) {
  // Every call makes a new application, but the drafts lie in the member's folder. A second start
  // for the same member and board thus finds what the first one left.
  let isAlive = true;
  const projectTableRequest = asPage(
    tableActions({
      ...{ api, known },
      teamBoard: () => ({ id: boardId, name: 'River', access: 'editor' }),
      drafts: draftFiles(join(folder, member.id)),
      dialogs: { open: async () => null, save: async () => null },
    }),
  );
  const request = async (action: string, data: object): Promise<Result<unknown>> => {
    // A promise that never settles: the killed application hears of neither success nor failure,
    // so nothing in it goes on.
    if (!isAlive) return new Promise(() => {});
    try {
      // Copied on the way in and out, as between two processes. Neither side can change an object
      // of the other, and keys with undefined are gone.
      return { ok: true, value: plain(await projectTableRequest(action, plain(data))) };
    } catch (error) {
      const { message, status } = error as Error & { status?: number };
      // Errors come as values here, with their status if they have one, unlike in the handlers,
      // which throw.
      return { ok: false, error: message, ...(status && { status }) };
    }
  };
  const settings = { getItem: () => null, setItem: () => {}, removeItem: () => {} };
  const workspace = new TableWorkspace({ boardId, ...teamTables(boardId, request), settings });
  return { workspace, kill: () => void (isAlive = false) };
}

/**
 * undefined is passed through, because JSON has no text for it and parsing would throw.
 */
const plain = <T>(value: T): T => (value === undefined ? value : JSON.parse(JSON.stringify(value)));

/** Types into the first record. */
async function type(workspace: TableWorkspace, field: string, text: string): Promise<boolean> {
  const { table } = await workspace.current();
  table!.rows[0]!.values[field] = text;
  // True once the service has the change, false if it is still waiting for something.
  return (await workspace.replace(table!)).completion;
}

/** As a user does who presses Retry until all is saved. */
async function saveAll(workspace: TableWorkspace): Promise<void> {
  // Only retries count towards the 200. Waiting for a save that is under way doesn't, so a slow
  // one can't use them up.
  for (let tries = 0; tries < 200; ) {
    const { pending, error, saving } = workspace.status;
    // All three are needed: there may be nothing pending and still an error to clear, or a save
    // still running.
    if (pending === 0 && !error && !saving) return;
    if (saving) await new Promise((resolve) => setTimeout(resolve, 5));
    else {
      tries++;
      // A failed retry is no failure of the test; the next round reads the status instead.
      await workspace.retry().catch(() => {});
    }
  }
  throw new Error(`Still ${workspace.status.pending} to save: ${workspace.status.error}`);
}

/**
 * undefined is in the list twice, so that an undisturbed edit is drawn more often than any single
 * fault.
 */
const trouble = fc.constantFrom(
  ...[
    undefined,
    undefined,
    { hangUp: 'before' },
    { hangUp: 'after' },
    { length: 'short' },
    { delay: 20 },
    { status: 503 },
  ],
);
/**
 * With `looks` a member fetches the current table before the edit; without it he edits the copy he
 * had, which may lack what others did since.
 */
const edit = fc.record({ who: fc.nat(2), row: fc.nat(2), isNew: fc.boolean(), looks: fc.boolean(), trouble });

test('three members lose nothing and store nothing twice, whatever the network does', async () => {
  await fc.assert(
    fc.asyncProperty(fc.array(edit, { minLength: 5, maxLength: 20, size: 'max' }), async (edits) => {
      const board = await newBoard();
      // Every third transaction is sent a second time behind the application's back.
      let sent = 0;
      // One counter for all three members: transactions 0, 3, 6 and so on go out twice. The
      // application sees only the second answer, and a failure of the first is dropped.
      const repeating =
        (member: TestMember): Api =>
        async (route, options) => {
          if (route.endsWith('/transaction') && sent++ % 3 === 0) await member(route, options).catch(() => {});
          return member(route, options);
        };
      const apps = members.map((member) => start(member, board, repeating(member)));
      const tables: StoredTable[] = [];
      for (const { workspace } of apps) tables.push((await workspace.current()).table!);
      // What has to be there in the end, such as "r1 Ana" with "4". Each member writes only the
      // field of his own name, so the last edit of a cell is clear and there are no conflicts to
      // decide.
      const wanted = new Map<string, string>();
      for (const [at, { who, row, isNew, looks, trouble }] of edits.entries()) {
        const { workspace } = apps[who]!;
        // The rule names the board but no member, so it can strike a transaction of any of the
        // three.
        if (trouble)
          await service.diagnose('rules', {
            ...{ method: 'POST', path: `/api/boards/${board}/tables/transaction` },
            effect: trouble as { delay: number },
          });
        if (looks) tables[who] = (await workspace.current()).table!;
        // If this copy is old, records that others added are missing from it. They must not be
        // taken for deleted when it is saved.
        const table = tables[who]!;
        if (isNew) table.rows.push({ id: `new-${at}`, values: {} });
        const record = isNew ? table.rows.at(-1)! : table.rows[row]!;
        record.values[names[who]!] = `${at}`;
        wanted.set(`${record.id} ${names[who]}`, `${at}`);
        // Only waits until the edit is kept, not for the service, so edits pile up as they do for
        // a fast user.
        await workspace.replace(table);
      }
      for (const { workspace } of apps) await saveAll(workspace);
      const states = await Promise.all(apps.map(({ workspace }) => workspace.current(true)));
      const [stored] = states.map(({ table }) => table!);
      // Names are left out, as nobody edits them here. The first edit writes "0", which as a text
      // isn't empty and so counts.
      const cells = stored!.rows.flatMap(({ id, values }) =>
        names.flatMap((name) => (values[name] ? [[`${id} ${name}`, values[name]] as const] : [])),
      );
      expect(new Map(cells)).toEqual(wanted);
      // The map above would hide a record that is stored twice under one id; the plain count shows
      // it.
      expect(cells.length).toBe(wanted.size);
      expect(new Set(states.map(({ table }) => canonicalTable(table!))).size).toBe(1);
      const operations = service.service.store.all('SELECT id FROM table_operations WHERE board = ?', board);
      // Making the table is the first operation and leaves the revision at 0, so five edits after
      // it give six operations and revision 5. A repeat that was applied again without a new
      // operation would break this.
      expect(states[0]!.revision).toBe(operations.length - 1);
    }),
    { numRuns: 8 },
  );
});

test('two who write the same cell are asked, with both values, and everything else of theirs is there', async () => {
  const board = await newBoard();
  const [ana, ben] = members.map((member) => start(member, board).workspace);
  // Taken before Ana types, so Ben's edit below starts from a table without her values.
  const mine = (await ben!.current()).table!;
  await type(ana!, 'Name', 'Hers');
  await type(ana!, 'Ana', 'yes');
  // Name clashes with hers, while Ben is a field that she didn't touch and has to go through
  // without a question.
  Object.assign(mine.rows[0]!.values, { Name: 'His', Ben: 'yes' });
  expect(await (await ben!.replace(mine)).completion).toBe(false);
  // Trying again without a choice doesn't settle the conflict.
  expect(await ben!.retry()).toBe(false);
  expect(ben!.status).toMatchObject({
    error: 'Review 1 conflicting table value(s) before retrying.',
    conflicts: [{ path: 'rows / r1 / values / Name', server: 'Hers', mine: 'His', tableId: 'plan' }],
  });
  // The choice is for his value, so hers is replaced in the clashing cell only.
  expect(await ben!.retry('mine')).toBe(true);
  expect((await ana!.current(true)).table!.rows[0]!.values).toEqual({ Name: 'His', Ana: 'yes', Ben: 'yes' });
  // Each takes back only what is his.
  await ana!.undo();
  expect((await ben!.current(true)).table!.rows[0]!.values).toEqual({ Name: 'His', Ben: 'yes' });
  // Next would be her Name, but Ben's value stands there now, and undoing it would overwrite his.
  await expect(ana!.undo()).rejects.toThrow('This change overlaps newer edits.');
});

test('whoever has something to decide, or may only look now, sees what others do meanwhile', async () => {
  const board = await newBoard();
  const [ana, ben] = members.map((member) => start(member, board).workspace);
  const mine = (await ben!.current()).table!;
  await type(ana!, 'Name', 'Hers');
  mine.rows[0]!.values['Name'] = 'His';
  expect(await (await ben!.replace(mine)).completion).toBe(false);
  // The retry fails each time because the conflict is undecided, yet it brings Ana's new text and
  // leaves his own value in view.
  for (const text of ['on', 'and on']) {
    await type(ana!, 'Cem', text);
    expect(await ben!.retry()).toBe(false);
    expect((await ben!.current()).table!.rows[0]!.values).toEqual({ Name: 'His', Cem: text });
    expect(ben!.status.conflicts).toMatchObject([{ server: 'Hers', mine: 'His' }]);
  }
  const { store } = service.service;
  const row = store.get<never>('SELECT * FROM boards WHERE id = ?', board)!;
  // As a viewer he can't store his choice, but what Ana types next must still reach him.
  setRole(service.service, row, members[1]!.id, 'viewer');
  await type(ana!, 'Ana', 'still');
  expect(await ben!.retry('mine')).toBe(false);
  expect((await ben!.current()).table!.rows[0]!.values).toEqual({ Name: 'His', Cem: 'and on', Ana: 'still' });
  setRole(service.service, row, members[1]!.id, 'editor');
  // The array awaits its parts in order: being an editor again doesn't decide the conflict, the
  // choice after it does.
  expect([await ben!.retry(), await ben!.retry('mine')]).toEqual([false, true]);
  expect((await ana!.current(true)).table!.rows[0]!.values).toEqual({ Name: 'His', Cem: 'and on', Ana: 'still' });
});

test('of two who add the last record that has room, the slower one is told so', async () => {
  const board = await newBoard();
  const [ana, ben] = members.map((member) => start(member, board).workspace);
  const add = async (workspace: TableWorkspace, count: number): Promise<boolean> => {
    const { table } = await workspace.current();
    for (let i = 0; i < count; i++) table!.rows.push({ id: crypto.randomUUID(), values: { Name: 'New' } });
    return (await workspace.replace(table!)).completion;
  };
  // The table has three records already, so with a limit of 1,000 this adds 996 and leaves room
  // for exactly one.
  await add(ana!, rowLimit - 4);
  await ben!.current(true);
  // One after the other: Ana takes the last place, then Ben is refused.
  expect([await add(ana!, 1), await add(ben!, 1)]).toEqual([true, false]);
  // It is told as a reason and not as an error, so there is nothing to retry.
  expect([ben!.status.error, ben!.reason]).toEqual(['', 'This table already has 1,000 records.']);
});

test('an application that is killed offers unsent edits again, in order and once', async () => {
  const board = await newBoard();
  const [ana] = members;
  const path = `/api/boards/${board}/tables/transaction`;
  const first = start(ana!, board);
  // The service has this one, but nobody heard of it.
  await service.diagnose('rules', { method: 'POST', path, count: 4, effect: { hangUp: 'after' } });
  await type(first.workspace, 'Ana', 'one');
  // Not awaited, since it won't complete before the application is killed.
  void type(first.workspace, 'Ana', 'two');
  await soon(() => expect(first.workspace.status.pending).toBe(2));
  // Has to come before the kill, so that both edits are in the drafts and can be found again.
  await first.workspace.persist();
  first.kill();
  const { workspace } = start(ana!, board);
  expect((await workspace.current()).table!.rows[0]!.values['Ana']).toBe('two');
  expect(workspace.status.error).toBe('Recovered unsaved table changes. Retry to reconcile them with storage.');
  await saveAll(workspace);
  // The first transaction on this path made the table in newBoard.
  const sent = (await service.requests()).filter((each) => each.path === path).slice(1);
  const bodies = sent.map(({ body }) => JSON.parse(body));
  // Four times "one" was stored or repeated without an answer being heard. The new application
  // sends it a fifth time, and only then "two".
  expect(bodies.map(({ operations }) => operations[0].table.rows[0].values.Ana)).toEqual([
    ...Array(4).fill('one'),
    'one',
    'two',
  ]);
  // Six requests but two bodies: a repeat is the same text to the letter, also after the restart.
  expect(new Set(sent.map(({ body }) => body)).size).toBe(2);
  // Making the table gave 0, "one" 1 and "two" 2; the repeats added nothing.
  expect((await workspace.current(true)).revision).toBe(2);
  const again = start(ana!, board).workspace;
  await again.current();
  expect(again.status).toMatchObject({ pending: 0, error: '' });
  // What can be undone outlives the application: a third start takes back "two".
  expect([await again.undo(), (await again.current()).table!.rows[0]!.values['Ana']]).toEqual([true, 'one']);
});

/** The service's tables of the board as they are now; the answer brings them back, as a restored copy of its folder does. */
function copyOf(board: string): () => void {
  const { store } = service.service;
  const kept = ['table_lists', 'project_tables', 'table_operations'].map(
    (name) => [name, store.all<object>(`SELECT * FROM ${name} WHERE board = ?`, board)] as const,
  );
  return () =>
    store.write(() => {
      // Emptied in the reverse of the order in which they are filled, so that a list named later
      // may refer to one named earlier.
      for (const [name] of kept.toReversed()) store.run(`DELETE FROM ${name} WHERE board = ?`, board);
      for (const [name, rows] of kept)
        for (const row of rows) {
          const values = Object.values(row);
          // The placeholders join with commas when the array becomes text: three columns give
          // `VALUES (?,?,?)`. No columns are named, so the values must keep the order of `SELECT
          // *`.
          store.run(`INSERT INTO ${name} VALUES (${values.map(() => '?')})`, ...values);
        }
    });
}

test.each(['looks', 'has written already', 'comes after another edit'])(
  'when the service goes back to an older copy, whoever %s gets the tables that he knew, once',
  async (way) => {
    const board = await newBoard();
    const [ana, ben] = members;
    // Part of the copy made next, so it has to survive the return to it.
    await type(start(ana!, board).workspace, 'Ana', 'kept');
    const restore = copyOf(board);
    const copies: LocalTables[][] = [];
    // The callback uses `known` itself, which works because it runs only after the constructor is
    // done. It takes the copy and adds it to the list.
    const known: KnownTables = new KnownTables(async (id) => copies.push(known.take(id)));
    const { workspace } = start(ana!, board, ana!, known);
    const { table } = await workspace.current();
    table!.columns.push({ id: 'who', name: 'Who', type: 'person' });
    // This record is stored after the copy was made, so it is what the service loses.
    table!.rows.push({ id: 'new', values: { Name: 'Lost', who: ben!.id } });
    expect(await (await workspace.replace(table!)).completion).toBe(true);
    await workspace.refresh();
    // A service that only moves forward must not lead to a copy.
    expect(copies).toEqual([]);
    restore();
    if (way === 'has written already') await type(workspace, 'Cem', 'mine');
    // The revision alone wouldn't show this case: the application knew 2, the older copy has 1,
    // and two edits by Ben bring it to 3.
    if (way === 'comes after another edit')
      for (const text of ['1', '2']) await type(start(ben!, board).workspace, 'Ben', text);
    await workspace.refresh();
    // The board shows what the service has now, without the lost record.
    expect((await workspace.current()).table!.rows.map(({ id }) => id)).toEqual(['r1', 'r2', 'r3']);
    await workspace.refresh();
    // The refresh in between must not make a second copy of the same loss.
    expect(copies).toHaveLength(1);
    const [[store]] = copies as [[LocalTables]];
    // The service's table has the id of a member in this field, the copy has his name.
    expect(validateLocalTables(store).tables[0]!.table.rows.at(-1)!.values).toEqual({ Name: 'Lost', who: 'Ben' });
    expect(await type(workspace, 'Name', 'On')).toBe(true);
  },
);
