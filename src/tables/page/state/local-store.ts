// The tables of a local board, kept in its scene. It answers what the online service answers for a team board, to
// the one member that there is.

import pLimit from 'p-limit';
import type { Scene } from '../../../model/scene.ts';
import { audited } from '../../changes/audit.ts';
import { tableCatalog } from '../../changes/catalog.ts';
import {
  assertStoreSize,
  type LocalTables,
  localMember,
  receiptLimit,
  validateLocalTables,
} from '../../changes/local-tables.ts';
import { renamedViews, renamesBetween } from '../../changes/meaning.ts';
import type {
  Catalog,
  TableAction,
  TableRequests,
  TableState,
  Transacted,
  Transaction,
} from '../../changes/requests.ts';
import { isTransaction, refuse, transacted } from '../../changes/transaction.ts';
import { copyTable } from '../../table.ts';

type Board = Pick<Scene, 'colorLibraryId' | 'localTables'>;

export type LocalBoard = {
  /** The scene that is loaded now. */
  scene(): Board;
  /** Puts the store into the scene and saves the board. Fails if that isn't the scene any more. */
  persist(scene: Board, store: LocalTables): Promise<void>;
};

type Answers = { [Action in TableAction]: (...data: Parameters<TableRequests[Action]>) => unknown };

export type LocalStore = {
  /** The board's key, as far as its tables are concerned. */
  readonly key: string;
  /** `board` is the key of the board that the request was meant for. */
  request<Action extends TableAction>(
    board: string,
    action: Action,
    ...data: Parameters<TableRequests[Action]>
  ): Promise<ReturnType<TableRequests[Action]>>;
};

export function localTables({ scene, persist }: LocalBoard): LocalStore {
  const inTurn = pLimit(1);

  const answers: Answers = {
    enabled: () => true,
    'tables-list': () => catalogOf(storeOf(scene())),
    'tables-bootstrap': () => catalogOf(storeOf(scene())),
    'tables-reference-impact': () => ({ effects: [] }),
    'tables-get': ({ tableId }) => stateOf(storeOf(scene()), tableId),
    'related-table': ({ targetBoard, targetTable }) => {
      const store = storeOf(scene());
      if (targetBoard && targetBoard !== store.id) refuse(403, 'Cross-board sharing requires a cloud board.');
      return stateOf(store, targetTable);
    },
    'tables-transaction': ({ payload }) => transact(payload),
  };

  async function transact(body: Transaction): Promise<Transacted> {
    const board = scene();
    const store = storeOf(board);
    if (!isTransaction(body)) refuse(400, 'Invalid local table transaction.');
    const payload = await sha256(JSON.stringify(body));
    const receipt = store.receipts.find(({ id }) => id === body.operationId);
    if (receipt && receipt.payload !== payload)
      refuse(409, 'This operation ID was already used for a different change.');
    if (receipt) return save(board, store);
    const receipts = [...store.receipts, { id: body.operationId, payload }].slice(-receiptLimit);
    const next = transacted(store, withViews(store, body), true);
    const change = { name: localMember.name, time: Date.now() };
    const tables = next.tables.map((entry) => withAudit(entry, store, change));
    const changed = validateLocalTables({ ...store, ...next, tables, receipts });
    assertStoreSize(changed, store);
    return save(board, changed);
  }

  /** Saved views ask for the same options, whatever these are called now. */
  const withViews = ({ tables }: LocalTables, body: Transaction): Transaction => ({
    ...body,
    operations: body.operations.map((each) => {
      const before = tables.find(({ table }) => table.id === each.tableId)?.table;
      const renames = before && each.table?.savedViews?.length ? renamesBetween(before, each.table) : undefined;
      if (!renames?.size) return each;
      return { ...each, table: { ...each.table!, savedViews: renamedViews(each.table!.savedViews, renames) } };
    }),
  });

  async function save(board: Board, store: LocalTables): Promise<Transacted> {
    if (scene() !== board) refuse(409, 'Board changed before saving.');
    try {
      await persist(board, store);
    } catch (cause) {
      // The board may hold the change by now, though not on disk. Sent again, it is recognised by its receipt.
      throw Object.assign(new Error((cause as Error).message, { cause }), { status: 500 });
    }
    return { catalog: catalogOf(store) };
  }

  return {
    get key() {
      return storeOf(scene()).id;
    },
    request(board, action, ...data) {
      return inTurn(async () => {
        if (board !== storeOf(scene()).id) refuse(409, 'Board changed. Reopen its tables.');
        if (!Object.hasOwn(answers, action)) refuse(400, needsCloud);
        return (answers[action] as (...data: unknown[]) => never)(...data);
      });
    },
  };
}

export const needsCloud =
  'This operation needs a cloud board. Local tables support records, fields, links, views and Undo; cloud sharing, uploads and notifications are unavailable here.';

/** A board has no store before its first table. */
function storeOf({ localTables, colorLibraryId }: Board): LocalTables {
  if (localTables !== undefined) return validateLocalTables(localTables);
  return { version: 1, id: `local-${colorLibraryId}`, revision: 0, tables: [], receipts: [], trash: {} };
}

/** A record that an undo brings back still knows who had made it. */
function withAudit(
  entry: LocalTables['tables'][number],
  { tables }: LocalTables,
  change: { name: string; time: number },
): LocalTables['tables'][number] {
  if (tables.includes(entry)) return entry;
  const stored = tables.find(({ table }) => table.id === entry.table.id);
  const before = new Map(stored?.table.rows.map((row) => [row.id, row]));
  const rows = entry.table.rows.map((row) => audited(row, before.get(row.id) ?? (row.audit && row), change));
  return { ...entry, table: { ...entry.table, rows } };
}

const catalogOf = ({ revision, tables }: LocalTables): Catalog => ({
  revision,
  me: localMember.id,
  access: localMember.role,
  members: [localMember],
  tables: tables.map(({ table, revision }, position) => tableCatalog(table, revision, position)),
  referenceSources: [],
  workPolicies: {},
});

function stateOf({ tables }: LocalTables, tableId: string): TableState {
  const found = tables.find(({ table }) => table.id === tableId);
  if (!found) refuse(404, 'This local table is unavailable.');
  const others = tables.flatMap(({ table }) => (table.id === tableId ? [] : [[table.id, table] as const]));
  return {
    tableId,
    revision: found.revision,
    table: copyTable(found.table) as TableState['table'],
    relatedTables: Object.fromEntries(others),
    me: localMember.id,
    access: localMember.role,
    members: [localMember],
  };
}

async function sha256(text: string): Promise<string> {
  // `encode` takes several times as long for the text of a large table.
  const bytes = new Uint8Array(3 * text.length);
  const { written } = new TextEncoder().encodeInto(text, bytes);
  const digest = await crypto.subtle.digest('SHA-256', bytes.subarray(0, written));
  return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, '0')).join('');
}
