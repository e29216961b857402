// What keeps a model from guessing: free moves need a destination that the user has named, and the small model
// changes nothing but a few simple values.

import { type Fields, fields, isFlag, isList, isObject, isOneOf, isText } from '../../model/reading.ts';
import type { FieldType } from '../../tables/field-types.ts';
import type { Table } from '../../tables/table.ts';
import { Refusal } from '../refusal.ts';
import { type Conversation, type Job, jobsOf, type Run } from './conversation.ts';
import { toolNames, toolRow } from './tool-rows.ts';

type Plan = { readonly actions: readonly Fields[] };

/** Layouts know where things go. A plain move has to repeat coordinates of this very request (`text`). */
export function assertDestination({ actions }: Plan, text: unknown): void {
  if (typeof text !== 'string') return;
  for (const action of actions) {
    const values = action['kind'] === 'move' ? action : action['kind'] === 'update' ? fields(action['patch']) : {};
    for (const key of ['x', 'y'])
      if (values[key] !== undefined && !names(text, key, String(values[key])))
        throw new Refusal(
          `The destination for this move is not specified with ${key} coordinates in the current request. Where should I move it? Choose explicit coordinates or a supported layout action.`,
          'NEEDS_DESTINATION',
        );
  }
}

/** Whether the text says `key = value`. A point may end the sentence, but not go on with the number. */
const names = (text: string, key: string, value: string) =>
  new RegExp(`\\b${key}\\s*[=:]\\s*${value.replace(/\W/g, '\\$&')}(?!\\.?\\d)`, 'i').test(text);

/** The tools that the small model may be offered. */
export const narrowTools: ReadonlySet<string> = new Set(toolNames.filter((name) => toolRow(name)?.narrow));

const simpleTypes: readonly FieldType[] = [
  'text',
  'longtext',
  'number',
  'choice',
  'checkbox',
  'date',
  'datetime',
  'duration',
];

/** What is read of the board as the assistant inspects it: the table that is open. */
export type InspectedTable = { readonly data?: { readonly table?: { readonly table?: Table } } };

/** The small model may change up to two simple values of up to five existing records. */
export function assertNarrowPlan(plan: unknown, current?: InspectedTable): void {
  const { actions } = fields(plan);
  if (!isList(actions, 5) || actions.length === 0 || !actions.every(isNarrow))
    throw new Refusal(
      'This request exceeds the narrow existing-record edit scope. Continue with Orvik from the saved checkpoint; do not repeat completed actions.',
      'NARROW_SCOPE',
    );
  if (!current) return;
  const table = current.data?.table?.table;
  if (!table) throw new Refusal('Choose an active table before a narrow edit.', 'NARROW_SCOPE');
  for (const { tableId, id, values } of actions) {
    if (tableId !== table.id || !table.rows.some((row) => row.id === id))
      throw new Refusal(`${table.name}.record: Choose current active-table record IDs.`, 'NARROW_SCOPE');
    for (const key of Object.keys(values)) assertSimpleField(table, key);
  }
}

type NarrowAction = { tableId: string; id: string; values: Fields };

function isNarrow(action: unknown): action is NarrowAction {
  const { kind, tableId, id, values } = fields(action);
  const isNamed = kind === 'table-update-row' && isText(tableId) && isText(id) && tableId !== '' && id !== '';
  if (!isNamed || !isObject(values)) return false;
  const cells = Object.values(values);
  return (
    cells.length <= 2 &&
    cells.every((cell) => cell === null || isText(cell) || isFlag(cell) || typeof cell === 'number')
  );
}

function assertSimpleField({ name, columns }: Table, key: string): void {
  const column = columns.find((column) => column.id === key || column.name === key);
  if (!column) {
    const choices = columns.map((column) => column.name).join(' or ');
    throw new Refusal(`${name} / ${key}.values: Choose ${choices}.`, 'INVALID_ACTION', 400);
  }
  if (!isOneOf(column.type, simpleTypes))
    throw new Refusal(`${name} / ${column.name}: Complex field needs Orvik.`, 'NARROW_SCOPE');
}

/** What the main model is told when it goes on where the small one was refused. */
export function fallbackCheckpoint(conversation: Conversation, run: Run) {
  const { message, code, status, callId } = run.nativeFailure ?? {};
  const isOfRun = ({ status, boardKey, requestId }: Job) =>
    status === 'completed' &&
    boardKey === run.boardKey &&
    (requestId === run.id || (run.continuationOf !== undefined && requestId === run.continuationOf));
  return {
    reason: { message, code, status, callId },
    boardKey: run.boardKey,
    requestId: run.id,
    completedJobs: jobsOf(conversation)
      .filter(isOfRun)
      .slice(-20)
      .map(({ id, name, status, boardKey }) => ({ id, name, status, boardKey, resultReference: 'inspect_job' })),
    instruction:
      'The app refused a change, which ended the narrow Semra attempt. Continue the existing task with the actual error above and the full conversation, which is retained. Never repeat a completed job; check what remains against the receipts of the saved state. If the error needs a choice of the user, ask one focused question.',
  };
}
