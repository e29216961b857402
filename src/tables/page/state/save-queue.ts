// Sends changes of tables to storage, one after another. After a failure the queue stands still until somebody retries:
// what storage may have taken already is sent again unchanged, and what came too late is merged into what is there now.

import { isSameTable } from '../../changes/canonical-table.ts';
import type { AskTables, StoredTable, Transaction } from '../../changes/requests.ts';
import { mergeTableDraft, type TableConflict } from '../../changes/table-merge.ts';
import type { BoardTables } from './board-tables.ts';
import type { Drafts, Job, TableStep } from './drafts.ts';

/** The order of the tables can be in conflict too; it belongs to no table. */
export type Conflict = TableConflict & { readonly tableId?: string };

export type QueueHost = {
  readonly ask: AskTables;
  readonly tables: BoardTables;
  readonly drafts: Drafts;
  /** Writes the drafts to the journal. */
  persist(): Promise<void>;
  emit(): void;
  /** A change that can be undone has been stored. */
  onStored(step: TableStep): void;
};

export class SaveQueue {
  /** While there is one, nothing is sent. */
  error: Error | undefined;
  /** Storage could not be reached, or could not do it just now: the same may succeed later. */
  isCutOff = false;
  conflicts: readonly Conflict[] = [];
  isRunning = false;
  readonly #host: QueueHost;
  readonly #held = new WeakSet<StoredTable>();
  /** How often others were faster, since something was stored last. */
  #collisions = 0;
  /** Whoever waits to hear whether a job was stored, by its id. */
  readonly #waiting = new Map<string, ((isStored: boolean) => void)[]>();

  constructor(host: QueueHost) {
    this.#host = host;
  }

  get #drafts(): Drafts {
    return this.#host.drafts;
  }

  /** The newest version that isn't stored yet; null if it is to be deleted, `undefined` if nothing is to be done to it. */
  latest(tableId: string): StoredTable | null | undefined {
    return this.#drafts.pending.findLast(({ changes }) => changes.has(tableId))?.changes.get(tableId);
  }

  /** Whether the version was ever to be stored. By now it may be part of another. */
  hasHeld(version: StoredTable): boolean {
    return this.#held.has(version);
  }

  get isIdle(): boolean {
    return this.#drafts.pending.length === 0 && !this.error;
  }

  /** A job that storage will never take as it is: the next change corrects it and takes its place. */
  get refused(): Job | undefined {
    const [job, ...others] = this.#drafts.pending;
    const isRefused = [400, 413, 422].includes(job?.failureStatus ?? 0);
    return isRefused && others.length === 0 && !this.isRunning ? job : undefined;
  }

  /** Takes over what an earlier run of the application could not store. */
  recover(jobs: Job[]): void {
    this.#drafts.pending = jobs;
    for (const job of jobs) this.#hold(job);
    this.fail(new Error('Recovered unsaved table changes. Retry to reconcile them with storage.'));
  }

  #hold({ changes }: Job): void {
    for (const version of changes.values()) if (version) this.#held.add(version);
  }

  dropRefused(): void {
    this.#drafts.pending = [];
    this.error = undefined;
  }

  /** Ends when the job is safe in the journal. `completion` tells whether storage has it, or that sending has stopped. */
  async add(job: Job): Promise<{ completion: Promise<boolean> }> {
    this.#drafts.pending = [...this.#drafts.pending, job];
    this.#hold(job);
    this.#host.emit();
    try {
      await this.#host.persist();
    } catch (cause) {
      const reason = (cause as Error).message.replace(/\.$/, '');
      const message = `Local table draft could not be saved: ${reason}. Keep the app open and export the draft.`;
      this.fail(new Error(message, { cause }));
    }
    if (this.error) return { completion: Promise.resolve(false) };
    const completion = this.#outcomeOf(job);
    void this.#pump();
    return { completion };
  }

  fail(error: Error): void {
    this.error = error;
    this.isCutOff = false;
    this.#host.emit();
  }

  #outcomeOf({ id }: Job): Promise<boolean> {
    return new Promise((resolve) => this.#waiting.set(id, [...(this.#waiting.get(id) ?? []), resolve]));
  }

  #settle({ id }: Job, isStored: boolean): void {
    for (const resolve of this.#waiting.get(id) ?? []) resolve(isStored);
    this.#waiting.delete(id);
  }

  async #pump(): Promise<void> {
    const [job] = this.#drafts.pending;
    if (this.isRunning || this.error || !job) return;
    this.isRunning = true;
    this.#host.emit();
    let isMerged = false;
    try {
      await this.#send(job);
      this.conflicts = [];
      this.#collisions = 0;
    } catch (error) {
      this.error = error as Error;
      const { status } = error as { status?: number };
      job.failureStatus = status;
      this.isCutOff = !status || status >= 500 || status === 408 || status === 429;
      await this.#host.persist().catch(() => {});
      isMerged = await this.#mergeUnasked();
    }
    this.isRunning = false;
    if (!isMerged) this.#settle(job, !this.error);
    this.#host.emit();
    void this.#pump();
  }

  /** Others were here first. Unless both changed the same value, that is nobody's business but ours. */
  async #mergeUnasked(): Promise<boolean> {
    if (this.#drafts.pending[0]?.failureStatus !== 409 || ++this.#collisions > mostCollisions) return false;
    try {
      if (!(await this.#merge(false))) return false;
      await this.#host.persist();
    } catch {
      // The first reason stands, and the user can try again.
      return false;
    }
    this.error = undefined;
    return true;
  }

  async #send(job: Job): Promise<void> {
    const { ask, tables } = this.#host;
    if (!job.sent) {
      job.sent = this.#groundOf(job);
      await this.#host.persist();
    }
    tables.accept(await ask('tables-transaction', { payload: bodyOf(job, job.sent) }));
    const after = new Map(job.changes);
    for (const [place, [id, version]] of [...job.changes].entries()) {
      // Somebody may have deleted it since.
      if (!version || !tables.has(id)) continue;
      const { table, revision } = await tables.read(id, true);
      const sent = job.sent.revisions[place]!;
      if (sent >= 0) tables.revisions.set(version, sent + 1);
      else if (isSameTable(table, version)) {
        tables.revisions.set(version, revision);
        // With what storage has added to it: undoing its creation asks whether it is still the same.
        after.set(id, table);
      }
    }
    this.#drafts.pending = this.#drafts.pending.filter((other) => other !== job);
    const { before, beforeOrder, order = tables.order } = job;
    if (job.record) this.#host.onStored({ before, after, beforeOrder, afterOrder: order });
    await this.#host.persist();
  }

  /** Each table goes over the version that it was made from, whatever the list of tables says by now. */
  #groundOf({ before, changes, order }: Job): NonNullable<Job['sent']> {
    const { tables } = this.#host;
    const revisions = [...changes.keys()].map((id) => {
      const version = before.get(id);
      return version ? (tables.revisions.get(version) ?? neverStored) : -1;
    });
    const whole = order && completed(order, tables.order, changes);
    return { catalogRevision: tables.catalog.revision, revisions, ...(whole && { order: whole }) };
  }

  /** Answers whether everything was stored. `preferLocal` settles conflicts in the user's favour. */
  async retry(preferLocal = false): Promise<boolean> {
    if (this.isRunning) return false;
    this.isRunning = true;
    this.isCutOff = false;
    this.#host.emit();
    try {
      if (this.#drafts.pending[0]?.failureStatus === 409 && !(await this.#merge(preferLocal))) return false;
      await this.#host.persist();
      this.error = undefined;
      this.conflicts = [];
    } catch (error) {
      this.error = error as Error;
      throw error;
    } finally {
      this.isRunning = false;
      this.#host.emit();
    }
    const [job] = this.#drafts.pending;
    if (!job) return true;
    const outcome = this.#outcomeOf(job);
    void this.#pump();
    return outcome;
  }

  /** Makes one job of all, on top of what is stored now. Answers false if the user has to decide something first. */
  async #merge(preferLocal: boolean): Promise<boolean> {
    const { tables } = this.#host;
    await tables.refresh();
    const jobs = this.#drafts.pending;
    const conflicts: Conflict[] = [];
    const changes = new Map<string, StoredTable | null>();
    const before = new Map<string, StoredTable | null>();
    for (const id of new Set(jobs.flatMap(({ changes }) => [...changes.keys()]))) {
      const stored = tables.has(id) ? (await tables.read(id, true)).table : null;
      const merged = mergeSteps(stepsOf(jobs, id), stored, preferLocal);
      before.set(id, stored);
      changes.set(id, merged.table);
      conflicts.push(...merged.conflicts.map((conflict) => ({ ...conflict, tableId: id })));
    }
    // A change that was made meanwhile belongs to it.
    if (this.#drafts.pending !== jobs) return this.#merge(preferLocal);
    const { order, conflict } = mergeOrder(jobs, tables.order);
    if (conflict) conflicts.unshift(conflict);
    if (conflicts.length > 0 && !preferLocal) {
      this.conflicts = conflicts;
      this.error = new Error(`Review ${conflicts.length} conflicting table value(s) before retrying.`);
      return false;
    }
    const job: Job = {
      id: crypto.randomUUID(),
      changes,
      before,
      ...(order && { order: completed(order, tables.order, changes) }),
      beforeOrder: tables.order,
      record: jobs.some(({ record }) => record),
    };
    this.#drafts.pending = [job];
    this.#hold(job);
    this.#waiting.set(
      job.id,
      jobs.flatMap(({ id }) => this.#waiting.get(id) ?? []),
    );
    for (const { id } of jobs) this.#waiting.delete(id);
    return true;
  }

  /** Lets go of everything that isn't stored. */
  discard(): void {
    if (this.isRunning) throw new Error('Wait for the in-flight save to finish.');
    const jobs = this.#drafts.pending;
    this.#drafts.pending = [];
    this.error = undefined;
    this.conflicts = [];
    for (const job of jobs) this.#settle(job, false);
  }
}

/** In a row: who is slower than all others has to be told. */
const mostCollisions = 5;

/** No table has this revision: storage refuses the change, and it is merged. */
const neverStored = -2;

const bodyOf = (
  { id, changes }: Job,
  { catalogRevision, revisions, order }: NonNullable<Job['sent']>,
): Transaction => ({
  operationId: id,
  catalogRevision,
  operations: [...changes].map(([tableId, table], place) => ({ tableId, revision: revisions[place]!, table })),
  ...(order && { order: [...order] }),
});

type Made = { readonly from: StoredTable | null; readonly to: StoredTable | null };

/** What the jobs made of a table. Where each went on from the last, it is one step. */
function stepsOf(jobs: readonly Job[], id: string): Made[] {
  const steps: Made[] = [];
  for (const { changes, before } of jobs) {
    const to = changes.get(id);
    if (to === undefined) continue;
    const from = before.get(id) ?? null;
    const last = steps.at(-1);
    if (last && last.to === from) steps.splice(-1, 1, { from: last.from, to });
    else steps.push({ from, to });
  }
  return steps;
}

function mergeSteps(steps: readonly Made[], stored: StoredTable | null, preferLocal: boolean) {
  const conflicts = new Map<string, TableConflict>();
  let table = stored;
  for (const { from, to } of steps) {
    const merged = mergeTableDraft(from, to, table, preferLocal);
    table = merged.table;
    for (const conflict of merged.conflicts) conflicts.set(conflict.path, conflict);
  }
  return { table, conflicts: [...conflicts.values()] };
}

/** The order that the user wants, if he wants one. It is a conflict if others have moved tables elsewhere. */
function mergeOrder(
  jobs: readonly Job[],
  stored: readonly string[],
): { order?: readonly string[]; conflict?: Conflict } {
  const wanted = jobs.findLast(({ order }) => order)?.order;
  if (!wanted) return {};
  const before = jobs[0]!.beforeOrder;
  const isMoved = (a: readonly string[], b: readonly string[]) => {
    const common = a.filter((id) => b.includes(id));
    return b.filter((id) => a.includes(id)).some((id, place) => id !== common[place]);
  };
  if (!isMoved(before, stored)) return { order: wanted };
  if (!isMoved(before, wanted)) return { order: [...stored, ...wanted] };
  const conflict = { path: 'Tables order', server: stored, mine: wanted };
  return isMoved(wanted, stored) ? { order: wanted, conflict } : { order: wanted };
}

/** The wanted order of the tables that there will be, with those at its end that it doesn't name. */
function completed(wanted: readonly string[], stored: readonly string[], changes: Job['changes']): string[] {
  const willBe = (id: string) => (changes.has(id) ? changes.get(id) !== null : stored.includes(id));
  return [...new Set([...wanted, ...stored, ...changes.keys()])].filter(willBe);
}
