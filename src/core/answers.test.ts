import { expect, test } from 'vitest';
import { actions, type BridgeObject } from '../bridge/bridge.ts';
import type { HostWindow } from '../platform/host.ts';
import { answerActions, answerPage, workingOn } from './answers.ts';

type Kiln = { fire(to: { degrees: number }): string; cool(): boolean };
const table = { kiln: actions<Kiln>('kiln', 'No such kiln.') };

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
