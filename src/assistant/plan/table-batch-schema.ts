// How a model asks for several connected new tables at once, as a JSON Schema. It can't know the ids that they will
// get, so the tables, fields and records of one batch name each other by keys.

import { type FieldType, types } from '../../tables/field-types.ts';

/** All field types in the order in which models are offered them, the everyday ones first. */
const everyday: readonly FieldType[] = [
  'text',
  'longtext',
  'number',
  'formula',
  'choice',
  'multi',
  'checkbox',
  'person',
  'date',
  'daterange',
  'duration',
  'timecode',
  'source',
  'asset',
  'linked',
  'group',
  'filename',
  'thumbnail',
  'notes',
  'link',
  'created',
  'modified',
  'createdBy',
  'modifiedBy',
  'record',
  'lookup',
  'count',
  'rollup',
  'datetime',
  'datetimerange',
  'photos',
];
export const offeredFieldTypes: readonly FieldType[] = [...new Set([...everyday, ...types])];

const text = { type: 'string' } as const;
const anything = { type: 'object', additionalProperties: true } as const;

/** A record with these members and no others. */
const record = <Properties extends object>(properties: Properties, required: readonly (keyof Properties)[]) =>
  ({ type: 'object', properties, required, additionalProperties: false }) as const;

const column = record(
  {
    key: text,
    name: text,
    type: { type: 'string', enum: offeredFieldTypes },
    options: { type: 'array', items: text, description: 'The choices of a choice or multi field.' },
    config: {
      ...anything,
      description:
        'Field settings. The native image and attachments field is type photos with imageAttachments true. record: targetTable, multiple. lookup: linkColumn, lookupColumn. formula: formula. rollup: sourceTable, sourceLinkColumn, lookupColumn, aggregate, or linkColumn, lookupColumn, aggregate. References to tables and fields may be ids or local aliases.',
    },
  },
  ['key', 'name', 'type'],
);

const row = record(
  {
    key: text,
    values: {
      ...anything,
      description: 'Keyed by exact display column names. Record links are arrays of record aliases.',
    },
  },
  ['key', 'values'],
);

const table = record(
  {
    key: { ...text, description: 'The local alias key of the table.' },
    name: text,
    timeZone: text,
    columns: { type: 'array', maxItems: 39, items: column },
    rows: { type: 'array', maxItems: 1000, items: row },
  },
  ['key', 'name', 'columns', 'rows'],
);

export const tableBatchSchema = {
  ...record(
    {
      timeZone: { ...text, description: 'The time zone of tables that name none. UTC when absent.' },
      tables: { type: 'array', minItems: 1, maxItems: 8, items: table },
    },
    ['tables'],
  ),
  description:
    'Creates connected new tables in one atomic transaction. The app allocates the stable ids, makes the links and verifies storage. Local aliases name things inside the batch: "@tableKey" a table, "@tableKey.columnKey" a field, "@tableKey.recordKey" a record. Names of existing tables are refused: inspect those and edit them by id. Links to other boards are not possible. The primary Name text field is automatic; its key is "name".',
} as const;
