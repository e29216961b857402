// What a model sees of the board and of what its tools answered. Both are cut down to what it needs: the whole stays
// on the board and in the receipts of the jobs.

import { type Fields, fields, isList, isObject, isText, readJson } from '../../model/reading.ts';
import type { ToolResult } from '../conversation/conversation.ts';
import { toolRow } from '../conversation/tool-rows.ts';
import { sha256 } from './fingerprint.ts';

const capabilities = {
  batch:
    'table-batch creates connected tables. The Name field is filled automatically. Give columns by key, name, type and config; give rows by key, with values keyed by the Name field, display names or local column keys. Links are arrays of "@table.recordKey" references.',
  settings:
    'Saved views, templates and the undo and redo of tables have action kinds of their own. query_board with the collections views, templates and drafts gives their ids. There is no email field type or format.',
};

/** In characters of the text. */
const sampleLimit = 16_000;
const columnsLimit = 20_000;

/** The board and its open table as text, from what an inspection of the board answered. */
export function snapshot(current: unknown): string {
  const { boardKey, data } = fields(current);
  const { boardName, access, table: context } = fields(data);
  const { access: tableAccess, templates, draft, enabled, activeTableId, tables, table: active } = fields(context);
  const table: Record<string, unknown> = {
    capabilities,
    templates: pick(templates, ['id', 'name']),
    draft,
    enabled,
    id: activeTableId || fields(active)['id'],
    tables: pick(tables, ['id', 'name', 'recordCount']),
  };
  const encode = () => encoded({ boardKey, boardName, access: access || tableAccess, table });
  if (isObject(active)) {
    const { name, columns, savedViews, rows } = active;
    const records = isList(rows) ? rows : [];
    const sample = records.slice(0, 10);
    Object.assign(table, { name, columns, savedViews, rows: sample, recordCount: records.length });
    while (sample.length > 0 && encode().length > sampleLimit) sample.pop();
    if (encode().length > columnsLimit) table['columns'] = pick(columns, ['id', 'name', 'type']);
  }
  table['sampled'] = true;
  return encode();
}

const pick = (list: unknown, keys: readonly string[]) =>
  (isList(list) ? list : []).map((entry) => Object.fromEntries(keys.map((key) => [key, fields(entry)[key]])));

const encoded = (value: unknown): string =>
  JSON.stringify(value, (key, field: unknown) => {
    if (key === 'audit' || key === 'avatar') return undefined;
    return isText(field) && field.length > 500 ? `${field.slice(0, 500)} [truncated; query for full value]` : field;
  });

/** What the model sees of a tool's result: the very same object if nothing of it is left out. */
export function toolResult(tool: string, args: unknown, result: ToolResult): ToolResult {
  if (result.isError) return result;
  const kept = toolRow(tool)?.kept;
  if (kept === 'job') return withTexts(result, withoutImages);
  if (kept === 'change' && changesOnlyTables(args)) return withTexts(result, withoutTableLists);
  return result;
}

/** The result with the texts that hold JSON put differently; `undefined` leaves a text as it is. */
function withTexts(result: ToolResult, put: (value: unknown) => unknown): ToolResult {
  const content = result.content.map((part) => {
    const next = part.type === 'text' ? put(readJson(part.text)) : undefined;
    return next === undefined ? part : { ...part, text: JSON.stringify(next) };
  });
  return content.every((part, index) => part === result.content[index]) ? result : { ...result, content };
}

function changesOnlyTables(args: unknown): boolean {
  const call = fields(isText(args) ? readJson(args) : args);
  const actions = call['actions'] ?? fields(call['plan'])['actions'];
  return (
    isList(actions) && actions.length > 0 && actions.every((action) => /^table-/.test(String(fields(action)['kind'])))
  );
}

/** The receipt of a change, as it is or under `value`, without its lists of changes and tables. */
function withoutTableLists(value: unknown): unknown {
  const trimmed = (receipt: unknown): Fields | undefined => {
    if (!isObject(receipt) || !('executed' in receipt)) return undefined;
    const { changes: _, table, ...rest } = receipt;
    if (!isObject(table)) return table === undefined ? rest : { ...rest, table };
    const { tables: __, ...summary } = table;
    return { ...rest, table: summary };
  };
  const inner = trimmed(fields(value)['value']);
  return trimmed(value) ?? (inner && { ...fields(value), value: inner });
}

const deepest = 64;
/** From here on a text that looks like JSON is searched for images. */
const longText = 12_000;

/** A saved job with receipts in place of its images; `undefined` if it has none. */
function withoutImages(job: unknown): unknown {
  let images = 0;
  const clean = (value: unknown, depth: number): unknown => {
    if (depth > deepest)
      return { notice: 'This nested receipt stays in the saved job. Inspect the job that it came from by its id.' };
    if (isText(value)) {
      const inner = value.length > longText && /^[[{]/.test(value) ? readJson(value) : undefined;
      return inner === undefined ? value : JSON.stringify(clean(inner, depth + 1));
    }
    if (isList(value)) return value.map((entry) => clean(entry, depth + 1));
    if (!isObject(value)) return value;
    const { type, mimeType, data } = value;
    if (type !== 'image' || !isText(data))
      return Object.fromEntries(Object.entries(value).map(([key, field]) => [key, clean(field, depth + 1)]));
    images++;
    const imageReceipt = { bytes: Buffer.from(data, 'base64').length, sha256: sha256(data) };
    return { type, mimeType, imageReceipt, notice: imageNotice };
  };
  const cleaned = clean(job, 0);
  return images > 0 ? cleaned : undefined;
}
const imageNotice = 'The image itself stays in the saved job. capture_board shows the board as it is now.';
