// How a model is told what it may propose: a JSON Schema of plans. What comes back is checked by `validatePlan` all
// the same.

import { actionKinds, commands } from './actions.ts';
import { objectProperties } from './creation.ts';
import { offeredFieldTypes, tableBatchSchema } from './table-batch-schema.ts';

/**
 * These three fragments are shared by the fields below. `anything` lets an object with whatever
 * members through, so its shape is told in a description at most.
 */
const text = { type: 'string' } as const;
const number = { type: 'number' } as const;
const anything = { type: 'object', additionalProperties: true } as const;

/**
 * The fields of all kinds lie side by side in one flat list, so the schema doesn't say which field
 * goes with which kind. Order matters around the spread: `objectProperties` replaces fields of the
 * same name above it, and those below replace its own.
 */
const actionProperties = {
  kind: { ...text, enum: actionKinds },
  name: text,
  fieldType: {
    ...text,
    enum: offeredFieldTypes,
    description:
      'The native image and attachments field is type photos with the column setting imageAttachments true. Older photo fields stay valid.',
  },
  options: { type: 'array', items: text },
  tableId: {
    ...text,
    description:
      'Stable id of a table on this board. Inspect the tables and select the intended one before edits that depend on it.',
  },
  timeZone: text,
  sectionId: {
    ...text,
    description: 'A current section id, or "" for Unsectioned. For table-row, table-update-row and table-move-rows.',
  },
  values: anything,
  column: anything,
  id: text,
  text,
  x: number,
  y: number,
  w: number,
  h: number,
  command: { ...text, enum: commands },
  ...objectProperties,
  view: {
    ...anything,
    description:
      'A saved view: config with widths, hidden, frozen, query and workflow {view, filters, logic, sortColumn, sortDirection, groupBy, startColumn, endColumn, statusColumn, rowHeight and further settings}; scope personal or team; locked; description.',
  },
  replacements: {
    ...anything,
    description:
      'For applying a template: tables maps source table ids that are unavailable to current target table ids, fields maps unavailable source value or back-link ids to current field ids.',
  },
  batch: tableBatchSchema,
} as const;

/**
 * Unknown names are refused both in the plan and in its actions, so a new field has to be added to
 * `actionProperties` before a model can propose it. An action needs nothing but its kind here;
 * what else that kind requires isn't expressed.
 */
export const planSchema = {
  type: 'object',
  properties: {
    summary: text,
    actions: {
      type: 'array',
      maxItems: 40,
      items: { type: 'object', properties: actionProperties, required: ['kind'], additionalProperties: false },
    },
  },
  required: ['summary', 'actions'],
  additionalProperties: false,
} as const;
