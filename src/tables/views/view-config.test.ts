/*
 * Checks when two view configurations count as the same, how they are repaired after fields have
 * gone, and which ones are accepted for a table. Comparison goes through one canonical text, which
 * normalizing parses and repairs. Validation instead refuses what doesn't fit, with a sentence
 * that tells what would. A last test ties the computed size of a table to the request that saves
 * it.
 */
import { expect, test } from 'vitest';
import { outcome, tableOf } from '../../../tests/example-table.ts';
import { tableRequestBytes } from '../validation/sizes.ts';
import { assertViewConfig } from '../validation/view-validation.ts';
import { effectiveView, normalizedViewConfig, repairViewFields, type ViewOptions } from './view-config.ts';

/**
 * The types are chosen for the refusals and repairs below: State can make kanban lanes, End can
 * serve as start or end, Cost fits neither use, and Files can't be grouped by.
 */
const table = tableOf('T', {
  Name: 'text',
  Start: 'datetime',
  End: 'date',
  State: { type: 'choice', options: ['Open'] },
  Cost: 'number',
  Files: 'photos',
});

test('two configurations are the same view when they show the same', () => {
  const usual = effectiveView();
  // Spelled out in full so that a changed default or key order shows up here: either would alter
  // which views compare as equal.
  expect(usual).toBe(
    '{"frozen":1,"hidden":[],"query":"","widths":{},"workflow":{"collapsed":[],"filters":[],"groupBy":"","logic":"all","rowHeight":"medium","sections":false,"sortColumn":"","sortDirection":1,"view":"table"}}',
  );
  // Null falls back to the default for `frozen`. An undefined option is dropped before the
  // defaults are merged, so it can't overwrite one. Selected rows and the active view id are
  // removed before comparing.
  const same = [{}, { frozen: null }, { workflow: { groupBy: undefined, selectedRows: ['r1'], activeViewId: 'v' } }];
  for (const config of same) expect(effectiveView(config)).toBe(usual);
  // Zero frozen fields is a setting of its own; a fallback that treated 0 as missing would turn it
  // into 1.
  expect(effectiveView({ frozen: 0 })).not.toBe(usual);
  // Neither the order of hidden ids nor the order in which widths are written makes a different
  // view.
  expect(effectiveView({ hidden: ['b', 'a'], widths: { 9: 1, 10: 2 } })).toBe(
    effectiveView({ widths: { 10: 2, 9: 1 }, hidden: ['a', 'b'] }),
  );
});

test('options follow the fields that are left', () => {
  const repaired = (options: ViewOptions) => repairViewFields(table, options);
  // A missing start is filled with the first field that can be scheduled, but a missing end stays
  // empty.
  expect(repaired({})).toEqual({ startColumn: 'Start', endColumn: '' });
  // End is a valid start and stays. As the end it would repeat the start, so it is cleared.
  expect(repaired({ startColumn: 'End', endColumn: 'End' })).toEqual({ startColumn: 'End', endColumn: '' });
  const filters = [{ column: 'gone' }, { column: 'Cost', operator: 'empty' }];
  // Cost survives as a card field, where any existing field will do, but not as the lane field,
  // because it is a number. The match is partial because normalizing also fills in defaults and a
  // start field.
  expect(
    normalizedViewConfig(
      { workflow: { sortColumn: 'gone', statusColumn: 'Cost', cardFields: ['Cost', 'x'], filters } },
      table,
    ).workflow,
  ).toMatchObject({ sortColumn: '', statusColumn: '', cardFields: ['Cost'], filters: [filters[1]] });
});

test('a configuration that the table can show passes as it is', () => {
  // The filter on a datetime field gives its offset, and the one on a date field is a plain day.
  // The empty end column is accepted as no choice.
  const workflow = {
    view: 'kanban',
    statusColumn: 'State',
    startColumn: 'Start',
    endColumn: '',
    filters: [
      { column: 'Start', operator: 'before', value: '2026-03-01T09:00:00+01:00' },
      { column: 'End', operator: 'equals', value: '2026-03-01' },
      { column: 'State', operator: 'any-of', values: ['Open'] },
    ],
    sortDirection: -1,
  };
  const config = { widths: { Name: 200 }, hidden: ['Cost'], frozen: 0, query: 'river', workflow };
  // Full equality shows that validation adds no defaults and repairs nothing; that is left to
  // normalizedViewConfig.
  expect(assertViewConfig(config, table)).toEqual(config);
});

test('any other is refused with what would be accepted', () => {
  // Starts from a filter that would pass and replaces one part or more, so the refusal comes from
  // what the case supplies.
  const filter = (part: object) => ({ workflow: { filters: [{ column: 'Cost', operator: 'empty', ...part }] } });
  const field = 'Choose a current field ID.';
  // Each message leaves out the table name and 'view.', which the loop below puts in front. The
  // long query comes to 24,012 characters with its key and quotes, just over the limit.
  const cases: [unknown, string][] = [
    [[], 'config: Use an object of at most 24 KB.'],
    [undefined, 'config: Use an object of at most 24 KB.'],
    [{ query: 'x'.repeat(24_000) }, 'config: Use an object of at most 24 KB.'],
    [{ columns: [] }, 'columns: Accepted settings: widths, hidden, frozen, query, workflow.'],
    [{ hidden: 'Cost' }, 'hidden: Use an array of at most 40 field IDs.'],
    [{ hidden: ['gone'] }, `hidden: ${field}`],
    [{ widths: { Cost: 10 } }, 'widths: Widths must be 20–2000 pixels.'],
    [{ frozen: 41 }, 'frozen: Use an integer from 0 to 40.'],
    [{ workflow: { view: 'list' } }, 'workflow.view: Accepted: table, kanban, schedule, gantt.'],
    [
      { workflow: { zoom: 2 } },
      'workflow.zoom: Accepted settings: view, filters, logic, sortColumn, sortDirection, groupBy, sections, collapsed, rowHeight, startColumn, endColumn, statusColumn, cardFields, hideEmptyLanes, assignees, calendarMode, calendarDate, timelineStart, sidebarWidth, sectionLinks, selectedRows',
    ],
    [
      { workflow: { rowHeight: 'low' } },
      'workflow.rowHeight: Accepted: short (24px), medium (28px), tall (64px), extra (104px).',
    ],
    [{ workflow: { calendarDate: '2024-02-30' } }, 'workflow.calendarDate: Use YYYY-MM-DD.'],
    [{ workflow: { sidebarWidth: 100 } }, 'workflow.sidebarWidth: Use a width of 130–320 pixels.'],
    [
      { workflow: { sectionLinks: { gone: 'g' } } },
      'workflow.sectionLinks: Map current Section IDs to board Group IDs; these are navigation links only.',
    ],
    [
      { workflow: { groupBy: 'Files' } },
      'workflow.groupBy: Choose a current text/longtext/number/duration/choice/person/date/checkbox/timecode field ID.',
    ],
    [{ workflow: { endColumn: 'Cost' } }, 'workflow.endColumn: Choose a current date/datetime field ID.'],
    [{ workflow: { sortDirection: 0 } }, 'workflow.sortDirection: Accepted: 1 or -1.'],
    [{ workflow: { filters: [null] } }, 'workflow.filters: Each filter needs column, operator and value or values.'],
    [filter({ column: '' }), `workflow.filters.column: ${field}`],
    [
      filter({ operator: 'is' }),
      'workflow.filters.operator: Accepted: contains, equals, not-equals, empty, not-empty, greater, less, before, after, any-of, not-any, all-of.',
    ],
    [filter({ values: [5] }), 'workflow.filters.values: Use an array of option/member/record IDs.'],
    [
      filter({ column: 'End', operator: 'before', value: 'today', values: [] }),
      'workflow.filters.value: Use YYYY-MM-DD or an ISO timestamp with an explicit offset; relative words such as today are not stored date values.',
    ],
  ];
  for (const [config, message] of cases)
    expect(outcome(() => assertViewConfig(config, table))).toBe(`T / view.${message}`);
  // This case needs a table of its own, since State in the shared one would make the kanban layout
  // acceptable.
  expect(outcome(() => assertViewConfig({ workflow: { view: 'kanban' } }, tableOf('T', { Name: 'text' })))).toBe(
    'T / view.workflow.view: Kanban lanes require a Choice or workspace person field. Linked Crew fields can be filtered, not used as lanes.',
  );
});

test('the size of a table is that of the request that saves it', () => {
  // The revision is part of the size: 12 takes a byte more than 9 would. Bytes are compared, not
  // characters, which differ as soon as a name has letters beyond ASCII.
  const request = JSON.stringify({ table, revision: 12, recordLinksVersion: 1 });
  expect(tableRequestBytes(table, 12)).toBe(Buffer.byteLength(request));
});
