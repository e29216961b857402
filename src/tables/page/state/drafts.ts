// What the user did to the tables of a board: changes that storage doesn't have yet, and steps that can be undone.
// Versions of tables are never changed, and stand in several places at once.

import type { Unfit } from '../../changes/parts.ts';
import type { StoredTable } from '../../changes/requests.ts';

/** By table id; null deletes the table, or says that there was none. */
export type Versions = ReadonlyMap<string, StoredTable | null>;

/** A change of one or more tables that is stored whole or not at all. */
export type Job = {
  /** By which storage recognises a repetition. */
  readonly id: string;
  readonly changes: Versions;
  /** What each changed table was made from. */
  readonly before: Versions;
  /** All tables in their new order, if that is what changes. */
  readonly order?: readonly string[];
  readonly beforeOrder: readonly string[];
  /** Whether it becomes a step that can be undone. */
  readonly record: boolean;
  /** Where it stands for several changes, each is a step of its own. */
  readonly steps?: readonly Pick<TableStep, 'before' | 'after'>[];
  /** Stored as it is or not at all. */
  readonly isWhole?: boolean;
  /** As it is, it has passed all that can be checked here. */
  readonly isFitted?: boolean;
  /** What its body was built on. From then on the very same body is sent, however often. */
  sent?: {
    readonly catalogRevision: number;
    /** Of the tables, in the order of `changes`. */
    readonly revisions: readonly number[];
    readonly order?: readonly string[];
  };
  failureStatus?: number;
};

export type TableStep = {
  readonly before: Versions;
  readonly after: Versions;
  readonly beforeOrder: readonly string[];
  readonly afterOrder: readonly string[];
};

/** A text that this computer keeps for the user; null if it keeps none. */
export type Setting = { readonly key: string; readonly before: string | null; readonly after: string | null };
/** `viewOnly` settings are anybody's to change. */
export type SettingsStep = { readonly settings: readonly Setting[]; readonly viewOnly: boolean };
export type Step = TableStep | SettingsStep;

export type Drafts = {
  activeId: string;
  /** The oldest first. */
  pending: Job[];
  history: Step[];
  future: Step[];
  /** What could not be stored, until the user drops it. */
  unfit?: readonly Unfit[];
};
