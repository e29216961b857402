/*
 * Runs three calls at once through a `'large'` handler, and tells from the order of the names in
 * `seen` who waited for whom.
 */
import { setImmediate as turn } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { get } from '../bridge/route.ts';
import { on } from './subject.ts';

test('large answers of one member are made one after the other, and keep no other waiting', async () => {
  const seen: string[] = [];
  const route = get('/tables/:table')<{ answer: { name: string } }>();
  const { handle } = on(
    route,
    ({ path: { table: name = '' } }) => ({ account: { id: name.slice(0, -1) } }),
    async ({ path: { table: name } }) => {
      // Noted on entering and on leaving, with five turns between in which another call could slip
      // in.
      seen.push(name);
      for (let at = 0; at < 5; at++) await turn();
      seen.push(name);
      return { name };
    },
    'large',
  );
  const message = { headers: {}, socket: { bytesRead: 0 }, complete: true };
  await Promise.all(
    ['Ilse1', 'Ilse2', 'Mara1'].map((table) =>
      handle({ message, path: { table }, query: {} } as never, { newId: String } as never),
    ),
  );
  // Ilse1 and Ilse2 share the account Ilse, so their pairs can't mix; Mara1 may fall in between
  // and is left out.
  expect(seen.filter((name) => name !== 'Mara1')).toEqual(['Ilse1', 'Ilse1', 'Ilse2', 'Ilse2']);
  expect(seen.indexOf('Mara1')).toBeLessThan(seen.indexOf('Ilse2'));
});
