/*
 * Runs the table routes against a real test service and checks what members of different roles get
 * back, mostly as status codes. One service and four members serve all tests, while each test
 * makes boards of its own, so that what one writes doesn't disturb another. Tables are changed
 * through `change`, which asks for the current revisions first; tests about revisions themselves
 * build their transactions by hand. Where no route can bring a state about, such as a changed role
 * or an old date, the tests call the service's functions or its store directly.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { tableOf } from '../../../tests/example-table.ts';
import { startTestService, type TestMember, type TestService } from '../../../tests/service.ts';
import { ask, askBytes } from '../../cloud/core/ask.ts';
import { boardRoutes } from '../../cloud/routes.ts';
import { removePerson, setRole, setVisibility } from '../../cloud/service/members.ts';
import type { StoredTable, Transaction } from '../changes/requests.ts';
import { calendarRoutes, tableImageRoutes, tableRoutes, tableSharingRoutes } from '../routes.ts';
import type { SavedView, Value } from '../table.ts';

let service: TestService;
let mara: TestMember;
let eva: TestMember;
let aki: TestMember;
let vic: TestMember;
/**
 * A function, because the members exist only once `beforeAll` has run. The order of the roles here
 * is also their order in the results of the first test.
 */
const roles = () => ({ owner: mara, editor: eva, assigned: aki, viewer: vic });

beforeAll(async () => {
  service = await startTestService();
  mara = service.member('Mara');
  eva = service.member('Eva');
  aki = service.member('Aki');
  vic = service.member('Vic');
});
afterAll(() => service.stop());

/**
 * Read anew at each call, so that `setRole` and `setVisibility` get the board as it is at that
 * moment.
 */
const row = (board: string) => service.service.store.get<never>('SELECT * FROM boards WHERE id = ?', board)!;

/**
 * Made anew for each call, since tests alter what they get. The first record is assigned to the
 * member with the role `assigned`, the second to the editor; the tests of permissions and sharing
 * build on that. Neither record has photos yet.
 */
const plan = (): StoredTable =>
  tableOf(
    'plan',
    {
      Name: 'text',
      Who: 'person',
      Status: { type: 'choice', options: ['Scheduled', 'In progress', 'Completed'] },
      Due: 'date',
      Photos: 'photos',
    },
    ['Bridge', aki.id, 'Scheduled', '2026-05-01'],
    ['Boat', eva.id, 'Scheduled', '2026-05-02'],
  ) as StoredTable;

/** A board of Mara's with one member of each role. */
async function newBoard(...tables: StoredTable[]): Promise<string> {
  const { board } = await ask(mara, boardRoutes.createBoard, { body: { name: 'River', visibility: 'private' } });
  // Whoever creates the board owns it already and is skipped. The roles have to be there before
  // the tests act as these members, but the tables are sent by the owner in any case.
  for (const [role, { id }] of Object.entries(roles()))
    if (id !== mara.id) setRole(service.service, row(board.id), id, role);
  if (tables.length > 0) await change(mara, board.id, ...tables);
  return board.id;
}

/** A transaction as the application sends it; null deletes. */
async function change(member: TestMember, board: string, ...tables: (StoredTable | { id: string; deleted: true })[]) {
  // The catalog is asked for right before sending, so the transaction rests on what is current. A
  // table that isn't listed, be it new or deleted, goes out with revision -1; that is how tests
  // bring a deleted one back.
  const { revision: catalogRevision, tables: listed } = await ask(member, tableRoutes.catalog, { board, query: {} });
  const body: Transaction = {
    operationId: randomUUID(),
    catalogRevision,
    operations: tables.map((table) => ({
      tableId: table.id,
      revision: listed.find(({ id }) => id === table.id)?.revision ?? -1,
      table: 'deleted' in table ? null : table,
    })),
  };
  return ask(member, tableRoutes.transaction, { board, body });
}

const read = async (member: TestMember, board: string, table = 'plan') =>
  (await ask(member, tableRoutes.table, { board, table, query: {} })).table;

/**
 * Turns success and refusal alike into a number that can be compared. Success counts as 200
 * whatever the answer holds; an error without a status gives undefined and so matches no expected
 * code.
 */
const statusOf = (call: Promise<unknown>) =>
  call.then(
    () => 200,
    (error) => error.status as number,
  );

test('each role may do its part, and the service itself refuses the rest', async () => {
  const board = await newBoard(plan());
  const policy = { assignee: 'Who', status: 'Status', start: '', finish: '', notes: '', photos: 'Photos' };
  await ask(mara, tableRoutes.setPolicy, { board, table: 'plan', body: policy });
  // Returns a function that does nothing until it is called. It then reads the table as this
  // member, changes one value and sends the whole table back, so the service has to find out by
  // itself what is different.
  const edit =
    (member: TestMember, field: string, value: Value, at = 0) =>
    async () => {
      const table = await read(member, board);
      table.rows[at]!.values[field] = value;
      return change(member, board, table);
    };
  // The signature at the start is enough for the service to take these few bytes for an image.
  const image = Buffer.from('GIF89a');
  const photo = (member: TestMember, record: string) => () =>
    ask(member, tableImageRoutes.add, {
      ...{ board, table: 'plan', record },
      query: { uploadOnly: '1', field: 'Photos' },
      body: image,
    });
  // Each entry takes a member and returns the attempt. The names and photos that are sent differ
  // from member to member, as otherwise a later attempt might change nothing and tell nothing
  // about permission.
  const actions = {
    'read a table': (member: TestMember) => () => read(member, board),
    'rename a record': (member: TestMember) => edit(member, 'Name', member.person.name),
    'add a photo to work of Aki’s': (member: TestMember) => photo(member, 'r1'),
    'add a photo to work of Eva’s': (member: TestMember) => photo(member, 'r2'),
    'attach one to work of Aki’s': (member: TestMember) => edit(member, 'Photos', [member.id]),
    'attach one to work of Eva’s': (member: TestMember) => edit(member, 'Photos', [member.id], 1),
    'set a policy': (member: TestMember) => () =>
      ask(member, tableRoutes.setPolicy, { board, table: 'plan', body: policy }),
    'list grants': (member: TestMember) => () => ask(member, tableSharingRoutes.grants, { board }),
    'publish a calendar': (member: TestMember) => () =>
      ask(member, calendarRoutes.subscribe, { board, body: { tableId: 'plan', startColumn: 'Due' } }),
    'prepare tables': (member: TestMember) => () => ask(member, tableRoutes.open, { board }),
  };
  const found: Record<string, string> = {};
  // The attempts run one after the other on the same board, and what succeeds stays for the next.
  // Any refusal, whatever its status, leaves the role out, so for `list grants` just `owner`
  // remains.
  for (const [name, act] of Object.entries(actions)) {
    const may = [];
    for (const [role, member] of Object.entries(roles())) if ((await statusOf(act(member)())) === 200) may.push(role);
    found[name] = may.join(' ');
  }
  expect(found).toEqual({
    'read a table': 'owner editor assigned viewer',
    'rename a record': 'owner editor',
    'add a photo to work of Aki’s': 'owner editor assigned',
    'add a photo to work of Eva’s': 'owner editor',
    'attach one to work of Aki’s': 'owner editor assigned',
    'attach one to work of Eva’s': 'owner editor',
    'set a policy': 'owner',
    'list grants': 'owner',
    'publish a calendar': 'owner editor',
    'prepare tables': 'owner editor assigned',
  });
  // One step at a time, on his own record.
  await edit(aki, 'Status', 'In progress')();
  // The record went from Scheduled to In progress a moment ago. The way back is refused with 403,
  // although the same member could take the step forward.
  await expect(edit(aki, 'Status', 'Scheduled')()).rejects.toMatchObject({ status: 403 });
  // Someone without a role gets 404 rather than 403, as if there were no such board.
  const stranger = service.member('Sam');
  expect(await statusOf(read(stranger, board))).toBe(404);
});

test('a calendar shows nothing that its maker may not see, and ends with the account', async () => {
  const board = await newBoard(plan());
  const leo = service.member('Leo');
  setRole(service.service, row(board), leo.id, 'editor');
  const body = { tableId: 'plan', startColumn: 'Due' };
  const { url } = await ask(leo, calendarRoutes.subscribe, { board, body });
  // A plain fetch without any sign-in, as calendar programs do it: the address alone gives access,
  // so the service has to look at its maker's rights each time.
  const status = async () => (await fetch(url)).status;
  expect(await status()).toBe(200);
  // Without a role the maker can't see the board, and the address answers 404. It isn't used up by
  // that: with the role given back the same address works again. After the account is removed it
  // doesn't.
  setRole(service.service, row(board), leo.id, null);
  expect(await status()).toBe(404);
  setRole(service.service, row(board), leo.id, 'editor');
  expect(await status()).toBe(200);
  await removePerson(service.service, leo.id);
  expect(await status()).toBe(404);
});

test('records go on naming whoever has left', async () => {
  const board = await newBoard();
  const ben = service.member('Ben');
  // This member never had a role on the board, and still its catalog gives the name under
  // `others`, apart from the members.
  await removePerson(service.service, ben.id);
  const { members, others } = await ask(eva, tableRoutes.catalog, { board, query: {} });
  expect(members).not.toContainEqual(expect.objectContaining({ id: ben.id }));
  expect(others).toContainEqual({ id: ben.id, name: 'Ben' });
});

test('a transaction counts once, only over what its sender has seen, and whole or not at all', async () => {
  const board = await newBoard(plan());
  const { revision: catalogRevision } = await ask(mara, tableRoutes.catalog, { board, query: {} });
  // The defaults make an empty transaction on the current catalog with an id of its own, so each
  // case below states just what is wrong with it.
  const send = (fields: Partial<Transaction>) =>
    statusOf(
      ask(mara, tableRoutes.transaction, {
        board,
        body: { operationId: randomUUID(), catalogRevision, operations: [], ...fields },
      }),
    );
  // Four tables that must not be stored: one without columns, one whose links point to an object
  // instead of an id, one with two fields calculated from each other, and one with two notes of a
  // million characters each, which is too large.
  const wrong = { ...plan(), columns: [] };
  const strange = { ...plan(), columns: plan().columns.map((column) => ({ ...column, targetTable: {} as never })) };
  const circle = tableOf('circle', { Name: 'text', A: '={B}', B: '={A}' }) as StoredTable;
  const large = { ...plan(), rows: plan().rows.map((each) => ({ ...each, note: 'x'.repeat(1_000_000) })) };
  // A table that was written once has revision 0, so this default matches the plan of `newBoard`.
  const operation = (table: StoredTable, revision = 0) => ({ tableId: table.id, revision, table });
  // The first three are out of date or made up: an older catalog, a revision that the plan never
  // had, and -1, which would mean that there is no plan yet. The plan beside the circular table is
  // fine by itself and must be refused along with it.
  const cases: [number, Partial<Transaction>][] = [
    [409, { catalogRevision: catalogRevision - 1 }],
    [409, { operations: [operation(plan(), 5)] }],
    [409, { operations: [operation(plan(), -1)] }],
    [400, { operations: [operation(plan()), operation(plan())] }],
    [400, { operations: [operation(wrong)] }],
    [400, { operations: [operation(strange)] }],
    [400, { operations: [operation(plan()), operation(circle, -1)] }],
    [400, { operations: [null as never] }],
    [400, { operations: [operation(plan())], order: ['plan', 'other'] }],
    [413, { operations: [operation(large)] }],
  ];
  // The fields stand in the comparison as well, so that a failure shows which case it was.
  for (const [status, fields] of cases) expect([await send(fields), fields]).toEqual([status, fields]);
  // Had one of the refused transactions been stored even in part, the catalog would have moved on.
  expect((await ask(mara, tableRoutes.catalog, { board, query: {} })).revision).toBe(catalogRevision);

  // The same id with the same content succeeds twice but is carried out once: the plan goes from
  // revision 0 to 1, not to 2. With other content the id is refused.
  const operationId = randomUUID();
  expect(await send({ operationId, operations: [operation(plan())] })).toBe(200);
  expect(await send({ operationId, operations: [operation(plan())] })).toBe(200);
  expect(await send({ operationId, operations: [] })).toBe(409);
  expect((await ask(mara, tableRoutes.table, { board, table: 'plan', query: {} })).revision).toBe(1);
  // From before a backup was restored: nobody is stuck with a list that counts as newer.
  const known = Date.now();
  // Still refused, yet the list jumps past the number that the sender knew. `outrun` takes the
  // larger of known + 1 and the present time: for 1000 known at 1003 that is 1003, at 1000 it is
  // 1001.
  expect(await send({ catalogRevision: known })).toBe(409);
  expect((await ask(mara, tableRoutes.catalog, { board, query: {} })).revision).toBeGreaterThan(known);
});

test('nobody holds up the others by numbers that he has made up', async () => {
  const board = await newBoard(plan());
  const { tables, revision } = await ask(mara, tableRoutes.catalog, { board, query: {} });
  expect(tables).toHaveLength(1);
  // Claims the present time as the catalog revision. `outrun` ignores numbers from the future, so
  // this is the highest that could move the list.
  const makeUp = (member: TestMember) =>
    ask(member, tableRoutes.transaction, {
      board,
      body: { operationId: randomUUID(), catalogRevision: Date.now(), operations: [] },
    });
  const revisions = [revision];
  for (const member of [vic, aki, vic]) {
    // Waits until the clock is past the last revision. Otherwise the claimed number might not be
    // above the list's, and the attempt would prove nothing.
    await expect.poll(() => Date.now()).toBeGreaterThan(revisions.at(-1)!);
    await expect(makeUp(member)).rejects.toThrow();
    revisions.push((await ask(mara, tableRoutes.catalog, { board, query: {} })).revision);
  }
  // The revision from before the attempts is left out, as the first attempt may move the list. The
  // two after it must not, or members could make everybody else's list out of date again and
  // again.
  expect(new Set(revisions.slice(1)).size).toBe(1);
});

test('who changed a record when is written by the service, and comes back with what was deleted', async () => {
  const board = await newBoard(plan());
  const table = await read(eva, board);
  expect(table.rows[0]!.audit).toMatchObject({ createdBy: 'Mara', modifiedBy: 'Mara' });
  table.rows[0]!.values['Name'] = 'Weir';
  // The editor changes the name of the first record but claims another creator for both. The
  // service must ignore the claim: the first then counts as modified by the editor, the second as
  // untouched since the owner made it.
  for (const each of table.rows) each.audit = { createdBy: 'Nobody' };
  await change(eva, board, table);
  const now = await read(eva, board);
  expect(now.rows.map(({ audit }) => [audit?.createdBy, audit?.modifiedBy])).toEqual([
    ['Mara', 'Eva'],
    ['Mara', 'Mara'],
  ]);
  // The two records disappear in different ways, the first by itself and the second together with
  // the table. Both must come back from what was kept, with their old dates.
  await change(eva, board, { ...now, rows: now.rows.slice(1) });
  await change(eva, board, { id: 'plan', deleted: true });
  expect(await statusOf(read(eva, board))).toBe(404);
  await change(eva, board, now);
  const { revision, table: back } = await ask(eva, tableRoutes.table, { board, table: 'plan', query: {} });
  // The first writing gave revision 0, the renaming 1, the removal of a record 2. Deleting leaves
  // that number in place, so the table comes back with 3 instead of starting over.
  expect([revision, back]).toEqual([3, now]);
});

test('views of one member are hidden from the others, and survive what they do', async () => {
  const board = await newBoard(plan());
  const view = (id: string, scope: 'team' | 'personal', ownerId: string): SavedView => ({
    ...{ id, name: id, description: '', scope, ownerId, locked: false, config: {} },
  });
  // Each member sends back the views that he was shown plus a new one. The editor's list therefore
  // lacks the owner's personal view, which must not be taken for a wish to delete it.
  const add = async (member: TestMember, id: string, scope: 'team' | 'personal') => {
    const table = await read(member, board);
    await change(member, board, { ...table, savedViews: [...table.savedViews!, view(id, scope, member.id)] });
  };
  await add(mara, 'hers', 'personal');
  await add(eva, 'ours', 'team');
  await change(eva, board, { id: 'plan', deleted: true });
  // The editor puts the table back with an empty list. That does away with the team view, which
  // she could see, but not with the personal one that was hidden from her.
  await change(eva, board, { ...plan(), savedViews: [] });
  const seen = async (member: TestMember) => (await read(member, board)).savedViews!.map(({ id }) => id);
  expect([await seen(mara), await seen(eva)]).toEqual([['hers'], []]);
});

test('of a deleted table there stays what an undo needs, and that for a while', async () => {
  // All rows of the board in one table of the database, as text, to search for what should or
  // shouldn't be left in them. It may name `board` before its declaration because it is called
  // later.
  const kept = (table: string) =>
    JSON.stringify(service.service.store.all(`SELECT * FROM ${table} WHERE board = ?`, board));
  const board = await newBoard(plan());
  const view = { id: 'v', name: 'By day', description: '', scope: 'team', ownerId: eva.id, locked: false, config: {} };
  await change(eva, board, { ...(await read(eva, board)), savedViews: [view as SavedView] });
  await change(eva, board, { id: 'plan', deleted: true });
  expect(kept('project_tables')).not.toMatch(/Status|By day/);
  expect(kept('removed_records')).toContain('By day');
  await change(eva, board, plan());
  const back = await read(eva, board);
  expect(back.savedViews).toEqual([view]);
  // Now the view is removed before the table is deleted. `keepRemoved` then stores an empty list
  // over the one from the first deletion; if it skipped empty lists, the old view would turn up
  // again.
  await change(eva, board, { ...back, savedViews: [] });
  await change(eva, board, { id: 'plan', deleted: true });
  await change(eva, board, plan());
  expect((await read(eva, board)).savedViews).toEqual([]);
  await change(eva, board, { id: 'plan', deleted: true });
  // Sets the date far back instead of waiting for the 90 days to pass, so that tidying finds these
  // rows too old.
  service.service.store.run('UPDATE removed_records SET removed_at = 0 WHERE board = ?', board);
  await service.tidy();
  expect(kept('removed_records')).toBe('[]');
});

test('views and the rules for assigned work follow an option that gets another name', async () => {
  const board = await newBoard(plan());
  // The values stand in another order than the options, so the test also shows that the renaming
  // replaces a value in its place: Completed becomes Wrapped and stays first. The view is locked,
  // which must not keep it from following.
  const filter = { column: 'Status', operator: 'any-of', values: ['Completed', 'Scheduled'] };
  const view = { description: '', scope: 'team', ownerId: eva.id, locked: true } as const;
  const savedViews = [{ ...view, id: 'v', name: 'V', config: { workflow: { filters: [filter] } } }];
  await change(eva, board, { ...plan(), savedViews });
  const roles = { start: '', finish: '', notes: '', photos: '', states: ['Scheduled', 'In progress', 'Completed'] };
  await ask(mara, tableRoutes.setPolicy, {
    board,
    table: 'plan',
    body: { ...roles, assignee: 'Who', status: 'Status' },
  });
  const table = await read(mara, board);
  // The new name takes the same position among the options, and no record has the old one. So the
  // change can't be learned from the records.
  table.columns[2]!.options = ['Scheduled', 'In progress', 'Wrapped'];
  await change(mara, board, table);
  const { config } = (await read(vic, board)).savedViews![0]!;
  expect(config).toEqual({ workflow: { filters: [{ ...filter, values: ['Wrapped', 'Scheduled'] }] } });
  const { workPolicies } = await ask(mara, tableRoutes.catalog, { board, query: {} });
  expect(workPolicies!['plan']!.states).toEqual(['Scheduled', 'In progress', 'Wrapped']);
});

test('another board reads what was shared with it, and no more', async () => {
  // The extra field is never granted. It has a value in both records, so it would show up below if
  // more than the granted fields got through.
  const cost = { ...plan(), timeZone: 'Europe/Oslo' };
  cost.columns = [...cost.columns, { id: 'Cost', name: 'Cost', type: 'number' }];
  for (const each of cost.rows) each.values['Cost'] = 5;
  const source = await newBoard(cost);
  const board = await newBoard();
  const grant = {
    sourceTable: 'plan',
    destinationBoard: board,
    recordIds: ['r1'],
    fieldIds: ['Who'],
    confirmTeam: false,
  };
  // Each replaces one part of a valid grant: a field type that can't be shared, a record that
  // doesn't exist, and the board itself as its own destination.
  for (const wrong of [{ fieldIds: ['Photos'] }, { recordIds: ['r9'] }, { destinationBoard: source }])
    expect(await statusOf(ask(mara, tableSharingRoutes.grant, { board: source, body: { ...grant, ...wrong } }))).toBe(
      400,
    );
  const { id } = await ask(mara, tableSharingRoutes.grant, { board: source, body: grant });
  expect((await ask(mara, tableSharingRoutes.grants, { board: source })).grants).toEqual([
    {
      ...{ id, source_table: 'plan', destination_board: board, destination_name: 'River' },
      ...{ recordIds: ['r1'], fieldIds: ['Who'] },
    },
  ]);

  // The grant names just `Who`; `Name` is there because the first field always goes along.
  const columns = [
    { id: 'Name', name: 'Name', type: 'text' },
    { id: 'Who', name: 'Who', type: 'person' },
  ];
  const { referenceSources } = await ask(vic, tableRoutes.catalog, { board, query: {} });
  expect(referenceSources).toEqual([
    {
      sourceBoard: source,
      sourceBoardName: 'River',
      sourceTable: 'plan',
      table: { id: 'plan', name: 'plan', columns },
    },
  ]);
  // The receiving board links to the shared table by both ids. Reading `crew` then brings the
  // source along under "<board id>:<table id>", with r1 alone and the person as a name in
  // `displayValues` instead of an id in `values`.
  const link = tableOf('crew', { Name: 'text', Shot: { type: 'record', targetBoard: source, targetTable: 'plan' } }, [
    'A',
    ['r1'],
  ]);
  await change(eva, board, link as StoredTable);
  const { relatedTables } = await ask(vic, tableRoutes.table, { board, table: 'crew', query: {} });
  expect(relatedTables).toEqual({
    [`${source}:plan`]: {
      ...{ id: 'plan', name: 'plan', timeZone: 'Europe/Oslo', columns, shared: true },
      rows: [{ id: 'r1', values: { Name: 'Bridge' }, displayValues: { Who: 'Aki' } }],
    },
  });
  const impact = () => ask(mara, tableSharingRoutes.impact, { board: source, query: { table: 'plan' } });
  // Both boards are called River, as `newBoard` names them all alike. The one meant here is the
  // receiving board, where the link is.
  expect((await impact()).effects).toEqual([{ board: 'River', table: 'crew', field: 'Shot' }]);

  const shared = () => ask(vic, tableSharingRoutes.shared, { board, query: { board: source, table: 'plan' } });
  expect((await shared()).sourceBoardName).toBe('River');
  // Others can open the board now than those whom Mara had in mind.
  setVisibility(service.service, row(board), 'team');
  // The change of visibility has deleted the grant itself, so making the board private again
  // wouldn't bring it back. Granting anew fails as long as `confirmTeam` is false, because it is
  // now a team board.
  expect(await statusOf(shared())).toBe(404);
  expect(await statusOf(ask(mara, tableSharingRoutes.grant, { board: source, body: grant }))).toBe(400);
});

test('a calendar is there for whoever has its newest address', async () => {
  const board = await newBoard(plan());
  const subscribe = async () =>
    (await ask(eva, calendarRoutes.subscribe, { board, body: { tableId: 'plan', startColumn: 'Due' } })).url;
  // The two run in order, so the second address is the newest. In the feed, a date without a time
  // ends on the day after, because the end of an event isn't part of it: 1 May runs from 20260501
  // to 20260502.
  const [old, url] = [await subscribe(), await subscribe()];
  const feed = await fetch(url);
  expect(feed.headers.get('content-type')).toBe('text/calendar; charset=utf-8');
  expect(await feed.text()).toContain('DTSTART;VALUE=DATE:20260501\r\nDTEND;VALUE=DATE:20260502\r\nSUMMARY:Bridge');
  await ask(eva, calendarRoutes.unsubscribe, { board, query: { tableId: 'plan' } });
  expect([(await fetch(old)).status, (await fetch(url)).status]).toEqual([404, 404]);
});

test('images are kept as they are, and what is none is refused', async () => {
  const board = await newBoard(plan());
  const add = (body: Uint8Array) =>
    ask(eva, tableImageRoutes.addToSection, { board, table: 'plan', section: 's', query: { uploadOnly: '1' }, body });
  // The type in the answer comes from the content, as the upload names none, and the bytes must
  // return unchanged. Text that is SVG gets 400, and a single byte more than 10 MiB gets 413.
  const gif = Buffer.from('GIF89a and more');
  const { id } = await add(gif);
  const image = { table: 'plan', section: 's', image: id };
  const answer = await askBytes(vic, tableImageRoutes.sectionImage, { board, ...image });
  expect([answer.headers.get('content-type'), Buffer.from(await answer.arrayBuffer())]).toEqual(['image/gif', gif]);
  expect(await statusOf(add(Buffer.from('<svg/>')))).toBe(400);
  expect(await statusOf(add(Buffer.alloc(10 * 1024 * 1024 + 1)))).toBe(413);
  // The viewer has a role on the new board too, so the 404 is due to the image: its id counts just
  // on the board where it was added.
  expect(await statusOf(askBytes(vic, tableImageRoutes.sectionImage, { board: await newBoard(), ...image }))).toBe(404);
});
