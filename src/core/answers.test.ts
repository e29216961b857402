import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { actions, type BridgeObject, request } from '../bridge/bridge.ts';
import { Explained } from '../bridge/explained.ts';
import type { HostWindow } from '../platform/host.ts';
import { answer, answerActions, answerPage, workingOn } from './answers.ts';

type Kiln = { fire(to: { degrees: number }): string; cool(): boolean };
const table = { kiln: actions<Kiln>('kiln', 'No such kiln.'), shard: request<[number: number], void>('shard') };

test('each action of a member has its handler; no other name reaches anything', async () => {
  const own = { id: 'own' } as HostWindow;
  const mine = (window: HostWindow): string => {
    if (window !== own) throw new Error('Not your kiln.');
    return 'Kiln 1';
  };
  answerActions(
    table.kiln,
    workingOn<string, Kiln>(mine, { fire: (kiln, { degrees }) => `${kiln}: ${degrees}`, cool: () => true }),
  );
  const ask = (action: string, data?: unknown, window = own) => answerPage({ window } as never, 'kiln', [action, data]);
  expect(await ask('fire', { degrees: 1200 })).toEqual({ ok: true, value: 'Kiln 1: 1200' });
  expect(await ask('cool')).toEqual({ ok: true, value: true });
  expect(await ask('cool', undefined, {} as HostWindow)).toEqual({ ok: false, error: 'Not your kiln.' });
  for (const action of ['constructor', 'toString', 'melt'])
    expect(await ask(action)).toEqual({ ok: false, error: 'No such kiln.' });

  const { kiln } = {} as BridgeObject<typeof table>;
  const typed = (): unknown => [
    kiln('cool'),
    // @ts-expect-error
    kiln('melt'),
    // @ts-expect-error
    kiln('fire', { degrees: 'many' }),
    // @ts-expect-error
    kiln('fire'),
  ];
  expect(typed).toThrow();
});

test('only a failure that was made for it tells a page more than its sentence', async () => {
  const more = { status: 409, code: 'NO_CLAY', failure: { next: 'Buy some.' } };
  const failures = [new Explained('No clay.', more), Object.assign(new Error('Sign in.'), more)];
  answer(table.shard, (number) => {
    throw failures[number];
  });
  const ask = (number: number) => answerPage({ window: {} } as never, 'shard', [number]);
  expect(await ask(0)).toEqual({ ok: false, error: 'No clay.', ...more });
  expect(await ask(1)).toEqual({ ok: false, error: 'Sign in.', status: 409 });
});

test('what breaks off on its way from the network is told in words', async () => {
  const server = createServer((_, response) => {
    response.writeHead(200, { 'Content-Length': 9 });
    response.write('half', () => response.destroy());
  });
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  answer(table.shard, async () => {
    const half = await fetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}`);
    await half.arrayBuffer();
  });
  const error = 'The connection failed. Check it and try again.';
  expect(await answerPage({ window: {} } as never, 'shard', [1])).toEqual({ ok: false, error });
  server.close();
});
