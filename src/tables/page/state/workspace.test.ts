/*
 * Plays edits, undos, conflicts and failures through a workspace, and compares what it reports
 * with what the service really holds. A PlayedService stands for the online side and a
 * TestComputer for the journal and settings of one machine. Two workspaces on one service are two
 * members at work; a second workspace on the same computer is a restart. Refusals are queued
 * before the edit that is to meet them, since each answers a coming request. Results are read from
 * three places: the completion of an edit, the status of the workspace, and the tables and
 * outcomes of the service.
 */
import { expect, test, vi } from 'vitest';
import { tableOf } from '../../../../tests/example-table.ts';
import { type Network, PlayedService, TestComputer } from '../../../../tests/played-service.ts';
import type { StoredTable, TableAccess } from '../../changes/requests.ts';
import type { Value } from '../../table.ts';
import type { WorkspaceOptions } from './workspace.ts';

/**
 * Made anew by each call, because tests write into the rows. The rows go by r1 with Cost 1 and r2
 * with Cost 2, and many expectations below count on these numbers.
 */
const plan = () => tableOf('plan', { Name: 'text', Cost: 'number' }, ['A', 1], ['B', 2]) as StoredTable;
/**
 * Its one record links to both rows of plan, so deleting plan clears two links.
 */
const crew = () =>
  tableOf('crew', { Name: 'text', Shots: { type: 'record', targetTable: 'plan' } }, [
    'Ana',
    ['r1', 'r2'],
  ]) as StoredTable;

type Options = Partial<WorkspaceOptions> & { access?: TableAccess; computer?: TestComputer };

/**
 * Without a computer each call gets a new one, with nothing kept from earlier. Pass the computer
 * of another workspace to start again on what that one left behind.
 */
async function open(service: PlayedService, { access, computer = new TestComputer(), ...options }: Options = {}) {
  const { workspace } = computer.start(service.asks('ana', [], access), options);
  const read = async (id = 'plan') => (await workspace.load(id)).table!;
  return {
    workspace,
    computer,
    read,
    /** Types into one cell, and answers whether that was stored. */
    async type(row: number, field: string, value: Value): Promise<boolean> {
      // Reads first, so the edit starts from what the workspace shows now, its own unsent changes
      // included. A refusal on the spot rejects this promise; one that comes while sending makes
      // it answer false.
      const table = await read();
      table.rows[row]!.values[field] = value;
      return (await workspace.replace(table)).completion;
    },
    /** The names of the tables in their order. */
    tables: () => service.kept.tables.map(({ table }) => table.name).join(' '),
  };
}

/**
 * Asks the service and not the workspace, so an edit that is only pending does not show here.
 * Undefined when the table is gone.
 */
const cost = (service: PlayedService, row = 0) => service.table('plan')?.rows[row]?.values['Cost'];

test('what storage refuses for good is set aside with the user’s own words, and stands in nobody’s way', async () => {
  const service = new PlayedService(plan());
  const { workspace, type, computer } = await open(service);
  service.refusals.push(413);
  // One 413 is not the end: the same change is sent a second time and stored, which the two
  // outcomes show.
  expect([await type(0, 'Cost', 5), service.outcomes]).toEqual([true, ['413', 'stored']]);
  // Two refusals in a row use up the repeat as well. The edit to 6 is then answered with false and
  // listed as unfit, and pending falls to 0, so the next edit gets through while the first cell
  // keeps its 5.
  service.refusals.push(413, 413);
  expect(await type(0, 'Cost', 6)).toBe(false);
  const unfit = [{ place: 'plan / A / Cost', words: '6', reason: 'Refused.' }];
  expect(workspace.status).toMatchObject({ pending: 0, error: '', saving: false, unfit });
  expect([await type(1, 'Cost', 7), cost(service), cost(service, 1)]).toEqual([true, 5, 7]);
  // The same computer with a new workspace: the list of unfit changes has to come from what was
  // kept there, and it stays until it is dropped.
  const again = (await open(service, { computer })).workspace;
  await again.open();
  expect(again.status.unfit).toEqual(unfit);
  await again.drop(again.status.unfit);
  expect(again.status.unfit).toEqual([]);
});

test('when sending stops, everybody who waits hears it, and a viewer by now keeps what he has written', async () => {
  const service = new PlayedService(plan());
  const { workspace, type } = await open(service);
  service.refusals.push(500);
  // Only one refusal is queued, yet both edits are answered. Without that, whoever waits for the
  // second would wait for as long as nobody retries.
  expect(await Promise.all([type(0, 'Cost', 5), type(1, 'Cost', 6)])).toEqual([false, false]);
  service.access.set('ana', 'viewer');
  expect(await workspace.retry()).toBe(false);
  expect(workspace.status).toMatchObject({ error: 'This board is view only.', unfit: [] });
  // Lost access is no reason to set changes aside: both stay pending and unfit stays empty, while
  // the service still has the 1 from the start. They go out once the access is back.
  expect([workspace.status.pending, workspace.isCutOff, cost(service)]).toEqual([2, true, 1]);
  service.access.set('ana', 'editor');
  await workspace.retry();
  // Asked repeatedly until it holds, as the answer of retry is not checked here and two changes
  // have to arrive.
  await vi.waitFor(() => expect([cost(service), cost(service, 1)]).toEqual([5, 6]));
});

test('whoever is slower than all others is told so, and tried again without being asked', async () => {
  const service = new PlayedService(plan());
  const { workspace, type } = await open(service);
  // A 409 says that somebody else was faster. After six of them the edit is answered with false
  // but stays pending, and the workspace counts as cut off until a retry gets through.
  service.refusals.push(...Array.from({ length: 6 }, () => 409));
  expect([await type(0, 'Cost', 5), workspace.isCutOff, workspace.status.pending]).toEqual([false, true, 1]);
  expect([await workspace.retry(), cost(service), workspace.isCutOff]).toEqual([true, 5, false]);
});

test('whoever waits for a change hears of it, also when it was sent while it was being written down', async () => {
  const service = new PlayedService(plan());
  const { workspace, read, computer } = await open(service);
  for (let round = 0; round < 30; round++) {
    // Spreads the pauses of the journal without chance, so a failure can be repeated. Round 0
    // gives 0, 1, 2, 3 and so on, round 1 gives 3, 0, 1, 2: each round slows other writes than the
    // one before.
    computer.pauses = Array.from({ length: 12 }, (_, write) => (round * 7 + write * 5) % 4);
    const stored: Promise<boolean>[] = [];
    for (const cost of [5, 6, 7, 8]) {
      const table = await read();
      table.rows[0]!.values['Cost'] = cost;
      // Waits until the edit is taken, but not until it is stored, so the four overlap. Completion
      // comes inside an object because awaiting replace would otherwise wait for it too.
      stored.push((await workspace.replace(table)).completion);
    }
    // Each of the four has its own answer, also when it was sent together with others. A lost one
    // would leave this waiting until the test times out.
    expect(await Promise.all(stored)).toEqual([true, true, true, true]);
  }
});

test('a change that the journal could not take is told, kept and sent later', async () => {
  const service = new PlayedService(plan());
  const { workspace, computer, type } = await open(service);
  // Stored while the disk still works, so that 5 is what the service must keep while the journal
  // fails.
  await type(0, 'Cost', 5);
  computer.failure = 'The disk is full.';
  expect(await type(0, 'Cost', 6)).toBe(false);
  const message = 'Local table draft could not be saved: The disk is full. Keep the app open and export the draft.';
  expect(workspace.status).toMatchObject({ pending: 1, error: message });
  // Retry writes to the journal before it sends. As long as that fails it rejects, and the service
  // keeps its 5: nothing is sent that would be lost in a crash.
  await expect(workspace.retry()).rejects.toThrow('The disk is full.');
  expect([workspace.status.error, cost(service)]).toEqual(['The disk is full.', 5]);
  computer.failure = '';
  expect([await workspace.retry(), cost(service), workspace.status.error]).toEqual([true, 6, '']);
});

test('what was not stored is offered again after a crash, in order and once', async () => {
  const service = new PlayedService(plan());
  const first = await open(service);
  // Stops the first edit; the second then waits behind it. Both are only in the journal when the
  // next workspace starts on the same computer.
  service.refusals.push(500);
  await first.type(0, 'Cost', 5);
  await first.type(0, 'Cost', 6);
  const { workspace, read } = await open(service, { computer: first.computer });
  // The recovered edits are shown at once, but not sent before somebody retries: the table says 6
  // and the service still 1.
  expect((await read()).rows[0]!.values['Cost']).toBe(6);
  const message = 'Recovered unsaved table changes. Retry to reconcile them with storage.';
  expect([workspace.status.error, cost(service)]).toEqual([message, 1]);
  await workspace.retry();
  await vi.waitFor(() => expect(workspace.status.pending).toBe(0));
  // Three outcomes in all: the refusal from before the crash, then each edit once. The undo that
  // follows goes back to 5 and not to 1, so the two are still separate steps.
  expect([cost(service), service.outcomes]).toEqual([6, ['500', 'stored', 'stored']]);
  await workspace.undo();
  expect(cost(service)).toBe(5);
});

test('drafts of an earlier version are taken over, with the steps that can be undone', async () => {
  const service = new PlayedService(plan());
  // Four states of one table, each with the next cost: 0 to 1 is in the history, 1 to 5 and 5 to 6
  // are still pending. The service starts at 1, where the history ends.
  const versions = [0, 1, 5, 6].map((cost) => {
    const table = plan();
    table.rows[0]!.values['Cost'] = cost;
    return table;
  });
  const [older, stored, first, second] = versions;
  const order = { beforeOrder: ['plan'], afterOrder: ['plan'] };
  // A pending change as the journal of version 2 holds it, with whole tables before and after.
  const job = (id: string, before: unknown, after: unknown) => ({
    ...{ id, changes: { plan: after }, before: { plan: before }, baseRevisions: { plan: 0 }, beforeOrder: ['plan'] },
    ...{ record: true, historyMove: null, verifiedHistory: false, payload: null },
  });
  // The second step of the history touches only a setting of this computer and no table. It has to
  // be taken over in its place among the others.
  const journal = {
    ...{ version: 2, boardId: 'b', accountId: 'ana', activeId: 'plan', future: [] },
    history: [
      { before: { plan: older }, after: { plan: stored }, ...order },
      { before: {}, after: {}, local: { key: 'table-view:b:plan', before: null, after: '{}', viewOnly: true } },
    ],
    pending: [job('j1', stored, first), job('j2', first, second)],
  };
  const computer = new TestComputer();
  computer.settings.setItem('table-view:b:plan', '{}');
  computer.texts.set('earlier', JSON.stringify(journal));
  const { workspace, read } = await open(service, { computer });
  expect([(await read()).rows[0]!.values['Cost'], cost(service)]).toEqual([6, 1]);
  expect(workspace.status.error).toContain('Recovered unsaved table changes.');
  await workspace.retry();
  await vi.waitFor(() => expect([cost(service), workspace.status.saving]).toEqual([6, false]));
  // The earlier text goes away once it is taken over, else the next start would find the same
  // changes again. No 409 means that they fitted what was stored.
  expect([service.outcomes.includes('409'), computer.texts.has('earlier')]).toEqual([false, false]);
  const costs = [];
  while (workspace.canUndo) costs.push((await workspace.undo()) && cost(service));
  // Four steps back from 6: to 5, to 1, then the step of the setting, which leaves the cost at 1,
  // and last to 0. An undo that fails would put false in this list.
  expect([costs, computer.settings.getItem('table-view:b:plan')]).toEqual([[5, 1, 1, 0], null]);

  // Those of another board are kept as they are.
  const foreign = JSON.stringify({ ...journal, boardId: 'c' });
  // The workspace is that of board b, so a journal of board c must neither be applied nor
  // overwritten. The edit is answered with false, and the text is still there, under whatever key.
  const other = new TestComputer();
  other.texts.set('earlier', foreign);
  vi.spyOn(console, 'error').mockImplementationOnce(() => {});
  expect(await (await open(service, { computer: other })).type(0, 'Cost', 3)).toBe(false);
  expect([...other.texts.values()]).toContain(foreign);
});

test('tables are created, ordered and deleted, and all of that can be undone', async () => {
  const service = new PlayedService(plan(), crew());
  const impacts: string[] = [];
  let isWanted = false;
  // Asked before a table is deleted, with the number of links that this would clear. The answer is
  // changed halfway through the test, first no, then yes.
  const confirmImpact: WorkspaceOptions['confirmImpact'] = ({ tableId, clearedLinks }) => {
    impacts.push(`${tableId} ${clearedLinks}`);
    return isWanted;
  };
  const { workspace, tables } = await open(service, { confirmImpact });
  expect((await workspace.create('New'))?.table?.name).toBe('New');
  await workspace.reorder(['crew', 'plan', service.kept.tables[2]!.table.id]);
  expect(tables()).toBe('crew plan New');
  // A no leaves everything as it is and is answered with false. The next try asks again, which is
  // why impacts has the same entry twice.
  expect(await workspace.remove('plan')).toBe(false);
  isWanted = true;
  expect(await workspace.remove('plan')).toBe(true);
  expect([tables(), service.table('crew')!.rows[0]!.values['Shots'], impacts]).toEqual([
    'crew New',
    [],
    ['plan 2', 'plan 2'],
  ]);
  const undone = [];
  // The undo comes first within each entry, so the names beside it are those after that step.
  // Steps go back in reverse: the deletion, the order, the creation.
  while (workspace.canUndo) undone.push([await workspace.undo(), tables()]);
  expect(undone).toEqual([
    [true, 'crew plan New'],
    [true, 'plan crew New'],
    [true, 'plan crew'],
  ]);
  // Undoing the deletion also brings back what it cleared in the other table, not only the deleted
  // one.
  expect(service.table('crew')!.rows[0]!.values['Shots']).toEqual(['r1', 'r2']);
  while (workspace.canRedo) await workspace.redo();
  expect(tables()).toBe('crew New');
});

test('a table is created once, however often that is tried', async () => {
  const service = new PlayedService(plan());
  const { workspace, tables } = await open(service);
  service.refusals.push(503);
  // Both tries name the same key, 'new', and neither gets through. The key makes them one
  // creation: after the retry the service has one more table, not two, and it goes by the later
  // name.
  const tries = [await workspace.create('New', 'new'), await workspace.create('Newer', 'new')];
  expect(tries).toEqual([undefined, undefined]);
  await workspace.retry();
  expect((await workspace.create('Newer', 'new'))?.table?.name).toBe('Newer');
  expect(tables()).toBe('plan Newer');
});

test('what a local board could not store goes to the team board that it becomes', async () => {
  const before = new PlayedService(plan());
  const local = await open(before);
  before.refusals.push(500);
  // Refused, so the 7 is in the local workspace alone and the old service still has 1.
  await local.type(0, 'Cost', 7);
  const service = new PlayedService(plan());
  const { workspace } = await open(service, { access: 'owner' });
  // The two workspaces share neither service nor computer. The checkpoint is the only way by which
  // the 7 can get here.
  await workspace.adopt(local.workspace.checkpoint);
  await vi.waitFor(() => expect(cost(service)).toBe(7));
});

test('a batch is stored whole or not at all', async () => {
  const service = new PlayedService(plan());
  const { workspace, tables } = await open(service);
  const batch = (pay: number) => ({
    tables: [
      {
        key: 'crew',
        name: 'Crew',
        columns: [
          { key: 'pay', name: 'Pay', type: 'number' },
          { key: 'shots', name: 'Shots', type: 'record', config: { targetTable: 'plan' } },
        ],
        rows: [{ key: 'ana', values: { Name: 'Ana', Pay: pay } }],
      },
    ],
  });
  // Two again, for the first sending and its repeat. The refused batch must leave no table behind,
  // so only one Crew is found after the second.
  service.refusals.push(400, 400);
  await expect(workspace.createBatch(batch(1))).rejects.toThrow('Refused.');
  const { aliases, recordCount, tables: created } = await workspace.createBatch(batch(2));
  // Three columns although the batch names two: the Name that its row fills in is there without
  // being listed.
  expect([recordCount, created[0]!.columnCount, tables()]).toEqual([1, 3, 'plan Crew']);
  const record = service.table(aliases.tables['@crew']!)!.rows[0]!;
  expect([record.id, record.values[aliases.columns['@crew.pay']!]]).toEqual([aliases.records['@crew.ana'], 2]);
  // The whole batch is one step to undo.
  expect([await workspace.undo(), tables()]).toEqual([true, 'plan']);
  await expect(workspace.createBatch({ tables: [] })).rejects.toThrow('Batch needs 1–8 new tables');
});

test('nobody waits for ever when the table has gone meanwhile', async () => {
  const service = new PlayedService(plan(), crew());
  const { workspace, type, read } = await open(service);
  const other = await open(service);
  // Loads the table before the other member deletes it, so the edit below starts from one that the
  // service no longer has.
  await read();
  await other.workspace.remove('plan');
  expect(await type(0, 'Cost', 5)).toBe(false);
  expect(await workspace.retry()).toBe(false);
  // An empty path stands for the table as a whole. Retrying alone cannot settle this, so the
  // conflict stays until the change is discarded, and then the table that is left becomes the
  // active one.
  expect(workspace.status.conflicts).toMatchObject([{ path: '', tableId: 'plan', mine: { id: 'plan' } }]);
  await workspace.discard();
  expect(workspace.status).toMatchObject({ pending: 0, error: '', conflicts: [], activeId: 'crew' });
});

test('whoever writes what is stored into a conflicting cell keeps the rest of what he did', async () => {
  const service = new PlayedService(plan());
  const [mine, other] = [await open(service), await open(service)];
  // Both have to start from the same state: read only after the other's edit, the cell would
  // already say 7 and there would be no conflict.
  await mine.read();
  await other.type(0, 'Cost', 7);
  expect(await mine.type(0, 'Cost', 5)).toBe(false);
  await mine.type(1, 'Cost', 6);
  expect(mine.workspace.status.conflicts).toMatchObject([{ path: 'rows / r1 / values / Cost', server: 7, mine: 5 }]);
  // Typing the stored value makes both sides equal, so the conflict is gone without a choice
  // between them. The 6 in the other row was held up by it and now goes out.
  await mine.type(0, 'Cost', 7);
  await mine.workspace.retry();
  expect(mine.workspace.status).toMatchObject({ pending: 0, error: '' });
  expect([cost(service), cost(service, 1)]).toEqual([7, 6]);
});

test('whoever changes what others delete or change can leave it to them, once he has seen it', async () => {
  const service = new PlayedService(plan());
  const [mine, other] = [await open(service), await open(service)];
  const { workspace } = mine;
  await mine.read();
  const table = await other.read();
  // Leaves out r2, the very record that the other member is about to change.
  await other.workspace.replace({ ...table, rows: table.rows.slice(0, 1) });
  expect(await mine.type(1, 'Cost', 6)).toBe(false);
  const seen = workspace.status.conflicts;
  expect(seen).toMatchObject([{ path: 'rows / r2', mine: { values: { Cost: 6 } } }]);
  await other.type(0, 'Cost', 7);
  await mine.type(0, 'Cost', 5);
  // The list says which conflicts the user has seen. The one in r1 came up after that, so nothing
  // is given up yet: the answer is false, and both are now shown.
  expect(await workspace.retry('theirs', seen)).toBe(false);
  expect(workspace.status.conflicts.map(({ path }) => path)).toEqual(['rows / r2', 'rows / r1 / values / Cost']);
  // Without a list the choice holds for all conflicts. r2 stays deleted and r1 keeps the 7, so one
  // record is left.
  expect(await workspace.retry('theirs')).toBe(true);
  expect(workspace.status).toMatchObject({ pending: 0, error: '', conflicts: [] });
  expect((await mine.read()).rows.map(({ values }) => values['Cost'])).toEqual([7]);

  await other.workspace.remove('plan');
  expect(await mine.type(0, 'Cost', 8)).toBe(false);
  expect(await workspace.retry('theirs')).toBe(true);
  // Taking theirs also works for a deleted table. It was the only one, so afterwards there is no
  // table to show.
  expect([workspace.status.pending, (await workspace.current()).table]).toEqual([0, null]);
});

test('whoever prefers his own values writes over none that he was not shown', async () => {
  const service = new PlayedService(plan());
  const [mine, other] = [await open(service), await open(service)];
  const { workspace } = mine;
  await mine.read();
  await other.type(0, 'Cost', 7);
  expect(await mine.type(0, 'Cost', 5)).toBe(false);
  await mine.type(1, 'Cost', 6);
  // Taken while the service has 7. The status may change with each try, so the test holds on to
  // what the user saw at this moment.
  const shown = workspace.status.conflicts;
  await other.type(0, 'Cost', 8);
  // The conflict was seen with 7, but by now the service has 8. The 5 must not replace a value
  // that nobody was shown, so this try only brings the conflict up to date.
  expect([await workspace.retry('mine', shown), cost(service)]).toEqual([false, 8]);
  const seen = workspace.status.conflicts;
  expect(seen).toMatchObject([{ server: 8, mine: 5 }]);
  await other.type(1, 'Cost', 9);
  // One unseen conflict holds back all: even the first cell, whose 8 was shown, is not written.
  // Only the next try, without a list, stores both 5 and 6.
  expect([await workspace.retry('mine', seen), cost(service), cost(service, 1)]).toEqual([false, 8, 9]);
  expect(workspace.status.conflicts).toMatchObject([{ server: 8 }, { server: 9, mine: 6 }]);
  expect([await workspace.retry('mine'), cost(service), cost(service, 1)]).toEqual([true, 5, 6]);
});

test('what waits behind a change on its way goes as one, and is taken back one by one', async () => {
  const service = new PlayedService(plan());
  // Started without open, because the test itself has to decide when each request arrives.
  const network: Network = [];
  const { workspace } = new TestComputer().start(service.asks('ana', network));
  const other = await open(service);
  const table = (await workspace.current()).table!;
  // Lets one waiting request through per turn. The pause gives the workspace time to react and to
  // send the next one, so the loop ends only when nothing is being saved.
  const pass = async (): Promise<void> => {
    while (workspace.status.saving) {
      network.shift()?.('deliver');
      await new Promise((done) => setImmediate(done));
    }
  };
  // The second time another member writes to the same table in between, so the waiting edits have
  // to be joined with his.
  for (const isMixed of [false, true]) {
    service.outcomes.length = 0;
    const saved = [];
    for (const cost of [5, 6, 7, 8]) {
      service.isSlow = true;
      table.rows[0]!.values['Cost'] = cost;
      saved.push((await workspace.replace(table)).completion);
    }
    service.isSlow = false;
    // Done while the service is not slow: nothing here would deliver the requests of this other
    // workspace.
    if (isMixed) await other.type(1, 'Cost', 9);
    service.isSlow = true;
    await pass();
    service.isSlow = false;
    expect(await Promise.all(saved)).toEqual([true, true, true, true]);
    // Without the other member, the 5 is on its way when 6, 7 and 8 arrive, and these go as one:
    // two are stored for four edits. Undo still goes back through each of them, to 7, 6, 5 and 1.
    expect([cost(service), service.outcomes.filter((outcome) => outcome === 'stored').length]).toEqual([8, 2]);
    const costs = [];
    while (workspace.canUndo) costs.push((await workspace.undo()) && cost(service));
    expect(costs).toEqual([7, 6, 5, 1]);
    // The undos have moved the table on, while this object still holds the last edit. The next
    // round has to start from the present state.
    Object.assign(table, (await workspace.current()).table);
  }
  expect(cost(service, 1)).toBe(9);
});

test('an undo shows the table that it changes', async () => {
  const service = new PlayedService(plan(), crew());
  const { workspace, type } = await open(service);
  await type(0, 'Cost', 5);
  await workspace.select('crew');
  const table = (await workspace.current()).table!;
  table.rows[0]!.values['Name'] = 'Ben';
  await (await workspace.replace(table)).completion;
  // Changes the order but no single table. Its undo leaves the active table as it is, which is the
  // first 'crew' in the list below; the other two follow from the edits.
  await workspace.reorder(['crew', 'plan']);
  const seen = [];
  while (workspace.canUndo) seen.push([await workspace.undo(), workspace.status.activeId]);
  expect(seen.map(([, id]) => id)).toEqual(['crew', 'crew', 'plan']);
  // Redo goes forward in the order of the edits, so plan comes first although crew was shown last.
  await workspace.redo();
  expect(workspace.status.activeId).toBe('plan');
  await workspace.redo();
  expect((await workspace.current()).tableId).toBe('crew');
});

test('a change that says nothing new is not sent', async () => {
  const service = new PlayedService(plan());
  const { workspace, read, type } = await open(service);
  expect(await type(0, 'Cost', 1)).toBe(true);
  const table = await read();
  // The same values with their fields in another order. Tables are compared by what they say, so
  // this is no change either.
  table.rows[0]!.values = { Cost: 1, Name: 'A' };
  expect(await (await workspace.replace(table)).completion).toBe(true);
  expect(service.outcomes).toEqual([]);
});

test('each member does what his access allows', async () => {
  const service = new PlayedService(plan(), crew());
  // Each case gets its own workspace, and the refusal has to come as a rejection at once. That
  // differs from access that is lost later, where changes already made stay pending.
  const cases: [TableAccess, (member: Awaited<ReturnType<typeof open>>) => Promise<unknown>, string][] = [
    ['viewer', ({ type }) => type(0, 'Cost', 5), 'This board is view only.'],
    ['assigned', ({ type }) => type(0, 'Cost', 5), 'Assigned-work access needs an owner-configured work policy'],
    ['assigned', ({ workspace }) => workspace.reorder(['crew', 'plan']), 'Assigned-work access cannot reorder tables.'],
    [
      'viewer',
      ({ workspace }) => workspace.changeSettings(new Map([['quillfen-table-templates:ana', '[]']])),
      'Template management requires Editor or owner access.',
    ],
  ];
  for (const [access, act, refusal] of cases)
    await expect(act(await open(service, { access }))).rejects.toThrow(refusal);
  // Nothing was even tried at the service: the workspace refuses by itself.
  expect(service.outcomes).toEqual([]);
});

test('records can only be linked if they exist, but links that broke since stand in nobody’s way', async () => {
  const service = new PlayedService(plan(), crew());
  const { workspace, read } = await open(service);
  const link = async (...ids: string[]) => {
    const table = await read('crew');
    table.rows[0]!.values['Shots'] = ids;
    return (await workspace.replace(table)).completion;
  };
  // One good link does not excuse the other: r1 exists, r9 does not, and the whole edit is
  // refused.
  await expect(link('r1', 'r9')).rejects.toThrow(
    'crew / Shots.values: Record r9 is unavailable in plan. Inspect current record IDs.',
  );
  // Takes r2 away in the service itself, without any workspace having a part in it. crew already
  // linked to it, so the edit that keeps this link is not a new mistake and is stored.
  service.kept.tables[0]!.table.rows.pop();
  expect(await link('r2')).toBe(true);
});

test('settings of this computer are changed whole, and undone unless somebody changed them since', async () => {
  const service = new PlayedService(plan());
  const { workspace, computer } = await open(service, { access: 'viewer' });
  const { settings } = computer;
  // The keys are built as in view.ts, from the board and the table. Both belong to one action and
  // have to change and go back together.
  const [view, active] = ['table-view:b:plan', 'table-active-view:b:plan'];
  const change = (query: string) =>
    workspace.changeSettings(
      new Map([
        [active, 'v1'],
        [view, JSON.stringify({ query })],
      ]),
      true,
    );
  await change('river');
  // The same view, written in another way.
  settings.setItem(view, '{"hidden":[],"query":"river"}');
  // The text differs from what was written, but says the same, since an empty hidden is the usual.
  // So the undo goes ahead and removes both keys, which had no value before.
  expect([await workspace.undo(), settings.getItem(view), settings.getItem(active)]).toEqual([true, null, null]);
  await workspace.redo();
  // This time the query itself is another, so an undo would wipe out somebody's later choice. It
  // is refused instead.
  settings.setItem(view, '{"query":"sea"}');
  await expect(workspace.undo()).rejects.toThrow('These settings changed since this action.');
  await expect(workspace.changeSettings(new Map([['theme', 'dark']]), true)).rejects.toThrow(
    'Settings do not belong to this account and board.',
  );
  vi.spyOn(settings, 'setItem').mockImplementation((key) => {
    if (key === view) throw new Error('Full.');
  });
  settings.removeItem(active);
  await expect(change('lake')).rejects.toThrow('Full.');
  expect([settings.getItem(active), settings.getItem(view)]).toEqual([null, '{"query":"sea"}']);
});

test('a table is read again once somebody has changed it or one that it reads, and not before', async () => {
  const service = new PlayedService(plan(), crew());
  const other = await open(service);
  const ask = service.asks('ben');
  let reads = 0;
  // Counts the requests for a table and passes all of them on unchanged.
  const counting = ((action, ...data) => {
    if (action === 'tables-get') reads++;
    return ask(action, ...data);
  }) as typeof ask;
  const { workspace } = new TestComputer().start(counting);
  // Refreshing comes first, as that is how the workspace learns of changes. The count is taken
  // after loading, so a read that this look caused is in it.
  const look = async () => {
    await workspace.refresh();
    const { relatedTables } = await workspace.load('crew');
    return [reads, relatedTables['plan']!.rows[0]!.values['Cost']];
  };
  // The first look reads once and gets plan along with crew. The second finds nothing changed and
  // leaves the count at 1.
  expect([await look(), await look()]).toEqual([
    [1, 1],
    [1, 1],
  ]);
  await other.type(0, 'Cost', 7);
  // Only plan was changed, but crew links to it, so crew is read again, once, and shows the 7.
  expect([await look(), await look()]).toEqual([
    [2, 7],
    [2, 7],
  ]);
});
