/*
 * Works on real database files in a temporary folder, which goes at the end. Each test that opens
 * a store has a file of its own and closes it, since an open store keeps its file locked.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { risen, Store } from './store.ts';

const folder = mkdtempSync(join(tmpdir(), 'quillfen-store-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

test('a folder of an older version is brought up to date, or left as it was', () => {
  const store = new Store(join(folder, 'old.sqlite'));
  const steps = [
    'CREATE TABLE cats (name TEXT)',
    "ALTER TABLE cats ADD COLUMN legs INTEGER DEFAULT 4; INSERT INTO cats (name) VALUES ('Tom')",
  ];
  const migrate = (...tables: string[]) => store.migrate([{ name: 'cats', tables }]);
  const cats = () => store.all('SELECT * FROM cats');

  migrate(steps[0]!);
  store.run('INSERT INTO cats VALUES (?)', 'Mia');
  // The second step has added the column and Tom by the time the third fails for want of a table,
  // and both are rolled back.
  expect(() => migrate(steps[0]!, steps[1]!, 'DROP TABLE dogs')).toThrow('dogs');
  expect(cats()).toEqual([{ name: 'Mia' }]);
  migrate(...steps);
  // The stored version 2 equals the number of steps, so nothing runs; adding the column twice
  // would fail.
  migrate(...steps);
  const both = [
    { name: 'Mia', legs: 4 },
    { name: 'Tom', legs: 4 },
  ];
  expect(cats()).toEqual(both);
  expect(() => migrate(steps[0]!)).toThrow('newer version');
  store.close();
});

test('two services never work on one folder', () => {
  const store = new Store(join(folder, 'one.sqlite'));
  expect(() => new Store(join(folder, 'one.sqlite'))).toThrow('already works on this folder');
  store.close();
  new Store(join(folder, 'one.sqlite')).close();
});

test('numbers go on above the clock, and above what is stored when the clock is wrong', () => {
  // With 5000 stored and the clock at 5000, the larger of 5001 and 5000 is taken.
  expect([risen(0, 5000), risen(5000, 5000), risen(9000, 5000)]).toEqual([5000, 5001, 9001]);
});
