// The strict gate for view configurations that the assistant writes. Its sentences tell what would be accepted.

import { isolated } from '../../model/isolated.ts';
import { type Fields, isObject, isText, isWithin } from '../../model/reading.ts';
import { endTypes, type FieldType, groupableTypes, laneTypes, scheduleTypes } from '../field-types.ts';
import type { Table } from '../table.ts';
import { dateOnly, toInstant } from '../values/dates.ts';
import type { ViewConfig } from '../views/view-config.ts';

/**
 * A setting missing from this list is refused, so a new one in `ViewConfig` has to be added here,
 * or in `optionKeys` when it belongs under `workflow`.
 */
const configKeys = ['widths', 'hidden', 'frozen', 'query', 'workflow'];
/**
 * Being listed only lets the name through. What the value may be is decided by a separate check in
 * `checkOptions`.
 */
const optionKeys = [
  'view',
  'filters',
  'logic',
  'sortColumn',
  'sortDirection',
  'groupBy',
  'sections',
  'collapsed',
  'rowHeight',
  'startColumn',
  'endColumn',
  'statusColumn',
  'cardFields',
  'hideEmptyLanes',
  'assignees',
  'calendarMode',
  'calendarDate',
  'timelineStart',
  'sidebarWidth',
  'sectionLinks',
  'selectedRows',
];
const operators = [
  'contains',
  'equals',
  'not-equals',
  'empty',
  'not-empty',
  'greater',
  'less',
  'before',
  'after',
  'any-of',
  'not-any',
  'all-of',
];
const currentField = 'Choose a current field ID.';

type Check = (key: string, value: unknown, accept: (value: unknown) => boolean, reason: string) => void;
type HasField = (id: unknown, types?: ReadonlySet<FieldType>) => boolean;

/** A copy of the configuration, or the first thing in it that the table can't show. */
export function assertViewConfig(config: unknown, table: Table): ViewConfig {
  // An undefined value passes unseen, which makes each setting optional by default. Callers that
  // need a value pass `?? null`, so that its absence reaches `accept`.
  const check: Check = (key, value, accept, reason) => {
    if (value !== undefined && !accept(value)) throw new Error(`${isolated(table.name)} / view.${key}: ${reason}`);
  };
  // The empty id counts as "no field chosen" and passes, even when `types` is given. A caller that
  // needs a real field has to rule it out itself, as `checkFilter` does.
  const hasField: HasField = (id, types) =>
    id === '' || table.columns.some((column) => column.id === id && (!types || types.has(column.type)));

  check('config', config ?? null, fits, 'Use an object of at most 24 KB.');
  // The checks from here on read the copy, and the copy is what is returned, so later changes to
  // the caller's object can't get past them. JSON drops undefined members but keeps null, and a
  // null `hidden` is refused, not taken as left out.
  const copy = JSON.parse(JSON.stringify(config)) as Fields;
  // The name itself is handed over as the value, so `oneOf` tests the key and the message points
  // at it.
  for (const key of Object.keys(copy))
    check(key, key, oneOf(configKeys), `Accepted settings: ${configKeys.join(', ')}.`);
  const { widths, hidden, frozen, query, workflow } = copy;
  check('hidden', hidden, listUpTo(40), 'Use an array of at most 40 field IDs.');
  check('widths', widths, isObject, 'Use an object keyed by field IDs.');
  check('frozen', frozen, (count) => Number.isInteger(count) && isWithin(count, 0, 40), 'Use an integer from 0 to 40.');
  check('query', query, (text) => isText(text, 1000), 'Use text of at most 1000 characters.');
  check('workflow', workflow, isObject, 'Use an object of layout and filter settings.');
  // Has to follow the check of `hidden` above: only an array or undefined gets here, which is what
  // the cast relies on.
  for (const id of (hidden as unknown[]) ?? []) check('hidden', id, (id) => hasField(id), currentField);
  for (const [id, width] of Object.entries(widths ?? {})) {
    check('widths', id, (id) => hasField(id), currentField);
    check('widths', width, (width) => isWithin(width, 20, 2000), 'Widths must be 20–2000 pixels.');
  }
  if (workflow) checkOptions(workflow as Fields, table, check, hasField);
  return copy;
}

/**
 * Returns nothing: a fault leaves by the error that `check` throws. Keys get the prefix
 * `workflow.`, so a bad row height is reported under `view.workflow.rowHeight`.
 */
function checkOptions(options: Fields, table: Table, check: Check, hasField: HasField): void {
  const checkOption: Check = (key, value, accept, reason) => check(`workflow.${key}`, value, accept, reason);
  // The list is both the test and the text of the message, so the two can't drift apart.
  const checkChoice = (key: string, choices: readonly unknown[]) =>
    checkOption(key, options[key], oneOf(choices), `Accepted: ${choices.join(', ')}.`);
  const checkField = (key: string, types?: ReadonlySet<FieldType>) => {
    const reason = types ? `Choose a current ${[...types].join('/')} field ID.` : currentField;
    checkOption(key, options[key], (id) => hasField(id, types), reason);
  };

  checkChoice('view', ['table', 'kanban', 'schedule', 'gantt']);
  // Here the table is tested, not the option. `table.columns` is passed only because it is defined
  // and so not skipped; `accept` ignores it. A board without a lane field is refused even when
  // `statusColumn` is left out.
  if (options['view'] === 'kanban')
    checkOption(
      'view',
      table.columns,
      () => table.columns.some(({ type }) => laneTypes.has(type)),
      'Kanban lanes require a Choice or workspace person field. Linked Crew fields can be filtered, not used as lanes.',
    );
  for (const key of Object.keys(options))
    checkOption(key, key, oneOf(optionKeys), `Accepted settings: ${optionKeys.join(', ')}`);
  // Looks at the length only. The loops over `filters` and `cardFields` further down depend on it,
  // as they cast to arrays.
  for (const key of ['filters', 'collapsed', 'cardFields', 'assignees', 'selectedRows'])
    checkOption(key, options[key], listUpTo(1000), 'Use an array of at most 1000 entries.');
  checkOption(
    'rowHeight',
    options['rowHeight'],
    oneOf(['short', 'medium', 'tall', 'extra']),
    'Accepted: short (24px), medium (28px), tall (64px), extra (104px).',
  );
  checkChoice('calendarMode', ['day', 'week', 'month']);
  for (const key of ['calendarDate', 'timelineStart']) checkOption(key, options[key], dateOnly, 'Use YYYY-MM-DD.');
  for (const key of ['hideEmptyLanes', 'sections'])
    checkOption(key, options[key], (value) => typeof value === 'boolean', 'Use true or false.');
  checkOption(
    'sidebarWidth',
    options['sidebarWidth'],
    (width) => isWithin(width, 130, 320),
    'Use a width of 130–320 pixels.',
  );
  // Every key has to be a section of this table, so a table without sections accepts only an empty
  // map. Group ids need only be strings; they are not looked up.
  checkOption(
    'sectionLinks',
    options['sectionLinks'],
    (links) =>
      isObject(links) &&
      Object.keys(links).every((id) => table.sections?.some((section) => section.id === id)) &&
      Object.values(links).every((group) => typeof group === 'string'),
    'Map current Section IDs to board Group IDs; these are navigation links only.',
  );
  checkField('sortColumn');
  checkField('groupBy', groupableTypes);
  checkField('statusColumn', laneTypes);
  checkField('startColumn', scheduleTypes);
  checkField('endColumn', endTypes);
  checkChoice('logic', ['all', 'any']);
  checkOption('sortDirection', options['sortDirection'], oneOf([1, -1]), 'Accepted: 1 or -1.');
  // The object check has to come before `checkFilter`, which takes the entry apart and would fail
  // on null with an error that names no setting.
  for (const filter of (options['filters'] as unknown[]) ?? []) {
    checkOption('filters', filter, isObject, 'Each filter needs column, operator and value or values.');
    checkFilter(filter as Fields, checkOption, hasField);
  }
  for (const id of (options['cardFields'] as unknown[]) ?? [])
    checkOption('cardFields', id, (id) => hasField(id), currentField);
}

/**
 * Column and operator are required, hence the `?? null`; `values` is optional.
 */
function checkFilter({ column, operator, value, values }: Fields, checkOption: Check, hasField: HasField): void {
  checkOption('filters.column', column ?? null, (id) => id !== '' && hasField(id), currentField);
  checkOption('filters.operator', operator ?? null, oneOf(operators), `Accepted: ${operators.join(', ')}.`);
  checkOption(
    'filters.values',
    values,
    (values) => listUpTo(1000)(values) && (values as unknown[]).every((id) => typeof id === 'string'),
    'Use an array of option/member/record IDs.',
  );
  // The operator has passed `oneOf` by now, so the cast to a string holds.
  const comparesDates = hasField(column, scheduleTypes) && ['equals', 'before', 'after'].includes(operator as string);
  // A date comparison needs something to compare with. `values` alone will do, but a `value` is
  // checked even beside it, and with neither, null is sent on to the check. Operators such as
  // `empty` on a date field skip this.
  if (comparesDates && (value !== undefined || values === undefined))
    checkOption(
      'filters.value',
      value ?? null,
      (value) => dateOnly(value) || toInstant(value) !== undefined,
      'Use YYYY-MM-DD or an ISO timestamp with an explicit offset; relative words such as today are not stored date values.',
    );
}

/**
 * The limit counts the characters of the JSON text, so keys, quotes and brackets use it up too.
 */
function fits(config: unknown): boolean {
  return isObject(config) && JSON.stringify(config).length <= 24_000;
}

/**
 * Compares without conversion: the text '1' is not the number 1 that `sortDirection` accepts.
 */
function oneOf(choices: readonly unknown[]): (value: unknown) => boolean {
  return (value) => choices.includes(value);
}

function listUpTo(longest: number): (value: unknown) => boolean {
  return (value) => Array.isArray(value) && value.length <= longest;
}
