/*
 * Checks, against a running test service, what members of a board learn of each other and where
 * the service stops them. Mara owns the one board that all tests share, and Ilse is the other
 * member who reports and listens. Some tests read the answer to a report; others keep an event
 * stream open and wait for what arrives on it. The order matters at the end: the last test closes
 * the board to Ilse for good.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startTestService, type TestMember, type TestService } from '../../../tests/service.ts';
import { soon } from '../../../tests/soon.ts';
import { chatRoutes } from '../../chat/routes.ts';
import { ask } from '../../cloud/core/ask.ts';
import { hear } from '../../cloud/core/events.ts';
import { accountRoutes, boardRoutes } from '../../cloud/routes.ts';
import { setRole, setVisibility } from '../../cloud/service/members.ts';
import { peopleRoutes } from '../routes.ts';

let service: TestService;
let mara: TestMember;
let ilse: TestMember;
let board: string;
beforeAll(async () => {
  service = await startTestService();
  [mara, ilse] = [service.member('Mara'), service.member('Ilse')];
  // Open to the team, so Ilse gets in without any role. The last test relies on this when it takes
  // it away.
  const body = { name: 'Chairs', visibility: 'team' } as const;
  board = (await ask(mara, boardRoutes.createBoard, { body })).board.id;
});
afterAll(() => service.stop());

/**
 * The smallest valid report: no cursor, nothing selected. A test varies just the member and the id
 * of the page.
 */
const report = (member: TestMember, sessionId: string) =>
  ask(member, peopleRoutes.presence, {
    board,
    body: { sessionId, cursor: null, view: { x: 0, y: 0, z: 1 }, selection: [] },
  });

test('nobody speaks for the page of somebody else, or fills the board with pages', async () => {
  await report(mara, 'page');
  // Ilse's pages stop at ten: each new one pushes out her oldest. After 'page' she has that and
  // the newest nine others, which with Mara's makes 11. Both use the id 'page', but pages are kept
  // by account and id together, so Ilse doesn't replace Mara's.
  for (let at = 0; at < 30; at++) await report(ilse, `other ${at}`);
  const { people } = await report(ilse, 'page');
  expect(people.filter(({ sessionId }) => sessionId === 'page').map(({ name }) => name)).toEqual(['Mara', 'Ilse']);
  expect(people).toHaveLength(11);
});

test('nobody leads others off the board', async () => {
  // These numbers are finite and pass as valid, so they are brought back to the edge instead of
  // being refused: 1e308 becomes 100,000,000, and a zoom of 0 becomes 0.01.
  const far = { x: 1e308, y: -1e308 };
  const body = { sessionId: 'far', cursor: far, view: { ...far, z: 0 }, selection: [] };
  const { people } = await ask(ilse, peopleRoutes.presence, { board, body });
  const end = { x: 100_000_000, y: -100_000_000 };
  // A page that is new goes to the end of the list, so the last one is the page just reported.
  expect(people.at(-1)).toMatchObject({ cursor: end, view: { ...end, z: 0.01 } });
});

test('nobody has all others read everybody’s pictures without an end', async () => {
  const heard = vi.fn();
  // Nothing ever aborts this signal, so the stream outlives the test and can't be awaited. The
  // empty `catch` keeps its end from turning into an unhandled rejection.
  void hear(ilse, { board }, heard, new AbortController().signal).catch(() => {});
  await soon(() => expect(heard).toHaveBeenCalledWith({ type: 'connected' }));
  const change = (name: string) => ask(mara, accountRoutes.changeProfile, { body: { name } });
  // Saving the name that she already has changes nothing, so 'connected' remains the one event
  // heard.
  for (let at = 0; at < 30; at++) await change('Mara');
  expect(heard).toHaveBeenCalledTimes(1);
  await change('Mara Lind');
  await soon(() => expect(heard).toHaveBeenCalledWith({ type: 'members' }));
  // Each of these is a real change that all others would have to follow. Sent at once, at least
  // one has to be refused with 429; `allSettled` gathers the refusals instead of stopping at the
  // first.
  const changes = await Promise.allSettled(Array.from({ length: 30 }, (_, at) => change(`Mara ${at}`)));
  expect(changes).toContainEqual({ status: 'rejected', reason: expect.objectContaining({ status: 429 }) });
});

test('nobody keeps all others busy by what he tells of himself', async () => {
  // Requests are counted by account. A member of his own uses up his allowance here, and Mara and
  // Ilse keep theirs.
  const jonas = service.member('Jonas');
  const typing = () => ask(jonas, chatRoutes.typing, { kind: 'boards', place: board });
  for (const tell of [() => report(jonas, 'page'), typing] as (() => Promise<unknown>)[])
    expect(await Promise.allSettled(Array.from({ length: 100 }, tell))).toContainEqual({
      status: 'rejected',
      reason: expect.objectContaining({ status: 429 }),
    });
});

test('whoever has a board open learns who has joined it', async () => {
  const heard = vi.fn();
  void hear(ilse, { board }, heard, new AbortController().signal).catch(() => {});
  await soon(() => expect(heard).toHaveBeenCalledWith({ type: 'connected' }));
  // Called directly, with just the fields of a board given here. It is Ilse who listens, though
  // the change is about somebody else.
  setRole(service.service, { id: board, owner: mara.id } as never, service.member('Jon').id, 'editor');
  await soon(() => expect(heard).toHaveBeenCalledWith({ type: 'members' }));
});

test('whoever may no longer open a board hears nothing more of it', async () => {
  const heard = vi.fn();
  const stream = hear(ilse, { board }, heard, new AbortController().signal);
  await soon(() => expect(heard).toHaveBeenCalledWith({ type: 'connected' }));
  setVisibility(service.service, { id: board, visibility: 'team' } as never, 'private');
  // The stream is never aborted from this side, so this line gets past only if the service ends it
  // once the board is private.
  await stream;
  await expect(hear(ilse, { board }, heard, new AbortController().signal)).rejects.toMatchObject({ status: 404 });
});
