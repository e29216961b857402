/*
 * Runs the lane functions on a fresh three-record plan and checks the order of records, the lane
 * each is in and the field's options. The editing functions change the table they are given, so
 * each test builds its own plan. The last test reads lanes from a person field.
 */
import { expect, test } from 'vitest';
import type { Column, Table } from '../table.ts';
import { addLane, laneField, lanesOf, moveCards, moveLane, removeLane, renameLane } from './lanes.ts';

const status: Column = {
  ...({ id: 'status', name: 'Status', type: 'choice', default: 'To do' } as const),
  ...{ options: ['To do', 'Doing', 'Done'], colors: { 'To do': '#fff' } },
};
const who: Column = { id: 'who', name: 'Who', type: 'person' };
/**
 * The status column is copied because lane edits assign to its options, colours and default; a
 * shared one would carry them into the next plan.
 */
const plan = (): Table => ({
  name: 'Plan',
  columns: [{ id: 'name', name: 'Name', type: 'text' }, { ...status }, who],
  rows: [
    { id: 'a', values: { name: 'A', status: 'To do', who: 'gone' } },
    { id: 'b', values: { name: 'B', status: 'Doing' } },
    { id: 'c', values: { name: 'C', who: 'ada' } },
  ],
});
const lanes = ({ rows }: Table) => rows.map(({ id, values }) => `${id} ${values['status'] ?? ''}`.trim());

test('a card goes before another one, or to the end; for those who may not reorder it stays', () => {
  const [before, end, still] = [plan(), plan(), plan()];
  moveCards(before, ['c'], 'status', 'Doing', { beforeId: 'b' });
  // An id that no record has puts the card at the end.
  moveCards(end, ['a'], 'status', 'Done', { beforeId: 'deleted meanwhile' });
  moveCards(still, ['a'], 'status', 'Done', { reorders: false });
  expect([before, end, still].map(lanes)).toEqual([
    ['a To do', 'c Doing', 'b Doing'],
    ['b Doing', 'c', 'a Done'],
    ['a Done', 'b Doing', 'c'],
  ]);
});

test('a renamed lane takes its records, colour and default along, and never swallows another', () => {
  const table = plan();
  renameLane(table, 'status', 'To do', 'Doing');
  expect(table).toEqual(plan());
  renameLane(table, 'status', 'To do', 'Next');
  expect(lanes(table)[0]).toBe('a Next');
  expect(table.columns[1]).toMatchObject({
    options: ['Next', 'Doing', 'Done'],
    colors: { Next: '#fff' },
    default: 'Next',
  });
});

test('lanes are added, moved and removed; the cards of a removed one keep their records', () => {
  const table = plan();
  addLane(table, 'status', 'Later');
  addLane(table, 'status', 'Done');
  // `Done` was not added twice, so the options go from To do, Doing, Done, Later to Done, To do,
  // Doing, Later.
  moveLane(table, 'status', 'Done', 'To do');
  removeLane(table, 'status', 'To do');
  expect(table.columns[1]!.options).toEqual(['Done', 'Doing', 'Later']);
  expect(table.columns[1]!.default).toBeUndefined();
  expect(lanes(table)).toEqual(['a', 'b Doing', 'c']);
});

test('people who have left still have a lane for their records', () => {
  const table = plan();
  // Without `statusColumn` the choice field would win. Record a names someone who isn't a member,
  // which gives the third lane its fallback name.
  const field = laneField(table, { statusColumn: 'who' })!;
  expect(lanesOf(table, field, [{ id: 'ada', name: 'Ada' }]).map(({ name }) => name)).toEqual([
    ...['Unassigned', 'Ada', 'Member'],
  ]);
});
