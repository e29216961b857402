// The project tables of team boards.

import { createHash } from 'node:crypto';
import { assigned, boardOwner, member, viewer } from '../../cloud/service/guards.ts';
import { isList, isObject, isText, readJson } from '../../model/reading.ts';
import { Refusal } from '../../service/refusal.ts';
import { on, type Subject } from '../../service/subject.ts';
import type { Transaction } from '../changes/requests.ts';
import { isTransaction } from '../changes/transaction.ts';
import type { WorkPolicy } from '../records/work-policy.ts';
import { type Older, tableRoutes } from '../routes.ts';
import type { Table } from '../table.ts';
import { transactionBytes } from '../validation/sizes.ts';
import { catalogOf, othersThan, shownTo } from './catalog.ts';
import { relatedTables } from './related-tables.ts';
import { dropRemoved, removedRecordTables, viewsOfDeletedTables } from './removed-records.ts';
import { sharedTable } from './shared-tables.ts';
import { keepList, keepOperation, keepPolicy, knows, namedTable, outrun, storedTableTables } from './stored-tables.ts';
import { transact } from './transact.ts';

/**
 * The key is the pair of board and ID, so two boards can use the same operation ID without
 * meeting. Only a hash of the request is kept, which is enough to tell a repeat from a different
 * change.
 */
const operationTables = `
  CREATE TABLE table_operations (
    board TEXT NOT NULL, id TEXT NOT NULL, hash TEXT NOT NULL, PRIMARY KEY (board, id)
  ) WITHOUT ROWID;`;

/** The revision that the list got by each. */
const operationRevisions = `
  ALTER TABLE table_operations ADD COLUMN revision INTEGER;
  CREATE INDEX table_revisions ON table_operations (board, revision);`;

/**
 * The order of `tables` matters: `operationRevisions` alters the table that `operationTables`
 * creates, so it has to come later.
 */
export const tables: Subject = {
  name: 'tables',
  tables: [storedTableTables + removedRecordTables + operationTables, operationRevisions, viewsOfDeletedTables],

  tidy: dropRemoved,

  handlers: (service) => {
    const { store } = service;
    /** Boards whose number stands above all that was ever given. Whoever names a higher one again has made it up. */
    const raised = new Set<string>();

    /** A transaction counts once, however often its bytes come. */
    function isDone(board: string, id: string, hash: string): boolean {
      // The lookup gives undefined for an ID that is new to this board, and that alone makes the
      // answer false.
      const known = store.get<{ hash: string }>(
        'SELECT hash FROM table_operations WHERE board = ? AND id = ?',
        ...[board, id],
      );
      // The hash covers the raw bytes, so the same change sent with other spacing or key order
      // also counts as different and gets the 409.
      if (known && known.hash !== hash)
        throw new Refusal(409, 'This operation ID was already used for a different change.');
      return known !== undefined;
    }

    // Gives an object to spread into an answer: `isOlder` is either true or absent, never false. A
    // request without `since` gets nothing added.
    const older = (board: string, since: string | undefined): Older =>
      since !== undefined && !knows(store, board, Number(since)) ? { isOlder: true } : {};

    const related = (board: string, table: Table) =>
      relatedTables(store, board, table, (source, id) => sharedTable(store, board, source, id)?.table);

    return [
      on(tableRoutes.feature, member, () => ({ enabled: true })),

      on(tableRoutes.catalog, viewer, (who) => {
        const catalog = catalogOf(store, who);
        const others = othersThan(catalog.members, store);
        return { ...catalog, others, ...older(who.board.id, who.query.since) };
      }),

      on(tableRoutes.open, assigned, (who) => {
        // The list is first stored here, at revision 0. The catalog is then read afresh, so that
        // the answer shows the state after that write.
        if (catalogOf(store, who).migrationRequired) keepList(store, who.board.id, 0);
        return catalogOf(store, who);
      }),

      on(
        tableRoutes.table,
        viewer,
        ({ account, board, role, path, query }) => {
          const { table, revision } = namedTable(store, board.id, path.table);
          // Only `relations=0` leaves the related tables out. They are worked out from the stored
          // table, not from the form that `shownTo` gives this member.
          return {
            tableId: path.table,
            revision,
            table: shownTo(account.id, table),
            relatedTables: query.relations === '0' ? {} : related(board.id, table),
            me: account.id,
            access: role,
            ...older(board.id, query.since),
          };
        },
        'large',
      ),

      on(tableRoutes.transaction, viewer, async (who) => {
        const body = await who.bytes(transactionBytes, false);
        // An unreadable body is refused here, before anything is written.
        const transaction = readTransaction(body);
        const hash = createHash('sha256').update(body).digest('base64url');
        const { operationId, catalogRevision } = transaction;
        // This stands outside the write below, so a change that is refused there doesn't take the
        // board out of `raised` again.
        if (!raised.has(who.board.id) && outrun(store, who.board.id, catalogRevision, service.now()))
          raised.add(who.board.id);
        // Check, change and record belong to one write. If `transact` throws, `keepOperation` is
        // never reached and the same ID can be sent again. A repeat skips the work but still gets
        // the current catalog, so a client that lost the first answer can simply retry.
        store.write(() => {
          if (isDone(who.board.id, operationId, hash)) return;
          transact(service, who, transaction, body.length);
          keepOperation(store, who.board.id, operationId, hash);
        });
        const catalog = catalogOf(store, who);
        return { catalog, members: catalog.members, me: catalog.me, access: catalog.access };
      }),

      on(tableRoutes.setPolicy, boardOwner, async ({ board, path, body }) => {
        // The body is awaited before the table is read. The field ids are thus checked against the
        // columns as they stand when the policy is stored.
        const policy = await body();
        keepPolicy(store, board.id, path.table, readPolicy(policy, namedTable(store, board.id, path.table).table));
        return {};
      }),

      on(tableRoutes.removePolicy, boardOwner, ({ board, path }) => {
        keepPolicy(store, board.id, path.table, null);
        return {};
      }),
    ];
  },
};

function readTransaction(body: Buffer): Transaction {
  const value = readJson(body.toString()) as Transaction | undefined;
  // `transact` drops a table whose operation holds null. A missing `table` would be just as falsy
  // there, so it is refused here instead of passing for a deletion.
  const isOperation = (each: unknown) => isObject(each) && (each['table'] === null || isObject(each['table']));
  if (!isTransaction(value) || !value.operations.every(isOperation))
    throw new Refusal(400, 'The online service could not read this request.');
  return value;
}

/** Which field does what. A role that is not used is ''. */
function readPolicy(sent: { [Role in keyof WorkPolicy]?: unknown }, { columns }: Table): WorkPolicy {
  const roleOf = (role: 'assignee' | 'status' | 'start' | 'finish' | 'notes' | 'photos') => {
    // An absent or null role becomes '', as if it were not used. Any other value must strictly
    // equal a column id, which is what makes the cast to string hold.
    const id = sent[role] ?? '';
    if (id === '' || columns.some((column) => column.id === id)) return id as string;
    throw new Refusal(400, 'Choose current fields of this table.');
  };
  // States may be left out, but a list of two or four is refused.
  const { states } = sent;
  if (states !== undefined && !(isList(states) && states.length === 3 && states.every((state) => isText(state, 80))))
    throw new Refusal(400, 'Choose three states.');
  // Without states the key itself is left out. `transact` looks for it before it carries renamed
  // options over into the policy.
  return {
    assignee: roleOf('assignee'),
    status: roleOf('status'),
    start: roleOf('start'),
    finish: roleOf('finish'),
    notes: roleOf('notes'),
    photos: roleOf('photos'),
    ...(states !== undefined && { states: states as string[] }),
  };
}
