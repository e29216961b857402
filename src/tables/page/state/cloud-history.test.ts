/*
 * Takes a local board with one table, two undoable steps that stay, one that doesn't, and one step
 * to redo, and moves it to another board and account. The table is built by the same helper for
 * either account, so the expected result differs only in who is named.
 */
import { expect, test } from 'vitest';
import { tableOf } from '../../../../tests/example-table.ts';
import type { StoredTable } from '../../changes/requests.ts';
import { cloudSaveHistory } from './cloud-history.ts';
import type { Step } from './drafts.ts';

test('steps of a local board become those of the account that saves it online', () => {
  const of = (who: string) =>
    ({
      ...tableOf('plan', { Name: 'text', Who: 'person' }, [who, who], ['Ben', 'ben']),
      savedViews: [{ id: 'v', name: 'V', description: '', scope: 'team', ownerId: who, locked: false, config: {} }],
    }) as StoredTable;
  const plan = of('local-user');
  const orders = { beforeOrder: ['plan'], afterOrder: ['plan'] };
  const setting = (key: string) => ({ settings: [{ key, before: null, after: '{}' }], viewOnly: true });
  // The middle step has a key that names no board, so it drops out, while the steps around it
  // stay. In the last one `local-1` becomes `team`.
  const history: Step[] = [
    { before: new Map([['plan', null]]), after: new Map([['plan', plan]]), ...orders },
    setting('quillfen-table-templates:local-user'),
    setting('table-active-view:local-1:plan'),
  ];
  const future: Step[] = [{ before: new Map([['plan', plan]]), after: new Map([['plan', null]]), ...orders }];
  const unsent = new Map([['plan', plan]]);
  const moved = cloudSaveHistory({ boardId: 'local-1', activeId: 'plan', history, future, unsent }, 'team', 'ana');

  const theirs = of('ana');
  // A name is no person.
  theirs.rows[0]!.values['Name'] = 'local-user';
  expect(moved).toEqual({
    boardId: 'team',
    activeId: 'plan',
    unsent: new Map([['plan', theirs]]),
    history: [
      { before: new Map([['plan', null]]), after: new Map([['plan', theirs]]), ...orders },
      setting('table-active-view:team:plan'),
    ],
    future: [{ before: new Map([['plan', theirs]]), after: new Map([['plan', null]]), ...orders }],
  });
  // The local version must come out untouched, since copies are changed and not the table itself.
  expect(plan).toEqual(of('local-user'));
});
