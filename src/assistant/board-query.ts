// What a model sees of a board: a sample with each request, and a tool that searches all the rest. The context is what
// the page tells of its board and its tables.

import { clamp } from '../model/clamp.ts';
import { demand, type Fields, fields, isList, isOneOf, isText } from '../model/reading.ts';
import { folded } from '../text/folded.ts';
import { editCollections } from './plan/edit-check.ts';

/**
 * The six added here are looked up in the table part of the context, see `listOf`.
 */
const collections = [...editCollections, 'rows', 'columns', 'tables', 'views', 'templates', 'drafts'] as const;

/**
 * The enum is the same list that `queryBoard` checks against, so both change together. The limits
 * of a search and its pages aren't in this schema: `queryBoard` applies them.
 */
export const boardQueryTool = {
  type: 'function',
  name: 'query_board',
  description:
    'Searches all current board objects or table rows, not only the first sample. Read-only. Use it to find all matching file names or extensions before you select, delete or edit. Page through the matches with nextOffset.',
  parameters: {
    type: 'object',
    properties: {
      collection: { type: 'string', enum: collections },
      query: { type: 'string', description: 'Words searched in each record.' },
      extension: {
        type: 'string',
        description: 'One file extension, such as otf or ttf. Leave it out when you search for type font.',
      },
      type: { type: 'string', description: 'The record type to match.' },
      offset: { type: 'integer', description: 'The first match to return.' },
      limit: { type: 'integer', description: 'How many matches to return.' },
    },
    required: ['collection'],
    additionalProperties: false,
  },
} as const;

export type BoardQueryResult = {
  readonly tableId: unknown;
  readonly tableName: unknown;
  readonly collection: string;
  /** All matches, on whatever page they are. */
  readonly total: number;
  readonly objects: readonly Fields[];
  readonly nextOffset: number | null;
};

/**
 * A record has to meet the type, the extension and the words together; what isn't given doesn't
 * count. The whole list is filtered for each page, since `total` needs all matches.
 */
export function queryBoard(context: Fields, args: Fields): BoardQueryResult {
  const { collection } = args;
  // Null and empty text count as not given.
  const [query, extension, type] = [args['query'], args['extension'], args['type']].map((value) =>
    value === null || value === '' ? undefined : value,
  );
  // " .png" becomes "png". What isn't text goes on unchanged, for the check below to refuse.
  const ending = isText(extension) ? extension.trim().replace(/^\./, '') : extension;
  demand(
    isOneOf(collection, collections) &&
      (query === undefined || isText(query, 200)) &&
      (ending === undefined || (isText(ending) && /^[a-z\d]{1,12}$/i.test(ending))),
    'Choose a board collection and a short search or extension.',
  );
  // Made once for all records, so that they share the folded query and the remembered field names.
  const contains = query && searchFor(query);
  const isFontQuery = !!query && /^fonts?$/i.test(query);
  const matches = listOf(context, collection).filter(
    (record) =>
      (type === undefined || record['type'] === type || (type === 'font' && isFont(record))) &&
      (ending === undefined || endsIn(record, [ending.toLowerCase()])) &&
      (!contains || contains(record) || (isFontQuery && isFont(record))),
  );
  // With 250 matches, an offset of 200 and no limit, `next` is 300: the slice gives the last 50
  // and `nextOffset` is null. A limit of 0 means 100, a negative one gives 1.
  const offset = clamp(wholeOf(args['offset']), 0, 50_000);
  const next = offset + clamp(wholeOf(args['limit']) || 100, 1, 100);
  const { id, name } = activeTable(context);
  return {
    tableId: id,
    tableName: name,
    collection,
    total: matches.length,
    objects: matches.slice(offset, next),
    nextOffset: next < matches.length ? next : null,
  };
}

/**
 * Drops fractions, and turns NaN and whatever isn't a number into 0. Infinity passes, for the
 * clamp to bound.
 */
const wholeOf = (value: unknown): number => (typeof value === 'number' ? Math.trunc(value) || 0 : 0);

const activeTable = (context: Fields): Fields => fields(fields(context['table'])['table']);

/**
 * Gives an empty list for what the context lacks, so a search there finds nothing instead of
 * failing.
 */
function listOf(context: Fields, collection: (typeof collections)[number]): Fields[] {
  const { tables, templates, draft } = fields(context['table']);
  const { rows, columns, savedViews } = activeTable(context);
  const drafts = fields(draft)['tables'];
  // The lists of the table come after the spread, so they win over fields of the same name in the
  // context.
  const lists: Fields = { ...context, rows, columns, tables, views: savedViews, templates, drafts };
  const list = lists[collection];
  return isList(list) ? list.map(fields) : [];
}

const fontEndings = ['otf', 'ttf', 'woff', 'woff2', 'eot'];

const isFont = (record: Fields): boolean => endsIn(record, fontEndings);

/**
 * Expects endings in lower case and without a dot. The dot it adds keeps a name like "notes-otf"
 * from counting as a font.
 */
function endsIn({ name }: Fields, endings: readonly string[]): boolean {
  return isText(name) && endings.some((ending) => name.toLowerCase().endsWith(`.${ending}`));
}

/** Finds what a search in the JSON of a record would find, names of fields included, in a fraction of the time. */
function searchFor(query: string): (value: unknown) => boolean {
  const text = folded(query);
  // Only this can span several fields.
  if (/["\\{}[\]:,]/.test(text)) return (record) => folded(JSON.stringify(record)).includes(text);
  // Only digits, signs, a point and the e of an exponent can stand in a written number. Other
  // queries needn't turn numbers into text.
  const isNumeric = /^[-+.\de]+$/.test(text);
  const names = new Map<string, boolean>();
  const isNamed = (name: string): boolean => {
    // With `??`, a remembered false counts as known, too.
    const known = names.get(name) ?? name.toLowerCase().includes(text);
    names.set(name, known);
    return known;
  };
  // Stops at the first hit. Without punctuation a query can't reach from one value into the next,
  // so each can be searched alone. Undefined matches nothing, as JSON leaves such fields out.
  const contains = (value: unknown): boolean => {
    if (typeof value === 'string') return folded(value).includes(text);
    if (typeof value === 'number') return isNumeric && String(value).includes(text);
    if (typeof value !== 'object' || value === null) return value !== undefined && String(value).includes(text);
    if (isList(value)) return value.some(contains);
    for (const name in value) if (isNamed(name) || contains((value as Fields)[name])) return true;
    return false;
  };
  return contains;
}

/** The first of everything, with the long texts cut and the number of all beside it. */
export function sampledContext(context: Fields): Fields {
  // A copy of the top level only: lists and records are replaced in it below, and the caller's
  // context stays as it is.
  const sample: Record<string, unknown> = { ...context };
  for (const collection of editCollections) {
    const list = context[collection];
    if (!isList(list)) continue;
    sample[`${collection}Count`] = list.length;
    // Of 5000 items, 60 remain beside an `itemsCount` of 5000. Each is copied before its text is
    // cut to 1000 characters, and the code of a widget gives way to a mark that there is one.
    sample[collection] = list.slice(0, 60).map((value) => {
      const record = { ...fields(value) };
      if (isText(record['text'])) record['text'] = record['text'].slice(0, 1000);
      if (record['widget']) record['widget'] = { available: true };
      return record;
    });
  }
  if (context['table']) sample['table'] = sampledTables(fields(context['table']));
  return sample;
}

/**
 * Takes the pictures from the members and cuts the open table to 20 rows, with `rowCount` telling
 * how many there are. Columns, drafts and the rest pass whole. Without an open table there is no
 * `rowCount`.
 */
function sampledTables(tables: Fields): Fields {
  const { members, table } = tables;
  const sample: Record<string, unknown> = { ...tables };
  if (isList(members)) sample['members'] = members.map(fields).map(({ avatar, ...member }) => member);
  if (!table) return sample;
  const rows = fields(table)['rows'];
  const all = isList(rows) ? rows : [];
  return { ...sample, table: { ...fields(table), rowCount: all.length, rows: all.slice(0, 20) } };
}
