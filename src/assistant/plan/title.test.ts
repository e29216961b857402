/*
 * Compares whole titles: each row gives the expected text, then the actions that must produce it,
 * all told against one small board of two notes and an image.
 */
import { expect, test } from 'vitest';
import type { Action } from './plan.ts';
import { titleOf } from './title.ts';

const items = [
  { id: 'a', type: 'note' },
  { id: 'b', type: 'note' },
  { id: 'c', type: 'image' },
];
const note = { kind: 'note', text: '' };
const edit = (kind: string, collection: string, ...ids: string[]): Action => ({ kind, collection, ids });

// The group 'g' is on no board here: its collection alone supplies the word.
test.each<[string, ...Action[]]>([
  ['Delete 2 notes', edit('delete', 'items', 'a', 'b')],
  ['Delete 2 notes and 1 picture', edit('delete', 'items', 'a', 'b', 'c')],
  ['Change 1 group', edit('update', 'groups', 'g')],
  ['Add 2 notes and 1 checklist, move 1 picture', note, { kind: 'checklist' }, note, { kind: 'move', id: 'c' }],
  ['Delete 3 records', { kind: 'table-delete-row', ids: ['1', '2', '3'] }],
  ['Align objects', { kind: 'align' }],
])('%s', (title, ...actions) => expect(titleOf(actions, { items })).toBe(title));
