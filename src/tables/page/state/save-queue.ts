// Sends changes of tables to storage, one after another. What came too late, or is refused, is merged into what is there
// now, as far as it fits; the rest is set aside for the user. After any other failure the queue stands still until somebody
// retries, and what storage may have taken already is sent again unchanged.

import { fields, isList } from '../../../model/reading.ts';
import { isSameTable, isUnchanged } from '../../changes/canonical-table.ts';
import { renamesBetween } from '../../changes/meaning.ts';
import { fitting, partsOf, type Unfit, unfitting, withParts } from '../../changes/parts.ts';
import type { AskTables, StoredTable, Transaction } from '../../changes/requests.ts';
import { mergeTableDraft, type TableConflict } from '../../changes/table-merge.ts';
import type { BoardTables } from './board-tables.ts';
import type { Drafts, Job, TableStep, Versions } from './drafts.ts';

/** The order of the tables can be in conflict too; it belongs to no table. */
export type Conflict = TableConflict & { readonly tableId?: string };
/** Whose values count where both have changed the same. */
export type Decision = 'mine' | 'theirs';

export type QueueHost = {
  readonly ask: AskTables;
  readonly tables: BoardTables;
  readonly drafts: Drafts;
  /** Writes the drafts to the journal. */
  persist(): Promise<void>;
  emit(): void;
  /** A change that can be undone has been stored. */
  onStored(step: TableStep): void;
  /** Fails if storage would refuse it, as far as that can be told here; with `isUnread`, if it can't be told now. */
  check(changes: Versions, before: Versions): Promise<void>;
};

export const overlaps = 'This change overlaps newer edits. Review the current records before Undo or Redo.';

export class SaveQueue {
  /** While there is one, nothing is sent. */
  error: Error | undefined;
  /** Storage could not be reached, or could not do it just now: the same may succeed later. */
  isCutOff = false;
  conflicts: readonly Conflict[] = [];
  /** Why something was set aside last. */
  refusal: Error | undefined;
  isRunning = false;
  readonly #host: QueueHost;
  readonly #held = new WeakSet<StoredTable>();
  /** How often others were faster, since something was stored last. */
  #collisions = 0;
  /** Whoever waits to hear whether a job was stored, by its id. */
  readonly #waiting = new Map<string, ((isStored: boolean) => void)[]>();
  readonly #outcomes: (() => void)[] = [];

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

  /** The table with all that waits on top of what others have made of it meanwhile. */
  onTopOf(stored: StoredTable): StoredTable | null {
    const { revisions } = this.#host.tables;
    const steps = stepsOf(this.#drafts.pending, stored.id);
    const [first, ...others] = steps;
    if (!first) return stored;
    const isSame = first.from === stored || (!!first.from && revisions.get(first.from) === revisions.get(stored));
    if (isSame && !others.length) return first.to;
    const { table } = mergeSteps(steps, stored, true);
    if (table) this.#held.add(table);
    return table;
  }

  /** Whether the version was ever to be stored. By now it may be part of another. */
  hasHeld(version: StoredTable): boolean {
    return this.#held.has(version);
  }

  get isIdle(): boolean {
    return this.#drafts.pending.length === 0 && !this.error;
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

  /** Ends when the job is safe in the journal. `completion` tells whether storage has it, or that sending has stopped. */
  async add(job: Job): Promise<{ completion: Promise<boolean> }> {
    this.refusal = undefined;
    this.#drafts.pending = [...this.#drafts.pending, job];
    this.#hold(job);
    // It may be sent with the one before it while it is being written down.
    const completion = this.#outcomeOf(job);
    this.#host.emit();
    try {
      await this.#host.persist();
    } catch (cause) {
      const reason = (cause as Error).message.replace(/\.$/, '');
      const message = `Local table draft could not be saved: ${reason}. Keep the app open and export the draft.`;
      this.fail(new Error(message, { cause }));
    }
    if (this.error) return { completion: Promise.resolve(false) };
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

  /** They hear it from `#tell`, once it shows here as well. */
  #settle({ id }: Job, isStored: boolean): void {
    this.#outcomes.push(...(this.#waiting.get(id) ?? []).map((resolve) => () => resolve(isStored)));
    this.#waiting.delete(id);
  }

  #tell(): void {
    for (const tell of this.#outcomes.splice(0)) tell();
    this.#host.emit();
  }

  async #pump(): Promise<void> {
    if (this.isRunning || this.error || !this.#drafts.pending.length) return;
    const job = this.#joined();
    this.isRunning = true;
    this.#host.emit();
    try {
      await this.#send(job);
      this.conflicts = [];
      this.#collisions = 0;
      this.#settle(job, true);
    } catch (error) {
      this.error = error as Error;
      job.failureStatus = (error as { status?: number }).status;
      this.isCutOff = isPassing(error);
      await this.#host.persist().catch(() => {});
      if (await this.#goesOn(job)) this.error = undefined;
    }
    this.isRunning = false;
    // Nobody waits for what nobody sends.
    if (this.error) for (const each of this.#drafts.pending) this.#settle(each, false);
    this.#tell();
    void this.#pump();
  }

  /** The next job. What has gone on from it while it waited goes along, or a slow line would never catch up. */
  #joined(): Job {
    const [first, ...others] = this.#drafts.pending as [Job, ...Job[]];
    const jobs = [first];
    let { changes } = first;
    for (const next of others) {
      const goesOn = [...next.changes.keys()].every(
        (id) => next.before.get(id) && next.before.get(id) === changes.get(id),
      );
      if (!isJoinable(first) || !isJoinable(next) || !goesOn) break;
      jobs.push(next);
      changes = new Map([...changes, ...next.changes]);
    }
    if (jobs.length < 2) return first;
    const record = jobs.some((job) => job.record);
    const job: Job = { ...first, id: crypto.randomUUID(), changes, record, steps: jobs.flatMap(stepsIn) };
    this.#replace(jobs, job);
    this.#drafts.pending = [job, ...others.slice(jobs.length - 1)];
    return job;
  }

  /** Others were here first, or it is refused. Unless both changed the same value, the rest can be stored unasked. */
  async #goesOn(job: Job): Promise<boolean> {
    const isSlower = job.failureStatus === 409 && ++this.#collisions > mostCollisions;
    // The others will rest, too.
    if (isSlower) this.isCutOff = true;
    if (!isLate(job) || isSlower) return false;
    try {
      const { tables } = this.#host;
      if (job.failureStatus === 403) await tables.refresh();
      // Whoever may only look now keeps all that he has written.
      const isRefused = job.isFitted && job.failureStatus !== 409 && tables.catalog.access !== 'viewer';
      if (isRefused) this.#divide(job);
      else if (!(await this.#merge())) return false;
      await this.#host.persist();
      return true;
    } catch (error) {
      // The first reason stands.
      this.isCutOff = isPassing(error);
      return false;
    }
  }

  /** Storage refuses what passes here: one half after the other shows what it is about. */
  #divide(job: Job): void {
    const { before, changes, order, beforeOrder, record } = job;
    const parts = job.isWhole ? [] : partsOf(before, changes);
    let half = parts.length >> 1;
    while (half < parts.length && parts[half]!.needs.length) half++;
    const others = this.#drafts.pending.filter((other) => other !== job);
    if (half === 0 || half === parts.length) {
      this.#setAside([job], unfitting(before, changes, this.error!.message));
      this.#drafts.pending = others;
      return;
    }
    const between = withParts(before, changes, parts.slice(0, half));
    const [first, second]: [Job, Job] = [
      { ...{ id: crypto.randomUUID(), before, changes: between, beforeOrder, record }, isFitted: true },
      {
        ...{ id: crypto.randomUUID(), before: between, changes, beforeOrder, record },
        ...(order && { order }),
        isFitted: true,
      },
    ];
    this.#replace([job], second);
    this.#hold(first);
    this.#drafts.pending = [first, second, ...others];
  }

  /** Who waits for the one waits for the other. */
  #replace(jobs: readonly Job[], job: Job): void {
    this.#hold(job);
    this.#waiting.set(
      job.id,
      jobs.flatMap(({ id }) => this.#waiting.get(id) ?? []),
    );
    for (const { id } of jobs) this.#waiting.delete(id);
  }

  /** They aren't stored, and don't stand in the way of others any more. */
  #setAside(jobs: readonly Job[], unfit: readonly Unfit[]): void {
    this.refusal = new Error(unfit[0]?.reason);
    // A step that can't be taken back has no words that would be lost.
    if (!jobs.every(isUndo)) this.#drafts.unfit = [...(this.#drafts.unfit ?? []), ...unfit];
    for (const job of jobs) this.#settle(job, false);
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
      if (sent >= 0 && !renamesOptions(job.before.get(id), version)) tables.revisions.set(version, sent + 1);
      else if (isSameTable(table, version)) {
        tables.revisions.set(version, revision);
        // With what storage has added to it: undoing its creation asks whether it is still the same.
        after.set(id, table);
      }
    }
    this.#drafts.pending = this.#drafts.pending.filter((other) => other !== job);
    const { before, beforeOrder, order = tables.order } = job;
    for (const step of job.steps ?? (job.record ? [{ before, after }] : []))
      this.#host.onStored({ ...step, beforeOrder, afterOrder: order });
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

  /** Answers whether everything was stored. A decision counts for the conflicts that were `shown`; others are asked about. */
  async retry(decision?: Decision, shown = this.conflicts): Promise<boolean> {
    if (this.isRunning) return false;
    this.isRunning = true;
    this.isCutOff = false;
    this.#host.emit();
    try {
      const [job] = this.#drafts.pending;
      if (job && isLate(job) && !(await this.#merge(decision, shown))) return false;
      await this.#host.persist();
      this.error = undefined;
      this.conflicts = [];
    } catch (error) {
      this.error = error as Error;
      this.isCutOff = isPassing(error);
      throw error;
    } finally {
      this.isRunning = false;
      this.#tell();
    }
    const [job] = this.#drafts.pending;
    if (!job) return true;
    const outcome = this.#outcomeOf(job);
    void this.#pump();
    return outcome;
  }

  /**
   * Puts everything on top of what is stored now: in one job, but for those that are stored whole or not at all. Answers
   * false if the user has to decide something first.
   */
  async #merge(decision?: Decision, shown: readonly Conflict[] = []): Promise<boolean> {
    const { tables, check } = this.#host;
    await tables.refresh();
    if (tables.catalog.access === 'viewer') {
      // He may get his rights back, and sees meanwhile what he has written.
      this.isCutOff = true;
      this.error = new Error('This board is view only.');
      return false;
    }
    const jobs = this.#drafts.pending;
    /** As they will be once the jobs so far are stored. */
    const latest = new Map<string, StoredTable | null>();
    const conflicts: Conflict[] = [];
    const merged: { from: readonly Job[]; job?: Job; unfit: readonly Unfit[] }[] = [];
    for (const group of groupsOf(jobs)) {
      const changes = new Map<string, StoredTable | null>();
      const before = new Map<string, StoredTable | null>();
      const own: Conflict[] = [];
      for (const id of new Set(group.flatMap(({ changes }) => [...changes.keys()]))) {
        if (!latest.has(id)) latest.set(id, tables.has(id) ? (await tables.read(id, true)).table : null);
        const stored = latest.get(id)!;
        const { table, conflicts } = decided(stepsOf(group, id), stored, decision);
        before.set(id, stored);
        changes.set(id, table);
        own.push(...conflicts.map((conflict) => ({ ...conflict, tableId: id })));
      }
      const { order, conflict } = mergeOrder(group, tables.order);
      if (conflict) own.unshift(conflict);
      const isStep = group.every(isUndo);
      if (!isStep) conflicts.push(...own);
      const isWhole = group.some((job) => job.isWhole);
      const overlap = isStep && own.length > 0 ? new Error(overlaps) : undefined;
      const result = overlap
        ? { changes: before, unfit: unfitting(before, changes, overlap.message) }
        : isWhole
          ? await wholeOrNot(before, changes, check)
          : await fitting(before, changes, (some) => check(some, before));
      for (const [id, table] of result.changes) latest.set(id, table);
      const isEmpty =
        !order &&
        [...result.changes].every(([id, table]) => isUnchanged(table, before.get(id)) || table === before.get(id));
      const job: Job = {
        ...{ id: crypto.randomUUID(), changes: result.changes, before },
        ...(order && { order: completed(order, tables.order, result.changes) }),
        ...{ beforeOrder: tables.order, record: group.some(({ record }) => record), isFitted: true },
        ...(isWhole && { isWhole }),
        // As they were made, they can still be taken back.
        ...(group.length > 1 && !order && !own.length && !result.unfit.length && { steps: group.flatMap(stepsIn) }),
      };
      merged.push({ from: group, unfit: result.unfit, ...(!isEmpty && { job }) });
    }
    // A change that was made meanwhile belongs to it.
    if (this.#drafts.pending !== jobs) return this.#merge(decision, shown);
    if (!conflicts.every((conflict) => decision && shown.some((seen) => isSettled(conflict, seen, decision)))) {
      this.conflicts = conflicts;
      this.error = new Error(`Review ${conflicts.length} conflicting table value(s) before retrying.`);
      return false;
    }
    for (const { from, job, unfit } of merged) {
      if (unfit.length) this.#setAside(from, unfit);
      if (job) this.#replace(from, job);
      else for (const each of from) this.#settle(each, true);
    }
    this.#drafts.pending = merged.flatMap(({ job }) => job ?? []);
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
    this.#tell();
  }
}

/** Then storage changes saved views, too, and what is based on this version has to be merged. */
const renamesOptions = (before: StoredTable | null | undefined, version: StoredTable): boolean =>
  !!before && !!version.savedViews?.length && renamesBetween(before, version).size > 0;

/** Nobody has answered, or could do it just now. */
function isPassing(error: unknown): boolean {
  const { status } = error as { status?: number };
  return !status || status >= 500 || status === 408 || status === 429;
}

/** Storage has something else than the job was made over, or refuses it as it is. */
const isLate = ({ failureStatus = 0 }: Job): boolean => [400, 403, 409, 413, 422].includes(failureStatus);

const isJoinable = ({ changes, before, order, isWhole, isFitted, sent }: Job): boolean =>
  !order && !isWhole && !isFitted && !sent && [...changes].every(([id, table]) => table && before.get(id));

/** What the user takes back one after the other. */
const stepsIn = ({ before, changes, record, steps }: Job) => steps ?? (record ? [{ before, after: changes }] : []);

/** Takes a step back, or does it again. */
const isUndo = ({ isWhole, record }: Job): boolean => !!isWhole && !record;

/** Nobody gives up, or writes over, what he hasn't seen. What others want by now counts if he leaves it to them. */
function isSettled(now: Conflict, seen: Conflict, decision: Decision): boolean {
  const isSame = (side: 'mine' | 'server'): boolean => JSON.stringify(now[side]) === JSON.stringify(seen[side]);
  return (
    now.tableId === seen.tableId &&
    now.path === seen.path &&
    isSame('mine') &&
    (decision === 'theirs' || isSame('server'))
  );
}

/** Undos and batches stand alone. */
const groupsOf = (jobs: readonly Job[]): Job[][] =>
  jobs.reduce<Job[][]>((groups, job) => {
    const last = groups.at(-1);
    if (last && !job.isWhole && !last[0]!.isWhole) last.push(job);
    else groups.push([job]);
    return groups;
  }, []);

async function wholeOrNot(before: Versions, changes: Versions, check: QueueHost['check']) {
  try {
    await check(changes, before);
    return { changes, unfit: [] };
  } catch (error) {
    if ((error as { isUnread?: true }).isUnread) throw error;
    return { changes: before, unfit: unfitting(before, changes, (error as Error).message) };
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
  // He may have come round to what is stored, or deleted what others have deleted.
  const last = steps.at(-1)?.to;
  const isOpen = ({ path, server }: TableConflict) =>
    !path || JSON.stringify(valueAt(last, path)) !== JSON.stringify(server);
  return { table, conflicts: [...conflicts.values()].filter(isOpen) };
}

/** What a conflict's path leads to. */
const valueAt = (table: unknown, path: string): unknown =>
  path
    .split(' / ')
    .reduce((at, key) => (isList(at) ? at.find((each) => fields(each)['id'] === key) : fields(at)[key]), table);

/** With all conflicts, whatever is decided: those without a decision, and those that the user's own values would lead to. */
function decided(steps: readonly Made[], stored: StoredTable | null, decision?: Decision) {
  const undecided = mergeSteps(steps, stored, false);
  if (decision !== 'mine' || !undecided.conflicts.length) return undecided;
  const { table, conflicts } = mergeSteps(steps, stored, true);
  const further = conflicts.filter(({ path }) => undecided.conflicts.every((other) => other.path !== path));
  return { table, conflicts: [...undecided.conflicts, ...further] };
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
