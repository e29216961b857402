// What the online service answers about project tables.

import { type Bytes, type Done, get, post, remove } from '../bridge/route.ts';
import type {
  Catalog,
  NewGrant,
  OutsideLink,
  SharedTable,
  TableGrant,
  TableState,
  Transacted,
  Transaction,
} from './changes/requests.ts';
import type { WorkPolicy } from './records/work-policy.ts';

/** `since` is the newest revision of the board's list that the caller has seen. */
type Known = { since?: string | undefined };
/** The service has never had that revision, or has lost it: an older copy of its folder was restored. */
export type Older = { isOlder?: true };

/** The project tables of a board. */
export const tableRoutes = {
  feature: get('/api/features/project-table')<{ answer: { enabled: boolean } }>(),
  catalog: get('/api/boards/:board/tables')<{ query: Known; answer: Catalog & Older }>(),
  /** Prepares the board for tables, if nobody has yet. */
  open: post('/api/boards/:board/tables/bootstrap', 'again')<{ answer: Catalog }>(),
  /** With `relations` 0 it comes without the tables that it reads. */
  table: get('/api/boards/:board/tables/:table')<{
    query: Known & { relations?: '0' | undefined };
    answer: TableState & Older;
  }>(),
  /** The same body counts once, however often it comes. */
  transaction: post('/api/boards/:board/tables/transaction', 'again')<{
    body: Transaction;
    answer: Required<Transacted>;
  }>(),
  setPolicy: post('/api/boards/:board/table-work/:table', 'in turn')<{ body: WorkPolicy; answer: Done }>(),
  removePolicy: remove('/api/boards/:board/table-work/:table', 'in turn')<{ answer: Done }>(),
};

/** What boards let each other read of their tables. `:board` is the one that is open. */
export const tableSharingRoutes = {
  grants: get('/api/boards/:board/reference-grants')<{ answer: { grants: TableGrant[] } }>(),
  grant: post('/api/boards/:board/reference-grants', 'named')<{ body: NewGrant; answer: { id: string } }>(),
  revoke: remove('/api/boards/:board/reference-grants/:grant', 'again')<{ answer: Done }>(),
  shared: get('/api/boards/:board/table-references')<{
    query: { board: string; table: string };
    answer: SharedTable;
  }>(),
  impact: get('/api/boards/:board/table-reference-impact')<{
    query: { table: string };
    answer: { effects: OutsideLink[] };
  }>(),
};

/** Pictures in tables: kept for their board, and named by its tables. */
export const tableImageRoutes = {
  /** For a field of a record. */
  add: post('/api/boards/:board/tables/:table/records/:record/photos', 'named')<{
    query: { uploadOnly: '1'; field: string };
    body: Bytes;
    answer: { id: string };
  }>(),
  addToSection: post('/api/boards/:board/tables/:table/sections/:section/images', 'named')<{
    query: { uploadOnly: '1' };
    body: Bytes;
    answer: { id: string };
  }>(),
  image: get('/api/boards/:board/tables/:table/records/:record/photos/:image')<{ answer: Bytes }>(),
  sectionImage: get('/api/boards/:board/tables/:table/sections/:section/images/:image')<{ answer: Bytes }>(),
};

/** A table's schedule, for calendar applications. */
export const calendarRoutes = {
  /** Ends an earlier address of the table. */
  subscribe: post('/api/boards/:board/table/calendar', 'in turn')<{
    body: { tableId: string; startColumn: string; endColumn?: string };
    answer: { url: string };
  }>(),
  /** Without `tableId`, of all tables. */
  unsubscribe: remove('/api/boards/:board/table/calendar', 'in turn')<{ query: { tableId?: string }; answer: Done }>(),
  /** For everybody who has the address. */
  calendar: get('/calendar/:feed')<{ answer: Bytes }>(),
};
