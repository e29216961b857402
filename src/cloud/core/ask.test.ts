// What becomes of calls on a line that dies without a word, as after a change of network.

import { expect, test, vi } from 'vitest';
import { lineTo, silence } from '../../../tests/line.ts';
import { callAt, startTestService } from '../../../tests/service.ts';
import { soon } from '../../../tests/soon.ts';
import { chatRoutes } from '../../chat/routes.ts';
import { peopleRoutes, taskRoutes } from '../../people/routes.ts';
import { accountRoutes, boardRoutes } from '../routes.ts';
import { statusOf } from './api.ts';
import { ask } from './ask.ts';
import { keepHearing } from './events.ts';

/**
 * `vi.mock` is lifted above the imports, so the object it uses has to be hoisted as well. The mock
 * hands out this same object each time, so a test changes the network by writing to it.
 */
const networks = vi.hoisted(() => ({ eth0: [{ address: '192.0.2.1', internal: false }] }));
vi.mock('node:os', async (load) => ({ ...(await load<object>()), networkInterfaces: () => networks }));

test('calls that count once go again on the next line, in their order; others fail, and nobody waits for minutes', async () => {
  const service = await startTestService();
  const [mara, ilse] = [service.member('Mara'), service.member('Ilse')];
  const line = await lineTo(service.origin);
  // Only `far` goes over the line that gets lost. `mara` and `ilse` call the service directly and
  // can check afterwards what really arrived.
  const far = callAt(line.origin, mara.token);
  const end = new AbortController();
  const heard: string[] = [];
  void keepHearing(far, 'account', ({ type }) => heard.push(type), end.signal);
  // The stream must be open before the line is lost, or it wouldn't be among the connections that
  // die.
  await soon(() => expect(heard).toContain('connected'));
  const { board: made } = await ask(far, boardRoutes.createBoard, { body: { name: 'Kiln', visibility: 'team' } });
  const board = made.id;
  const place = { kind: 'boards', place: board };
  const task = { kind: 'task', title: 'Look', notes: '', priority: 'normal', dueDate: '' } as const;
  const about = { id: 't', assigneeId: ilse.id, targetId: 'oak', targetKind: 'item' } as const;
  await ask(far, taskRoutes.save, { board, body: { ...task, ...about } });

  // All of these stay open, and lead nowhere afterwards.
  await Promise.all(Array.from({ length: 30 }, () => ask(far, accountRoutes.me, {})));
  line.lose();
  // With twelve calls to one place, an overtaking one would show: the name must end as `Mara 11`,
  // and the task as completed, since 11 % 2 is 1.
  const names = Array.from({ length: 12 }, (_, at) => `Mara ${at}`);
  const calls = Promise.all([
    ask(far, chatRoutes.send, { ...place, body: { id: 'm', text: 'Hot' } as never }),
    ask(far, boardRoutes.createBoard, { body: { name: 'Loft', visibility: 'private' } }),
    ...names.map((name) => ask(far, accountRoutes.changeProfile, { body: { name } })),
    ...names.map((_, at) => ask(far, taskRoutes.setCompleted, { board, task: 't', body: { completed: at % 2 === 1 } })),
  ]);
  const unsure = ask(far, peopleRoutes.inviteToCall, { board, body: { users: [ilse.id] } });
  // The handlers are attached at once because this call fails while the others are still being
  // awaited, and would otherwise count as an unhandled rejection.
  const refused = unsure.then(
    () => 'made',
    (error) => statusOf(error) ?? error.message,
  );
  await silence(() => calls);
  // An invitation isn't made again by itself: whether the first one arrived is unknown, so the
  // user is told.
  expect(await refused).toContain('Could not reach Quillfen.');
  const { messages } = await ask(ilse, chatRoutes.messages, { ...place, query: {} });
  const { tasks } = await ask(ilse, taskRoutes.tasks, { board });
  const { profile } = await ask(mara, accountRoutes.profile, {});
  // Kiln and Loft make two. A third board would mean that the repeated creation was carried out
  // twice.
  expect((await ask(mara, boardRoutes.boards, { query: {} })).boards).toHaveLength(2);
  // The message too went out again, yet it must be there once.
  expect([messages.length, tasks.map(({ completed }) => completed), profile.name]).toEqual([1, [true], names.at(-1)]);
  // `keepHearing` was started without being awaited, and this signal is what ends it.
  end.abort();
  line.close();
  await service.stop();
});

test('whoever goes from one network to the next waits for nobody in the last one', async () => {
  const service = await startTestService();
  const mara = service.member('Mara');
  const line = await lineTo(service.origin);
  const far = callAt(line.origin, mara.token);
  const end = new AbortController();
  const heard: string[] = [];
  void keepHearing(far, 'account', ({ type }) => heard.push(type), end.signal);
  // Exactly one `connected` is expected here, so that a second one further down proves a new
  // stream.
  await soon(() => expect(heard).toEqual(['connected']));
  // This leaves a used connection behind, for the next call to run into once the line is lost.
  await ask(far, accountRoutes.me, {});
  line.lose();
  const call = ask(far, accountRoutes.changeProfile, { body: { name: 'Mara Lind' } });
  // The call is already under way on the dead line when the address changes. The new address is
  // the only hint that waiting there is useless.
  networks.eth0[0]!.address = '198.51.100.1';
  // Far less than it takes to know a line by its silence.
  await silence(() => call, 10_000);
  // The stream, too, has to give up the old network and connect again, not just the call.
  await soon(() => expect(heard).toEqual(['connected', 'connected']));
  end.abort();
  line.close();
  await service.stop();
});
