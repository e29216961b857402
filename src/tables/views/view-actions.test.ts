/*
 * Runs batches of saved-view changes, and requests to apply or adjust a view, against small fixed
 * tables. The acting member is 'ana' while the views at the start belong to 'ben', which brings
 * the rules on visibility and locks into play. What staging returns is then handed to the
 * read-back check, once with faithful storage and twice with tables that never changed.
 */
import { expect, test } from 'vitest';
import { tableOf } from '../../../tests/example-table.ts';
import type { SavedView, Table } from '../table.ts';
import { requestedView, stageViews, verifiedViews } from './view-actions.ts';

const view = (id: string, more: Partial<SavedView> = {}): SavedView => ({
  ...{ id, name: id, description: '', scope: 'team', ownerId: 'ben', locked: false, config: {} },
  ...more,
});
/**
 * 'twin' and 'twin2' share a name, so the name alone can't choose between them. 'held' is visible
 * to ana but locked, and 'private' is hidden from her.
 */
const shots = {
  ...tableOf('shots', { Name: 'text', Cost: 'number' }),
  id: 'shots',
  savedViews: [
    view('all'),
    view('twin'),
    view('twin2', { name: 'twin' }),
    view('held', { locked: true }),
    view('private', { scope: 'personal' }),
  ],
};
const crew = { ...tableOf('crew', { Name: 'text' }), id: 'crew' };

/**
 * Each call counts new ids from the start, and only a view that matches no present one uses an id
 * up.
 */
const stage = (...actions: object[]) => {
  let ids = 0;
  return stageViews(actions as Record<string, unknown>[], {
    tableOf: (id = 'shots') => (id === 'crew' ? crew : shots),
    settingsOf: (id) => ({ query: `in ${id}` }),
    me: 'ana',
    newId: () => `new${++ids}`,
  });
};
const save = (more: object) => ({ kind: 'table-view-save', ...more });

test('saved views of several tables change together, and are read back', () => {
  // The first save finds 'all' by name and so keeps its id, scope and owner. The second finds
  // nothing in crew and makes a personal view from the current settings. The deletion works on the
  // copy of shots that the first save left, so both changes survive.
  const { tables, receipts } = stage(
    save({ name: 'all', view: { description: 'All of them', config: { hidden: ['Cost'] } } }),
    save({ tableId: 'crew', name: 'Ours' }),
    { kind: 'table-view-delete', id: 'twin' },
  );
  const ours = view('new1', { name: 'Ours', scope: 'personal', ownerId: 'ana', config: { query: 'in crew' } });
  expect(tables.map(({ savedViews }: Table) => savedViews)).toEqual([
    [view('all', { description: 'All of them', config: { hidden: ['Cost'] } }), ...shots.savedViews.slice(2)],
    [ours],
  ]);
  // Storage writes out the defaults.
  const stored = tables.map((table) => ({
    ...table,
    savedViews: table.savedViews!.map((view) => ({ ...view, config: { frozen: 1, ...view.config } })),
  }));
  // The added `frozen: 1` is no difference, because the comparison fills in the same default on
  // both sides.
  expect(verifiedViews(receipts, tables, stored)).toMatchObject([
    { id: 'all', deleted: false, view: { name: 'all' } },
    { tableId: 'crew', view: { name: 'Ours' } },
    { id: 'twin', deleted: true },
  ]);
  const differs = 'Saved view read-back differs. Inspect current views before retrying.';
  // The unchanged tables still have 'all' without its hidden field. In the next line only the
  // deletion is checked, and it fails because 'twin' is still there.
  expect(() => verifiedViews(receipts, tables, [shots, crew])).toThrow(differs);
  expect(() => verifiedViews(receipts.slice(2), tables, [shots])).toThrow(differs);
});

test('a change of saved views is refused before anything is stored', () => {
  // A personal view of someone else gets the same sentence as an id that doesn't exist. The locked
  // view is found first and refused later, when the lists are merged.
  const current = 'Choose a current saved-view ID.';
  const cases: [object[], string][] = [
    [[{ kind: 'table-view-apply' }], 'Batch only saved-view definition changes together.'],
    [[{ kind: 'table-view-delete', id: 'gone' }], current],
    [[{ kind: 'table-view-delete', id: 'private' }], current],
    [[{ kind: 'table-view-delete', id: 'held' }], 'Only the creator can delete this locked view.'],
    [[save({ id: 'gone' })], current],
    [[save({ name: ' ' })], 'shots / view.name: Use 1–80 characters.'],
    [
      [save({ name: 'A', view: { id: 'x' } })],
      'shots / view.id: Accepted settings: scope, locked, description, config.',
    ],
    [[save({ name: 'twin' })], 'Several saved views are named twin. Choose the current view ID.'],
    [[save({ name: 'A', view: { config: { hidden: ['gone'] } } })], 'shots / view.hidden: Choose a current field ID.'],
    [
      [save({ id: 'all' }), save({ name: 'all' })],
      'shots / all: Supply each saved view final definition only once in an atomic batch.',
    ],
  ];
  // The matcher on `message` asks for the whole sentence; a plain string given to toThrow would
  // accept a part of it.
  for (const [actions, sentence] of cases)
    expect(() => stage(...actions), JSON.stringify(actions)).toThrow(expect.objectContaining({ message: sentence }));
});

test('a view is applied, or the present one adjusted', () => {
  const request = (action: object) => {
    const { config, viewId } = requestedView(
      { ...shots, savedViews: [view('all', { config: { query: 'boat' } }), view('private', { scope: 'personal' })] },
      action as Record<string, unknown>,
      { query: 'pier', workflow: { rowHeight: 'tall', logic: 'any' } },
      'ana',
    );
    return [viewId, config.query, config.workflow?.rowHeight, config.workflow?.logic];
  };
  // Applying takes the saved configuration alone: 'tall' and 'any' from the present settings give
  // way to the defaults, not to a mixture.
  expect(request({ kind: 'table-view-apply', id: 'all' })).toEqual(['all', 'boat', 'medium', 'all']);
  // Adjusting merges over the present settings, one workflow option at a time, so only the row
  // height changes. The view id is empty, as the result is no longer a saved view.
  expect(request({ kind: 'table-view-settings', view: { config: { workflow: { rowHeight: 'short' } } } })).toEqual([
    ...['', 'pier', 'short', 'any'],
  ]);
  expect(() => request({ kind: 'table-view-apply', id: 'private' })).toThrow('Choose a visible saved-view ID.');
});
