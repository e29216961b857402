// What a model can look up about the app before it chooses how to perform a task. These texts name actions, settings
// and limits exactly as the program knows them: change both together.

import { type Fields, fields } from '../model/reading.ts';
import { aggregates } from '../tables/table.ts';
import { commands, kindsOf } from './plan/actions.ts';
import { layoutKinds } from './plan/arrangement.ts';
import { objectKinds, objectProperties } from './plan/creation.ts';

/**
 * Takes no arguments. In strict mode a schema has to forbid additional properties and name each of
 * its own as required, which an empty one does without a list. An argument added here would have
 * to go into `required` as well, even one that may be left out; its type would then have to allow
 * null. `boardQueryTool` has optional arguments and doesn't ask for strict mode.
 */
export const capabilitiesTool = {
  type: 'function',
  name: 'list_app_capabilities',
  description:
    'Lists the native app actions and their arguments. Inspect them before you choose how to perform a task.',
  parameters: { type: 'object', properties: {}, additionalProperties: false },
  strict: true,
} as const;

export const exampleBatch = {
  kind: 'table-batch',
  batch: {
    tables: [
      {
        key: 'clients',
        name: 'Clients',
        columns: [{ key: 'city', name: 'City', type: 'text' }],
        rows: [{ key: 'c1', values: { Name: 'Harbour Films', City: 'Halifax' } }],
      },
      {
        key: 'orders',
        name: 'Orders',
        columns: [
          { key: 'client', name: 'Client', type: 'record', config: { targetTable: '@clients', multiple: false } },
          {
            key: 'place',
            name: 'Client city',
            type: 'lookup',
            config: { linkColumn: '@orders.client', lookupColumn: '@clients.city' },
          },
        ],
        rows: [{ key: 'o1', values: { Name: 'Spring spot', Client: ['@clients.c1'] } }],
      },
    ],
  },
};

/**
 * One subject to an entry, joined by line breaks into the single text that `capabilities` hands
 * out. The example and the names of the aggregates are filled in from the code when the module
 * loads, so they follow it by themselves. All else is written by hand: the kinds of operations,
 * their arguments, the field types and the functions of formulas. The names "views", "templates"
 * and "drafts" have to be collections that `queryBoard` accepts, or a model that follows these
 * lines is refused.
 */
const tableInstructions = [
  'Image attachments are a field of type photos with imageAttachments true, in a single table-column as well as in a batch.',
  'Never migrate or delete existing fields unless the user asks for it.',
  `Create new tables with table-batch: tables of key, name, columns (key, name, type, config) and rows (key, values). The Name text field is automatic. Values accept exact display names, local column keys or "@table.columnKey" aliases as keys; links are lists of "@table.recordKey" aliases. Give calculated fields no copied values. Unsupported types and settings are refused before saving, together with accepted alternatives. Email is neither a type nor a format: ask whether text will do. Example: ${JSON.stringify(exampleBatch)}`,
  'Saved views: list them with query_board on "views". table-view-save takes name and view {scope: personal or team, locked, description, config}; config has widths, hidden, frozen, query and workflow {view: table, kanban, schedule or gantt; filters with operator equals; logic: all or any; sortColumn with sortDirection 1 or -1; groupBy; startColumn, endColumn and statusColumn; rowHeight: short, medium, tall or extra}. An id, or the exact name of a single existing view, updates that view instead of duplicating it. Compatible view saves and deletions may share one plan. Kanban lanes come only from choice or person fields. table-view-apply and table-view-delete take the id of a view; table-view-settings takes view {config} for the current table.',
  'Templates: list them with query_board on "templates". table-template-save keeps only the schema, in the local library of the account. table-template-apply works only on a table with no records and takes explicit replacements {tables, fields} for tables and fields that are unavailable; cross-board replacements without grants need the native picker. table-template-delete takes the id. table-undo and table-redo use the shared guarded history, which includes templates and view settings.',
  'Rejected drafts: list them with query_board on "drafts". Repair them with normal edits by exact ids; remove a rejected setting such as format by setting it to null. Retry uncertain saves instead of building the records again.',
  'Tables: each has a stable id and a schema, records, sections and views of its own. table-select opens one, table-create adds one, table-reorder takes all ids, and table-delete reviews what refers to the table. Every edit names its table; ask when it is ambiguous.',
  'Security operations are checked for ownership and go one at a time: table-work-policy takes column {assignee, status, start, finish, notes, photos, states}; table-share-records takes column {sourceTable, destinationBoard, recordIds, fieldIds}; table-revoke-sharing takes the id of the grant. Assigned work may change only the policy’s fields of directly assigned records. Find approved records of other boards with search_reference_records, and resolve board names with list_boards. Team-visible destinations need explicit confirmation (confirmTeam true). Changes of visibility invalidate existing grants. Cross-board links use the referenceSources of the context, and only granted records and fields are visible.',
  `Field types: record links hold stable row ids; a person is a member id, and a crew is a linked record. Lookups and rollups read through a link, or rollups from a source table that links back; the aggregates are ${aggregates.join(', ')}. Formulas refer to fields as {Field name} and know DURATION, DATEDIFF, DATEADD, DATE, IF, IFERROR and COALESCE among others. Date-times are ISO timestamps with explicit offsets.`,
  'Use exact row, column and section ids. Deleting a column reports the fields that block it; column names resolve within one table only. Table edits run separately from other edits. table-move-rows takes row ids and a sectionId, "" for Unsectioned; a row’s section is set apart from its values. table-reorder-sections lists every section; parentId in the patch of table-update-section changes its nesting. Inspect the ids after you create sections, and verify saved assignments after edits.',
].join('\n');

/**
 * Only `table.enabled` depends on the context; a context without a table gives false there instead
 * of an error. The operations and instructions for tables are given in either case, so that flag
 * alone tells whether tables can be used. Kinds, arguments and commands come from the modules of
 * the plan, and what is added there appears here by itself. The sentences beside them don't: a new
 * layout or a new way to edit needs its words here, too. The imported lists are handed out
 * themselves, not as copies, so a caller mustn't alter them.
 */
export const capabilities = (context: Fields) => ({
  execution:
    'Native actions return their actual results in the same conversation. A successful table receipt already verifies the saved state: inspect only missing calculation details or uncertain outcomes. Explicit previews wait for the user.',
  objectKinds,
  objectArguments: objectProperties,
  layoutKinds,
  layout:
    'fit-groups restores the automatic boundaries of groups around their actual contents without moving assets, and keeps collapsed groups collapsed. arrange-grid and arrange-media take itemIds, groupIds, columns and gap; align takes an alignment and distribute an axis. Query exact ids first.',
  objectEditing:
    'select, delete, duplicate, update, ungroup and stack name a collection and exact ids. The patch of an update may change styles, text, geometry, group membership, widget code, checklist content, locks and visibility, never identity, asset or type. Items are stacked among those of their own layer: to raise one that is alone on its layer, stack the layer.',
  creation:
    'note, checklist, widget, drawing, reference from a registered assetId, group from memberIds, and palette. Query the new ids before follow-up edits.',
  table: {
    enabled: !!fields(context['table'])['enabled'],
    operations: kindsOf('table'),
    instructions: tableInstructions,
  },
  commands,
  boundaries:
    'Native permissions, locked objects, the identity of the board, the user’s transfer decisions and Undo stay in force. File pickers, sharing, account, publication and other interactive commands only open the existing controls. There is no arbitrary file system or shell access, no access to credentials, no sending of email and no hidden account change. Explain a missing capability precisely, and never invent success.',
});
