/*
 * Checks what a model is told in place of full data. `snapshot` turns a board into JSON with a
 * sample of its open table, and the tests raise the lengths until rows and then descriptions give
 * way. `toolResult` shortens what a tool answered: images become receipts and table edits lose
 * their lists. Results to which neither applies must come back as the same object, not as an equal
 * copy.
 */
import { expect, test } from 'vitest';
import type { ToolResult } from '../conversation/conversation.ts';
import { sha256 } from './fingerprint.ts';
import { snapshot, toolResult } from './model-context.ts';

const text = (value: unknown) => ({ type: 'text' as const, text: JSON.stringify(value) });

/** A board whose open table has this many rows of this length, and fields with a description of that length. */
function board(rows: number, length: number, description = 0) {
  const columns = Array.from({ length: 40 }, (_, index) => {
    return { id: `c${index}`, name: `Field ${index}`, type: 'text', description: 'd'.repeat(description) };
  });
  // `audit` and `avatar` are there to be dropped; the first test expects rows without them.
  const row = {
    id: 'r',
    audit: { created: 1 },
    values: { c0: 'v'.repeat(length), c1: [{ avatar: 'a', name: 'Ana' }] },
  };
  const table = { id: 't', name: 'Shots', columns, rows: Array(rows).fill(row) };
  const data = {
    boardName: 'Film',
    table: { access: 'editor', enabled: true, tables: [{ ...table, recordCount: rows }], table },
  };
  return { boardKey: 'b', revision: 3, data };
}

// Twelve rows go in and ten come out, while `recordCount` still says 12. The value is 501
// characters long, one more than is kept, so it is cut at 500 and marked.
test('a model sees a sample of the open table', () => {
  const { access, table } = JSON.parse(snapshot(board(12, 501)));
  expect(access).toBe('editor');
  expect(table).toMatchObject({ id: 't', tables: [{ id: 't', name: 'Shots', recordCount: 12 }], recordCount: 12 });
  expect(table.rows).toHaveLength(10);
  const cut = `${'v'.repeat(500)} [truncated; query for full value]`;
  expect(table.rows[0]).toEqual({ id: 'r', values: { c0: cut, c1: [{ name: 'Ana' }] } });
});

// The 40 descriptions take 10,800 characters at 270 each, which leaves room for four rows. At 400
// they take 16,000 and no row stays. At 500 they would take 20,000 by themselves, so they go as
// well.
test('records go before fields where the sample is too long', () => {
  const cases: [number, number, string][] = [
    // length of a description; rows that stay; what is told of a field
    [270, 4, 'id name type description'],
    [400, 0, 'id name type description'],
    [500, 0, 'id name type'],
  ];
  for (const [description, rows, keys] of cases) {
    const seen = snapshot(board(12, 400, description));
    const { table } = JSON.parse(seen);
    expect(seen.length).toBeLessThan(20_100);
    expect([table.rows.length, Object.keys(table.columns[0]).join(' ')]).toEqual([rows, keys]);
  }
});

test('a board without tables has a short snapshot', () => {
  const { table } = JSON.parse(snapshot({ boardKey: 'b', data: { table: { enabled: false, draft: null } } }));
  expect(Object.keys(table)).toEqual(['capabilities', 'templates', 'draft', 'enabled', 'tables', 'sampled']);
  // A board that has no data at all must not fail either.
  expect(() => snapshot({ boardKey: 'b' })).not.toThrow();
});

test('images of a saved job are told by their receipts', () => {
  const image = { type: 'image', mimeType: 'image/png', data: Buffer.from('pixels').toString('base64') };
  // `bytes` counts the decoded picture, 6 for `pixels`, but the hash is taken over the base64
  // text.
  const receipt = { bytes: 6, sha256: sha256(image.data) };
  // JSON inside a JSON string: the image in it has to be replaced too, and the string must still
  // parse afterwards.
  const inner = JSON.stringify({ image, log: 'l'.repeat(12_000) });
  const job: ToolResult = { content: [text({ result: { content: [image] }, inner }), text({ a: 1 })] };
  const [seen, other] = toolResult('inspect_job', {}, job).content;
  const { result, inner: cleaned } = JSON.parse((seen as { text: string }).text);
  expect(result.content[0]).toMatchObject({ type: 'image', mimeType: 'image/png', imageReceipt: receipt });
  expect(JSON.parse(cleaned).image.imageReceipt).toEqual(receipt);
  expect(JSON.stringify(seen)).not.toContain(image.data);
  // A part without images is passed on as it is, not parsed and written again.
  expect(other).toBe(job.content[1]);
});

test('a change of tables is told without its lists', () => {
  // `changes` and `table.tables` are what should go; the other fields have to stay.
  const receipt = { executed: true, changes: { items: [] }, table: { id: 't', tables: [1, 2] }, revision: 2 };
  const short = { executed: true, table: { id: 't' }, revision: 2 };
  const result: ToolResult = { content: [text(receipt), text({ ok: true, value: receipt }), text({ note: 1 })] };
  // The arguments come as a JSON string with the actions under `plan`; the next test passes them
  // as an object with `actions` at the top. Both forms are read.
  const args = JSON.stringify({ plan: { actions: [{ kind: 'table-row' }] } });
  const seen = toolResult('edit_board', args, result).content.map(
    (part) => part.type === 'text' && JSON.parse(part.text),
  );
  expect(seen).toEqual([short, { ok: true, value: short }, { note: 1 }]);
});

test('every other result stays the very same', () => {
  // The first part looks like a receipt that could be shortened, so each case shows that something
  // else prevents it.
  const plain: ToolResult = { content: [text({ executed: true, changes: {} }), { type: 'text', text: 'no JSON' }] };
  const tables = { actions: [{ kind: 'table-row' }] };
  // In order: another tool, a mix with an action that isn't about tables, no actions, arguments
  // that don't parse, a failed call, and a tool that only queries. The empty list matters because
  // a bare `every` would be true for it.
  const cases: [string, unknown, ToolResult][] = [
    ['inspect_job', {}, plain],
    ['edit_board', { actions: [{ kind: 'table-row' }, { kind: 'note' }] }, plain],
    ['edit_board', { actions: [] }, plain],
    ['edit_board', 'no JSON', plain],
    ['edit_board', tables, { ...plain, isError: true }],
    ['query_board', tables, plain],
  ];
  for (const [tool, args, result] of cases) expect(toolResult(tool, args, result)).toBe(result);
});
