// A row of routes.ts may only say that its call goes again if the service counts it once. Here each comes twice.

import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestService, type TestMember, type TestService } from '../../../tests/service.ts';
import { item } from '../../../tests/small-scene.ts';
import type { Exchange, Route } from '../../bridge/route.ts';
import { callRoutes, directCallRoutes } from '../../calls/routes.ts';
import { chatRoutes, conversationRoutes, emojiRoutes } from '../../chat/routes.ts';
import type { Api } from '../../cloud/core/api.ts';
import { ask } from '../../cloud/core/ask.ts';
import { accountRoutes, boardMediaRoutes, boardRoutes, liveRoutes, uploadRoutes } from '../../cloud/routes.ts';
import { notificationRoutes, peopleRoutes, taskRoutes } from '../../people/routes.ts';
import { reportRoutes } from '../../reports/routes.ts';
import { reviewRoutes } from '../../review/routes.ts';
import { calendarRoutes, tableImageRoutes, tableRoutes, tableSharingRoutes } from '../../tables/routes.ts';
import { testUserRoutes } from '../../test-users/routes.ts';

/** Those of the assistant ask other sites, and have tests of their own. */
const rows = Object.entries({
  ...{ accountRoutes, boardMediaRoutes, boardRoutes, callRoutes, calendarRoutes, chatRoutes, conversationRoutes },
  ...{ directCallRoutes, emojiRoutes, liveRoutes, notificationRoutes, peopleRoutes, reportRoutes, reviewRoutes },
  ...{ tableImageRoutes, tableRoutes, tableSharingRoutes, taskRoutes, testUserRoutes, uploadRoutes },
}).flatMap(([subject, list]) => Object.entries(list).map(([name, row]) => ({ name: `${subject}.${name}`, row })));

/**
 * Made once in beforeAll and used throughout the one long test below, so what an earlier call left
 * behind is still there for the later ones.
 */
let service: TestService;
let mara: TestMember;
let ilse: TestMember;
/**
 * The service's clock stands still. A call that comes again a few milliseconds later would
 * otherwise write another time, and the two texts of kept() would differ although nothing was
 * counted twice.
 */
const now = Date.now();
beforeAll(async () => {
  service = await startTestService({ now: () => now });
  [mara, ilse] = [service.member('Mara'), service.member('Ilse')] as [TestMember, TestMember];
});
afterAll(() => service.stop());

/** All that the service keeps. */
function kept(): string {
  // The tables are looked up in the database, not listed here, so a subject that gets a new one is
  // covered without a change to this test. What lies in files beside the database is not compared.
  const { store } = service.service;
  const tables = store.all<{ name: string }>("SELECT name FROM sqlite_schema WHERE type = 'table'");
  // One more row or one changed value anywhere gives another text. Table names come from the
  // schema itself and are quoted, so unusual ones work too.
  return JSON.stringify(tables.map(({ name }) => [name, store.all(`SELECT * FROM "${name}"`)]));
}

test('what goes again counts once', async () => {
  // Holds the name of each row that isn't a GET and doesn't say 'fails'. Each passed call takes
  // its name out, and the last line wants none left, so a new row of that kind fails the test
  // until it is called here.
  const left = new Set(rows.flatMap(({ name, row }) => (row.method !== 'GET' && row.whenLost !== 'fails' ? name : [])));
  // Sends a route through ask, notes the exact arguments that reached the Api, and sends those
  // again by hand. An id or body that was made for the first call is thus the same in the second.
  // The answer returned is the first one; the second only has to succeed and leave kept() as it
  // was.
  const twice = async <Path extends string, Traffic extends Exchange>(
    route: Route<Path, Traffic>,
    sent: Parameters<typeof ask<Path, Traffic>>[2],
    by: Api = mara,
  ): Promise<Traffic['answer']> => {
    // Rows are matched by identity, not by path, so the route must be the very object from one of
    // the lists in rows; another one throws here.
    const { name } = rows.find(({ row }) => row === (route as unknown))!;
    let call: Parameters<Api> = [''];
    const answer = await ask((...made) => by(...(call = made)), route, sent);
    // Taken after the first call has done its work and before the second, so the first may change
    // as much as it likes.
    const before = kept();
    await by(...call).catch((cause) => {
      throw new Error(`${name} is refused when it comes again.`, { cause });
    });
    // The last address of a calendar is the one that counts.
    if (route.path !== calendarRoutes.subscribe.path) expect(kept(), name).toBe(before);
    // Reached only when the second call was neither refused nor counted. Taking out a name that
    // has already gone does nothing, so a route may come here several times.
    left.delete(name);
    return answer;
  };

  await twice(accountRoutes.changeProfile, { body: { name: 'Mara Lind' } });
  const { board: made } = await twice(boardRoutes.createBoard, { body: { name: 'Kiln', visibility: 'team' } });
  const { id: board } = made;
  const scene = { version: 1, items: [], groups: [], annotations: [], layers: [] };
  // The board has to be live before the change that puts 'oak' on it. That item is the target of
  // the tasks and the source of the review further down.
  await twice(liveRoutes.goLive, { board, body: { scene, archiveRevision: 0 } });
  const create = item('oak', { type: 'note' });
  await twice(liveRoutes.change, { board, body: { id: 'c', changes: [{ collection: 'items', id: 'oak', create }] } });
  await twice(boardMediaRoutes.declare, { board, body: { id: 'film', name: 'Film', extension: '.mp4', size: 4 } });
  const body = { kind: 'canvas', target: 'film', size: 4 };
  // Asked once, without twice, so its name would stay in left if its row let it go again. The size
  // of 4 matches the four bytes of 'film' sent below.
  const { id: upload } = await ask(mara, uploadRoutes.startUpload, { body });
  const bytes = Buffer.from('film');
  await twice(uploadRoutes.uploadPart, { upload, part: 1, body: bytes });
  // The same part once more, now as a piece that begins at byte 0. Its bytes are the same, so the
  // upload is still four bytes long when it is completed.
  await twice(uploadRoutes.uploadPiece, { upload, part: 1, from: 0, body: bytes });
  await twice(uploadRoutes.completeUpload, { upload });
  await twice(uploadRoutes.cancelUpload, { upload });

  const place = { kind: 'boards', place: board };
  await twice(chatRoutes.send, { ...place, body: { id: 'm', text: 'Hot', mentions: [ilse.id] } as never });
  await twice(chatRoutes.edit, { ...place, message: 'm', body: { text: 'Hotter' } });
  await twice(chatRoutes.react, { ...place, message: 'm', body: { emoji: '🔥', remove: false } });
  await twice(chatRoutes.attach, { ...place, body: { name: 'Kiln.pdf', size: 4 } });
  // Removed after the edit and the reaction, which both need message 'm'.
  await twice(chatRoutes.remove, { ...place, message: 'm' });
  await twice(chatRoutes.setGifKey, { ...place, body: { key: 'k' } });
  // The start of a PNG in 25 bytes: the signature of 8, then 8 zeros, then width and height of 4
  // bytes each, both 1, and one last byte. There is no picture data.
  const dot = Buffer.from(`89504e470d0a1a0a${'0'.repeat(16)}0000000100000001ff`, 'hex').toString('base64');
  await twice(emojiRoutes.add, { body: { name: 'kiln', image: `data:image/png;base64,${dot}` } });
  const group = { users: [ilse.id, service.member('Jonas').id], name: 'Clay' };
  const { conversation: talk } = await twice(conversationRoutes.create, { body: group });
  await twice(conversationRoutes.rename, { conversation: talk.id, body: { name: 'Glaze' } });
  await twice(conversationRoutes.read, { conversation: talk.id, body: { seq: 1 } });

  const task = { kind: 'task', title: 'Look', notes: '', priority: 'normal', dueDate: '' } as const;
  // Kept apart from the fields of task because both are used again below, where a later id and
  // assigneeId replace these.
  const about = { id: 't', assigneeId: ilse.id, targetId: 'oak', targetKind: 'item' } as const;
  await twice(taskRoutes.save, { board, body: { ...task, ...about } });
  await twice(taskRoutes.setCompleted, { board, task: 't', body: { completed: true } });
  // The mention in the chat and the task for Ilse come first, since the list must have an entry to
  // read. It is hers, so she is also the one who marks it.
  const { notifications } = await ask(ilse, notificationRoutes.notifications, {});
  await twice(notificationRoutes.read, { body: { id: notifications[0]!.id } }, ilse);

  const { revision: catalogRevision } = await twice(tableRoutes.open, { board });
  const columns = [
    { id: 'name', name: 'Name', type: 'text' },
    { id: 'day', name: 'Day', type: 'date' },
  ];
  const table = { id: 'shots', name: 'Shots', columns, rows: [{ id: 'r', values: { name: 'Stair' } }] } as never;
  const operations = [{ tableId: 'shots', revision: -1, table }];
  // The second call still carries the catalogRevision from before the first, under the same
  // operationId.
  await twice(tableRoutes.transaction, { board, body: { operationId: 'o', catalogRevision, operations } });
  const picture = {
    board,
    table: 'shots',
    query: { uploadOnly: '1' as const, field: 'x' },
    body: Buffer.from('GIF89a'),
  };
  // The body is just the six characters with which a GIF begins. Record 'r' is the row made in the
  // transaction above.
  await twice(tableImageRoutes.add, { ...picture, record: 'r' });
  await twice(tableImageRoutes.addToSection, { ...picture, section: 's' });
  const policy = { assignee: '', status: '', start: 'day', finish: '', notes: 'name', photos: '' };
  await twice(tableRoutes.setPolicy, { board, table: 'shots', body: policy });
  await twice(tableRoutes.removePolicy, { board, table: 'shots' });
  // Its second call may change what is kept, but must still be accepted.
  await twice(calendarRoutes.subscribe, { board, body: { tableId: 'shots', startColumn: 'day' } });
  await twice(calendarRoutes.unsubscribe, { board, query: { tableId: 'shots' } });
  // Asked once, as createBoard has already come twice above. It is only needed as another board to
  // share the table with.
  const other = (await ask(mara, boardRoutes.createBoard, { body: { name: 'Loft', visibility: 'private' } })).board.id;
  const shared = {
    sourceTable: 'shots',
    destinationBoard: other,
    recordIds: ['r'],
    fieldIds: ['name'],
    confirmTeam: false,
  };
  const { id: grant } = await twice(tableSharingRoutes.grant, { board, body: shared });
  await twice(tableSharingRoutes.revoke, { board, grant });

  const note = { sourceId: 'oak', name: 'Oak', type: 'note', mime: 'text/plain', size: 0, folderId: null, note: 'Oak' };
  const link = { title: 'Oak', folders: [], items: [note as never] };
  const { id: review } = (await twice(reviewRoutes.createReview, { body: link })).review;
  await twice(reviewRoutes.publish, { review });
  const thread = { kind: 'create', clientId: 'c', sourceId: 'oak', text: 'Thinner?', time: 0 };
  const { results } = await twice(reviewRoutes.changeThreads, { review, body: { operations: [thread as never] } });
  // An operation can fail inside an answer that succeeds, and then nothing would be kept either
  // time. This shows that the thread was really made.
  expect(results).toEqual([{ clientId: 'c', ok: true }]);
  await twice(reviewRoutes.revoke, { review });

  await twice(callRoutes.join, { board, body: { clientId: 's1' } });
  await twice(callRoutes.heartbeat, { board, body: { clientId: 's1' } });
  await twice(callRoutes.leave, { board, body: { clientId: 's1' } });
  const { conversation: pair } = await ask(mara, conversationRoutes.create, { body: { users: [ilse.id], name: '' } });
  // A call that is over can't be ended in another way, so each of the three endings gets a call of
  // its own. Mara starts and ends it as 'd1-a', for example, while Ilse answers as 'd1-b'.
  for (const [call, end] of [
    ['d1', directCallRoutes.end],
    ['d2', directCallRoutes.cancel],
    ['d3', directCallRoutes.decline],
  ] as const) {
    await twice(directCallRoutes.start, { body: { id: call, conversationId: pair.id } });
    await twice(directCallRoutes.accept, { call, body: { clientId: `${call}-b` } }, ilse);
    await twice(directCallRoutes.join, { call, body: { clientId: `${call}-b` } }, ilse);
    await twice(directCallRoutes.heartbeat, { call, body: { clientId: `${call}-b` } }, ilse);
    await twice(end, { call, body: { clientId: `${call}-a` } });
  }

  const { users } = await twice(testUserRoutes.create, { body: {} });
  await twice(testUserRoutes.setMembership, { user: users[0]!.id, body: { boardId: board, role: 'editor' } });
  const seen = { ...task, ...about, id: 'u', assigneeId: users[0]!.id };
  // Gives the test user, a member of the board since the line before, a task of their own, so that
  // the inbox read next has a first notification.
  await ask(mara, taskRoutes.save, { board, body: seen });
  const inbox = await ask(mara, testUserRoutes.inbox, { user: users[0]!.id });
  await twice(testUserRoutes.read, { user: users[0]!.id, body: { id: inbox.notifications[0]!.id } });
  // The id is made once, outside the call, and is the same both times.
  const report = { id: crypto.randomUUID(), description: 'It is slow.', screenshot: null };
  await twice(reportRoutes.send, { body: { ...report, appVersion: '1', platform: 'linux', os: '', arch: '' } });
  expect([...left]).toEqual([]);
});
