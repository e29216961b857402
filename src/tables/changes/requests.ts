// What the panel asks of whoever keeps a board's tables: the online service, or the board itself.

import type { With } from '../../bridge/bridge.ts';
import type { ImportRequests } from '../../imports/requests.ts';
import type { ImportResult } from '../../media/incoming.ts';
import type { WorkPolicy } from '../records/work-policy.ts';
import type { Column, Member, Table } from '../table.ts';
import type { CatalogEntry } from './catalog.ts';

/** Whoever keeps the tables gives each an id. */
export type StoredTable = Table & { id: string };

/** What a member may do with the tables of a board. */
export type TableAccess = 'owner' | 'editor' | 'assigned' | 'viewer';

/** The tables of a board, without their records. */
export type Catalog = {
  /** Moves on with every transaction. */
  revision: number;
  /** The id of who asks. */
  me: string;
  access: TableAccess;
  members: readonly (Member & { readonly role?: string })[];
  /** Everybody else whom records may name, such as those who have left. */
  others?: readonly Member[];
  /** In board order. */
  tables: CatalogEntry[];
  /** Tables of other boards that may be linked to. */
  referenceSources?: readonly ReferenceSource[];
  /** By table id. */
  workPolicies?: Readonly<Record<string, WorkPolicy>>;
  /** The board's tables aren't yet kept in this form. */
  migrationRequired?: boolean;
  /** The table that took over from the board's earlier single one. */
  legacy_table_id?: string;
};

export type ReferenceSource = {
  readonly sourceBoard: string;
  readonly sourceBoardName: string;
  readonly sourceTable: string;
  readonly table: { readonly id: string; readonly name: string; readonly columns: Column[] };
};

/** One table with all that its links reach. */
export type TableState = {
  tableId: string;
  revision: number;
  table: StoredTable;
  /** By table id; those of other boards as "<board id>:<table id>". */
  relatedTables: Readonly<Record<string, Table>>;
  me: string;
  access: TableAccess;
  members?: Catalog['members'];
};

/** What another board shares of one of its tables: some records, some fields. */
export type SharedTable = {
  table: Table;
  relatedTables: Readonly<Record<string, Table>>;
  revision: number;
  sourceBoardName: string;
  /** Rises with what is shared. */
  grantRevision: number;
};

/** Which records and fields of a table the members of another board may read. */
export type TableGrant = {
  id: string;
  source_table: string;
  destination_board: string;
  destination_name: string;
  recordIds: readonly string[];
  fieldIds: readonly string[];
};
export type NewGrant = {
  sourceTable: string;
  destinationBoard: string;
  recordIds: readonly string[];
  fieldIds: readonly string[];
  /** That everybody in the workspace may read it, where the other board is open to all. */
  confirmTeam: boolean;
};

/** A field of another board that links to a table. All three are names. */
export type OutsideLink = { board: string; table: string; field: string };

/** Whole new versions of some tables, stored together or not at all, and only over the revisions that it names. */
export type Transaction = {
  /** A repetition with the same id and the same body is answered, but not carried out again. */
  operationId: string;
  catalogRevision: number;
  /** Revision -1 stands for a new table. */
  operations: { tableId: string; revision: number /** null deletes it. */; table: StoredTable | null }[];
  /** All tables that there are afterwards. */
  order?: string[];
};

export type Transacted = { catalog: Catalog } & Partial<Pick<Catalog, 'members' | 'me' | 'access'>>;

/** By action, what is sent and what comes back. A failure has a sentence, and mostly a `status` as in HTTP. */
export type TableRequests = {
  /** Whether the board may have tables. */
  enabled(): boolean;
  'tables-list'(): Catalog;
  /** Converts the board's tables first, if that is due. */
  'tables-bootstrap'(): Catalog;
  'tables-get'(of: { tableId: string }): TableState;
  'tables-transaction'(of: { payload: Transaction }): Transacted;
  /** What deleting the table would leave without a target on other boards. */
  'tables-reference-impact'(of: { tableId: string }): { effects: OutsideLink[] };
  /** A table with its records, as far as its board shares them. */
  'related-table'(of: { targetBoard?: string; targetTable: string }): { table: Table };
};
export type TableAction = keyof TableRequests;

export type AskTables = <Action extends TableAction>(
  action: Action,
  ...data: Parameters<TableRequests[Action]>
) => Promise<ReturnType<TableRequests[Action]>>;

/** Images belong to a record or to a section. */
export type ImagePlace = { tableId: string; recordId?: string; sectionId?: string };

type Done = Record<string, never>;

/** Texts of drafts by their keys; null takes one away. */
export type DraftTexts = readonly (readonly [key: string, text: string | null])[];

/** What only team boards can be asked: their tables are kept by the online service. Imports come onto any board. */
export type TeamRequests = Omit<TableRequests, 'tables-get' | 'related-table'> &
  ImportRequests & {
    /** Without `relations`, the table comes without those that it reads. */
    'tables-get'(of: { tableId: string; relations?: boolean }): TableState;
    /** Fails with 404 once it isn't shared any more. Tables of this board come from the workspace. */
    'related-table'(of: { targetBoard: string; targetTable: string }): SharedTable;
    'tables-work-policy'(of: { tableId: string } & ({ config: WorkPolicy } | { remove: true })): Done;
    'tables-reference-grants'(): { grants: TableGrant[] };
    'tables-reference-grant'(of: { grant: NewGrant }): { id: string };
    'tables-revoke-sharing'(of: { grantId: string }): Done;
    /** Also the one that is open. */
    'related-boards'(): { id: string; name: string; visibility: string }[];
    /** Ends an earlier address. Whoever has it can read the schedule. */
    'calendar-create'(of: { tableId: string; startColumn: string; endColumn?: string }): { url: string };
    'calendar-delete'(of: { tableId: string }): Done;
    /** Without `bytes`, in Base64, the user chooses a file; null when he cancels. The table then has to name the id. */
    'tables-photo-upload'(of: ImagePlace & { columnId?: string; bytes?: string; name?: string }): { id: string } | null;
    /** A data address: the whole image, or a PNG of at most 512 pixels. */
    'tables-photo-read'(of: ImagePlace & { photoId: string; full?: boolean }): { url: string };
    /** A medium for the board that the user chooses; null when he cancels. */
    'local-file'(): ImportResult | null;
    /** Drafts that this computer keeps for an account. A read answers all texts, a write takes those that are new. */
    'tables-draft'(
      of: { accountId: string } & ({ kind: 'read' } | { kind: 'write'; value: DraftTexts }),
    ): DraftTexts | true;
  };
export type TeamAction = keyof TeamRequests;
/** As the board's page asks for them. Only what is imported may be for a board of this computer. */
export type TableActions = With<{ boardId?: string }, TeamRequests>;

export type AskTeam = <Action extends TeamAction>(
  action: Action,
  ...data: Parameters<TeamRequests[Action]>
) => Promise<ReturnType<TeamRequests[Action]>>;
