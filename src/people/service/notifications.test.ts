/*
 * Runs a whole test service and asks it over its routes, as three members would: Mara, who makes
 * the boards, and Ilse and Jonas, who are told of things. The tests change tasks, chats, tables
 * and roles, and then compare the texts of what is still unread. They share one service, one store
 * and one clock that only goes forward, so notices of earlier tests stay in the store. That is why
 * each test begins with a board of its own and with nothing unread for Ilse.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { tableOf } from '../../../tests/example-table.ts';
import { startTestService, type TestMember, type TestService } from '../../../tests/service.ts';
import { soon } from '../../../tests/soon.ts';
import { chatRoutes } from '../../chat/routes.ts';
import { ask } from '../../cloud/core/ask.ts';
import { keepHearing } from '../../cloud/core/events.ts';
import { boardRoutes } from '../../cloud/routes.ts';
import { setRole } from '../../cloud/service/members.ts';
import type { StoredTable } from '../../tables/changes/requests.ts';
import { tableRoutes } from '../../tables/routes.ts';
import type { Value } from '../../tables/table.ts';
import { testUserRoutes } from '../../test-users/routes.ts';
import { noticeText, notificationSchedule } from '../notification-text.ts';
import { notificationRoutes, peopleRoutes, taskRoutes } from '../routes.ts';
import type { NewTask } from '../task.ts';

let service: TestService;
/** In milliseconds. */
let later = 0;
let mara: TestMember;
let ilse: TestMember;
let jonas: TestMember;
beforeAll(async () => {
  // The clock of the service is the real one plus `later`, so raising `later` lets time pass for
  // its limits without any waiting.
  service = await startTestService({ now: () => Date.now() + later });
  [mara, ilse, jonas] = [service.member('Mara'), service.member('Ilse'), service.member('Jonas')];
});
afterAll(() => service.stop());

/**
 * Goes straight to the service, not through a route. The row of the board is read afresh for each
 * call, and the `!` relies on the board being there. A `role` of null takes the member off the
 * board.
 */
const role = (board: string, { id }: TestMember, role: string | null) =>
  setRole(service.service, service.service.store.get<never>('SELECT * FROM boards WHERE id = ?', board)!, id, role);

/** A board of Mara's that Ilse edits. Ilse has read that she was added. */
async function newBoard(): Promise<string> {
  const { board } = await ask(mara, boardRoutes.createBoard, { body: { name: 'Kiln', visibility: 'private' } });
  role(board.id, ilse, 'editor');
  // Being added is itself a notice. Marking the whole list as read also clears what earlier tests
  // left, so `news(ilse)` starts out empty.
  for (const { id } of await listOf(ilse)) await ask(ilse, notificationRoutes.read, { body: { id } });
  return board.id;
}

/**
 * Read and unread alike, the newest first, as the route gives them.
 */
const listOf = async (member: TestMember) => (await ask(member, notificationRoutes.notifications, {})).notifications;
/** What a member hasn't read yet, the oldest first. */
const news = async (member: TestMember) =>
  (await listOf(member))
    .filter(({ read_at }) => !read_at)
    .map(noticeText)
    .reverse();

/** As this computer writes it. */
const day = (start: string) => notificationSchedule({ type: 'date', start });

/**
 * `fields` is spread last and so wins over the defaults. The id is new on each call; to save the
 * same task again, a test has to keep the object and spread it.
 */
const task = (to: TestMember, fields: Partial<NewTask> = {}): NewTask => ({
  ...{ id: randomUUID(), assigneeId: to.id, kind: 'task', title: 'Glaze it', notes: '', priority: 'normal' },
  ...{ dueDate: '', targetId: 'vase', targetKind: 'item', ...fields },
});

test('a task reaches whoever it is for, and once', async () => {
  const board = await newBoard();
  const save = (member: TestMember, body: NewTask) => ask(member, taskRoutes.save, { board, body });
  const glaze = task(ilse, { dueDate: '2027-01-08' });
  await save(mara, glaze);
  // The id is the same, so Ilse still has one notice. It shows the second title, because titles
  // are looked up when the list is read.
  await save(mara, { ...glaze, title: 'Glaze it twice' });
  // What one gives oneself is no news: below, Mara has nothing but the mention by Ilse.
  await save(mara, task(mara, { title: 'For myself' }));
  await save(ilse, task(mara, { kind: 'mention', title: 'Look' }));
  // Jonas isn't on this private board. As the one a task is for he makes the request invalid, 400;
  // as the caller he doesn't even learn that the board exists, 404.
  await expect(save(mara, task(jonas))).rejects.toMatchObject({ status: 400 });
  await expect(save(jonas, task(mara))).rejects.toMatchObject({ status: 404 });

  expect(await news(ilse)).toEqual([`Glaze it twice · Mara assigned you this task · Kiln · ${day('2027-01-08')}`]);
  expect(await news(mara)).toEqual(['Ilse mentioned you']);
  await ask(ilse, taskRoutes.setCompleted, { board, task: glaze.id, body: { completed: true } });
  const { tasks } = await ask(mara, taskRoutes.tasks, { board });
  // The newest comes first, and saving the glaze task a second time hasn't moved it up.
  expect(tasks.map(({ assignee, title, completed }) => [assignee, title, completed])).toEqual([
    ['Mara', 'Look', false],
    ['Mara', 'For myself', false],
    ['Ilse', 'Glaze it twice', true],
  ]);
});

test('hundreds of mentions don’t push out what matters', async () => {
  const board = await newBoard();
  await ask(mara, taskRoutes.save, { board, body: task(ilse, { title: 'Order clay' }) });
  const mentions = [ilse.id];
  // The list ends after 200 notices. The task is told before 210 mentions, so if each mention kept
  // a place of its own, the task would be number 211 and drop out.
  for (let at = 0; at < 210; at++) {
    // Nobody may write hundreds at once.
    later += 1000;
    await ask(mara, chatRoutes.send, { kind: 'boards', place: board, body: { id: `n${at}`, text: '@Ilse', mentions } });
  }
  expect((await listOf(ilse)).map(({ task_title }) => task_title)).toContain('Order clay');
  for (const { id } of await listOf(ilse)) await ask(ilse, notificationRoutes.read, { body: { id } });
});

test('what is told of a board ends with the way to it', async () => {
  const board = await newBoard();
  // Jonas can't open the board yet, and nobody has the id 'nobody'. Neither makes the request
  // fail; they are passed over.
  const call = () => ask(mara, peopleRoutes.inviteToCall, { board, body: { users: [ilse.id, jonas.id, 'nobody'] } });
  await call();
  await call();
  // By the time the list is read Jonas may open the board, so a stored invitation would show up.
  // That it doesn't proves that none was written for him. Two roles in a row make one notice of
  // being added.
  role(board, jonas, 'viewer');
  role(board, jonas, 'editor');
  expect([await news(ilse), await news(jonas)]).toEqual([
    ['Mara invited you to a call'],
    ['Mara added you to this board'],
  ]);
  await ask(mara, taskRoutes.save, { board, body: task(jonas) });
  const assigned = async () => (await ask(jonas, testUserRoutes.assignments, {})).tasks.length;
  expect(await assigned()).toBe(1);
  // Notices and assignments are both bound to access at the time of asking: with the role gone,
  // the same requests that found the task a moment ago find nothing.
  role(board, jonas, null);
  expect([await listOf(jonas), await assigned()]).toEqual([[], 0]);
  await expect(ask(jonas, peopleRoutes.profile, { board, query: { user: mara.id } })).rejects.toMatchObject({
    status: 404,
  });
});

test('what a member reads is read on all his computers, and nobody reads for somebody else', async () => {
  const board = await newBoard();
  const elsewhere = vi.fn();
  const end = new AbortController();
  void keepHearing(ilse, 'account', ({ type }) => elsewhere(type), end.signal);
  // Counts the events of one type since the start, so the numbers add up: 1 after the task, 2
  // after the reading.
  const hears = async (count: number) => {
    const heard = () => elsewhere.mock.calls.filter(([type]) => type === 'notifications');
    await soon(() => expect(heard()).toHaveLength(count));
  };
  // Without this wait the task could be saved before the stream is open, and its event would be
  // missed.
  await soon(() => expect(elsewhere).toHaveBeenCalledWith('connected'));
  await ask(mara, taskRoutes.save, { board, body: task(ilse) });
  await hears(1);
  const { id } = (await listOf(ilse))[0]!;
  // Somebody else's id is no error. It just matches no row of Mara's account, and the notice stays
  // unread for Ilse.
  await ask(mara, notificationRoutes.read, { body: { id } });
  expect(await news(ilse)).toHaveLength(1);
  await ask(ilse, notificationRoutes.read, { body: { id } });
  await hears(2);
  expect(await news(ilse)).toHaveLength(0);
  end.abort();
});

test('records whose names take long to work out don’t keep everybody waiting', async () => {
  const board = await newBoard();
  const ids = Array.from({ length: 40 }, (_, at) => `r${at + 1}`);
  const lookup = (lookupColumn: string) => ({ type: 'lookup', linkColumn: 'All', lookupColumn }) as const;
  // Each row links to all 40 rows through `All`, so each lookup multiplies by 40: A has 40 values,
  // B 1600 and C 64,000. Name adds up ten counts of C, which makes 640,000.
  const fields = {
    Name: `=${Array(10).fill('COUNT({C})').join('+')}`,
    ...({ Text: 'text', All: { type: 'record', targetTable: 'heavy' }, Who: 'person' } as const),
    ...{ A: lookup('Text'), B: lookup('A'), C: lookup('B') },
  };
  const table = tableOf('heavy', fields, ...ids.map((): Value[] => ['', 'x', ids, ilse.id])) as StoredTable;
  // The example table fills in an empty text for Name, but this column is a formula, so its stored
  // value is taken out.
  for (const row of table.rows) delete row.values['Name'];
  const operations = [{ tableId: 'heavy', revision: -1, table }];
  const { revision: catalogRevision } = await ask(mara, tableRoutes.catalog, { board, query: {} });
  const body = { operationId: randomUUID(), catalogRevision, operations };
  await ask(mara, tableRoutes.transaction, { board, body });
  const names = (await listOf(ilse)).flatMap(({ record }) => (record?.tableId === 'heavy' ? record.name : []));
  expect(names).toHaveLength(40);
  // All 40 records are listed, but fewer than four names may be worked out in full: the names of
  // one list share one budget, instead of each getting its own.
  expect(names.filter((name) => name === '640000').length).toBeLessThan(4);
  // Off the board, Ilse no longer has these records in her list, so the tests below don't pay for
  // them each time they read it.
  role(board, ilse, null);
});

test('a record that is given to somebody is told once, and then follows its table', async () => {
  const board = await newBoard();
  const plan = tableOf('plan', { Name: 'text', Who: 'person', Due: 'date' }, [
    'Bridge',
    '',
    '2027-01-11',
  ]) as StoredTable;
  // Reads the catalog first, because a transaction names the revisions that it builds on; -1
  // stands for a table that isn't there yet. The same body with the same `operationId` is then
  // sent twice, and the second must not tell anybody again. With null the table is deleted.
  const send = async (table: StoredTable | null) => {
    const { revision, tables } = await ask(mara, tableRoutes.catalog, { board, query: {} });
    const before = tables.find(({ id }) => id === 'plan')?.revision ?? -1;
    const body = {
      operationId: randomUUID(),
      catalogRevision: revision,
      operations: [{ tableId: 'plan', revision: before, table }],
    };
    await ask(mara, tableRoutes.transaction, { board, body });
    // The answer was lost.
    await ask(mara, tableRoutes.transaction, { board, body });
  };
  // Copies the row and leaves `plan` as it is, so changes don't pile up: unless Due is given, it
  // is 2027-01-11 again. The row keeps its id and so stays the same record.
  const withRow = (values: Record<string, string>) => {
    const [row] = plan.rows;
    return { ...plan, rows: [{ ...row!, values: { ...row!.values, ...values } }] };
  };
  await send(plan);
  expect(await news(ilse)).toEqual([]);
  await send(withRow({ Who: ilse.id }));
  const told = (...more: string[]) => [['Bridge', 'Mara assigned you this record', 'plan · Kiln', ...more].join(' · ')];
  expect(await news(ilse)).toEqual(told(day('2027-01-11')));
  const { records } = await ask(ilse, testUserRoutes.assignments, {});
  expect(records).toMatchObject([{ boardName: 'Kiln', tableName: 'plan', title: 'Bridge' }]);
  // The record was Ilse's already, so there is no second notice; the one she has shows the new
  // date.
  await send(withRow({ Who: ilse.id, Due: '2027-02-01' }));
  expect(await news(ilse)).toEqual(told(day('2027-02-01')));
  // With the row gone, the notice falls back on what was stored when it was written: the date is
  // 2027-01-11, not the later 2027-02-01.
  await send({ ...plan, rows: [] });
  expect(await news(ilse)).toEqual(told(`Scheduled when assigned: ${day('2027-01-11')}`, 'Record deleted'));
  // The same record is back, so the old notice comes to life again and no other joins it.
  await send(withRow({ Who: ilse.id }));
  expect(await news(ilse)).toEqual(told(day('2027-01-11')));
  await send(null);
  expect(await news(ilse)).toEqual(told(`Scheduled when assigned: ${day('2027-01-11')}`, 'Table deleted'));
});

test('a mention says how its message begins, and goes with it', async () => {
  // Those above have used up what one member may tell others of in an hour.
  later += 3_600_000;
  const board = await newBoard();
  const place = { kind: 'boards', place: board } as const;
  await ask(mara, chatRoutes.send, { ...place, body: { id: 'rim', text: '@Ilse thinner?', mentions: [ilse.id] } });
  // Looks for the one message by its id, read or not, so other notices of Ilse's don't matter
  // here.
  const told = async () => (await listOf(ilse)).filter(({ message_id }) => message_id === 'rim');
  expect(await told()).toMatchObject([{ board_name: 'Kiln', text: '@Ilse thinner?' }]);
  await ask(mara, chatRoutes.remove, { ...place, message: 'rim' });
  expect(await told()).toEqual([]);
});
