/*
 * Gives `fitting` 900 new records for a table of 900, and expects the table to be filled in file
 * order, the rest to be reported, and few checks to be made.
 */
import { expect, test } from 'vitest';
import { tableOf } from '../../../tests/example-table.ts';
import { rowLimit } from '../table.ts';
import { assertValid } from './allowed.ts';
import { fitting } from './parts.ts';
import type { StoredTable } from './requests.ts';

test('of a long file that no longer fits, the first records are taken, and the others aren’t tried one by one', async () => {
  const before = tableOf('plan', { Name: 'text', Cost: 'number' }, ...Array(900).fill(['A', 1])) as StoredTable;
  const added = Array.from({ length: 900 }, (_, at) => ({ id: `new-${at}`, values: { Name: `New ${at}`, Cost: at } }));
  let checks = 0;
  const { changes, unfit } = await fitting(
    new Map([['plan', before]]),
    new Map([['plan', { ...before, rows: [...before.rows, ...added] }]]),
    async (changes) => {
      checks++;
      assertValid(changes.get('plan')!, before, []);
    },
  );
  // 900 records and the first 100 of the new ones make 1,000, so `added[99]` is the last taken.
  const { rows } = changes.get('plan')!;
  expect([rows.length, rows.at(-1)]).toEqual([rowLimit, added[99]]);
  expect([unfit.length, unfit[0]]).toEqual([
    800,
    { place: 'plan / New 100', words: 'New 100\n100', reason: 'This table already has 1,000 records.' },
  ]);
  // Groups are halved until the table is full. After that, records are refused without a check.
  expect(checks).toBeLessThan(50);
});
