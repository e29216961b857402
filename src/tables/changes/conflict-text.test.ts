/*
 * Puts five conflicts through one call of conflictTexts, so that all share one map of names, and
 * compares the place and both values of each.
 */
import { expect, test } from 'vitest';
import { tableOf } from '../../../tests/example-table.ts';
import { conflictTexts } from './conflict-text.ts';

test('a conflict names records, fields and people, also those that are gone here', () => {
  const table = tableOf('Shots', { f1: { name: 'Shot', type: 'text' }, f2: { name: 'Who', type: 'person' } }, [
    'Stair',
  ]);
  // No row of the table has this id, so the name can only come from the server's version, whose
  // first field holds Bowl.
  const gone = { id: 'r9', values: { f1: 'Bowl' } };
  const texts = conflictTexts(
    [
      { path: 'rows / r1 / values / f2', server: 'u1', mine: '', tableId: 'Shots' },
      { path: 'rows / r9', server: gone, tableId: 'Shots' },
      { path: 'rows / r1 / sectionId', server: 's1', mine: undefined, tableId: 'Shots' },
      { path: '', mine: table, tableId: 'Shots' },
      { path: 'Tables order', server: ['Shots', 'days'], mine: ['days', 'Shots'] },
    ],
    [{ ...table, sections: [{ id: 's1', name: 'Harbour' }] }],
    [
      { id: 'u1', name: 'Noor' },
      { id: 'days', name: 'Days' },
    ],
  );
  // The empty path leaves just the table's name. A missing `mine` reads as deleted, while an empty
  // string stays a value.
  expect(texts.map(({ place, server, mine }) => [place, server, mine])).toEqual([
    ['Shots / Stair / Who', '"Noor"', '""'],
    ['Shots / Bowl', 'changed', 'deleted'],
    ['Shots / Stair / section', '"Harbour"', 'deleted'],
    ['Shots', 'deleted', 'changed'],
    ['Tables order', '["Shots","Days"]', '["Days","Shots"]'],
  ]);
});
