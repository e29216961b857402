// Undo and redo of what one member did to the tables of a board, and to the settings that this computer keeps for them.
// A step is merged into what is stored now: everybody's newer edits stay, and where they overlap nothing happens.

import { fields, readJson } from '../../../model/reading.ts';
import { sameMembers } from '../../../model/shared.ts';
import { isUnchanged } from '../../changes/canonical-table.ts';
import { canonicalText } from '../../changes/canonical-text.ts';
import type { StoredTable } from '../../changes/requests.ts';
import { mergeTableDraft } from '../../changes/table-merge.ts';
import { normalizedViewConfig } from '../../views/view-config.ts';
import type { BoardTables } from './board-tables.ts';
import type { Drafts, Setting, SettingsStep, Step, TableStep, Versions } from './drafts.ts';
import { overlaps } from './save-queue.ts';

const mostSteps = 30;

/** Where this computer keeps small texts. */
export type Settings = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;

/** What the history needs of the workspace that it belongs to. */
export type HistoryHost = {
  readonly boardId: string;
  readonly tables: BoardTables;
  readonly drafts: Drafts;
  readonly settings: Settings;
  readonly isPreparing: boolean;
  /** Stores the change without making a step of it. Answers whether it is stored. */
  save(changes: Versions, before: Versions, order?: readonly string[]): Promise<boolean>;
  /** A step has been taken, and this is what it made of the tables. */
  onMoved(changes: Versions, before: Versions): void;
  /** One of these tables looks different now. */
  show(tableIds: readonly string[]): void;
  persist(): Promise<void>;
  emit(): void;
};

export class TableHistory {
  /** Nothing else is changed while a step is taken. */
  isRunning = false;
  readonly #host: HistoryHost;

  constructor(host: HistoryHost) {
    this.#host = host;
  }

  add(step: Step): void {
    const { drafts } = this.#host;
    drafts.history = [...drafts.history, step].slice(-mostSteps);
    drafts.future = [];
  }

  canMove(from: 'history' | 'future'): boolean {
    const { drafts, isPreparing } = this.#host;
    return !this.isRunning && !isPreparing && drafts.pending.length === 0 && drafts[from].length > 0;
  }

  /** Takes back the last step, or repeats the one that was taken back last. Answers whether there was one. */
  async move(isUndo: boolean): Promise<boolean> {
    const { drafts, isPreparing } = this.#host;
    if (this.isRunning || isPreparing) throw new Error('Undo or Redo is still saving. Wait for it to finish.');
    if (drafts.pending.length > 0) throw new Error('Save or resolve the retained draft before Undo or Redo.');
    const [from, to] = isUndo ? (['history', 'future'] as const) : (['future', 'history'] as const);
    const step = drafts[from].at(-1);
    if (!step) return false;
    this.isRunning = true;
    this.#host.emit();
    try {
      await this.#host.tables.refresh();
      const isDone = 'settings' in step ? this.#moveSettings(step, isUndo) : await this.#moveTables(step, isUndo);
      if (!isDone) return false;
      drafts[from] = drafts[from].filter((other) => other !== step);
      drafts[to] = [...drafts[to], step];
      await this.#host.persist();
      return true;
    } finally {
      this.isRunning = false;
      this.#host.emit();
    }
  }

  async #moveTables({ before, after, beforeOrder, afterOrder }: TableStep, isUndo: boolean): Promise<boolean> {
    const { tables } = this.#host;
    const [from, to] = isUndo ? [after, before] : [before, after];
    const [leftOrder, order] = isUndo ? [afterOrder, beforeOrder] : [beforeOrder, afterOrder];
    const changes = new Map<string, StoredTable | null>();
    const stored = new Map<string, StoredTable | null>();
    for (const [id, wanted] of to) {
      const now = tables.has(id) ? (await tables.read(id, true)).table : null;
      const { table, conflicts } = mergeTableDraft(from.get(id) ?? null, wanted, now);
      if (conflicts.length > 0) throw new Error(overlaps);
      changes.set(id, table);
      stored.set(id, now);
    }
    const isReordered = !sameMembers(beforeOrder, afterOrder);
    if (isReordered && !sameMembers(tables.order, leftOrder))
      throw new Error('The Tables list changed. Review it before Undo or Redo.');
    const isSaved = await this.#host.save(changes, stored, isReordered ? order : undefined);
    if (!isSaved) return false;
    this.#host.onMoved(changes, stored);
    this.#host.show([...changes].flatMap(([id, table]) => (table && !isUnchanged(table, stored.get(id)) ? id : [])));
    return true;
  }

  #moveSettings({ settings, viewOnly }: SettingsStep, isUndo: boolean): true {
    if (!settings.every(({ key }) => this.#isOwn(key)) || !(viewOnly || this.#mayManage()))
      throw new Error('These settings cannot be changed by the current account.');
    const sides = settings.map(
      ({ key, before, after }): Setting => (isUndo ? { key, before: after, after: before } : { key, before, after }),
    );
    if (!sides.every(({ key, before }) => this.#isStill(key, before)))
      throw new Error('These settings changed since this action. Review them before Undo or Redo.');
    this.#write(sides);
    this.#host.show(this.#host.tables.order.filter((id) => settings.some(({ key }) => this.#isViewOf(id, key))));
    return true;
  }

  /** Changes texts that this computer keeps, as one step; null removes a text. */
  async changeSettings(values: ReadonlyMap<string, string | null>, viewOnly = false): Promise<void> {
    const { tables, drafts, settings: kept } = this.#host;
    await tables.refresh();
    const settings = [...values].map(([key, after]): Setting => ({ key, before: kept.getItem(key), after }));
    if (!settings.every(({ key }) => this.#isOwn(key)))
      throw new Error('Settings do not belong to this account and board.');
    if (!viewOnly && !this.#mayManage()) throw new Error('Template management requires Editor or owner access.');
    if (settings.every(({ before, after }) => before === after)) return;
    const { history, future } = drafts;
    this.#write(settings);
    this.add({ settings, viewOnly });
    try {
      await this.#host.persist();
    } catch (error) {
      for (const { key, before } of settings) this.#set(key, before);
      Object.assign(drafts, { history, future });
      throw error;
    }
    this.#host.emit();
  }

  /** All of them or none: storage may be full after the first. */
  #write(settings: readonly Setting[]): void {
    const written: Setting[] = [];
    try {
      for (const setting of settings) {
        written.unshift({ ...setting, before: this.#host.settings.getItem(setting.key) });
        this.#set(setting.key, setting.after);
      }
    } catch (error) {
      for (const { key, before } of written) this.#set(key, before);
      throw error;
    }
  }

  #set(key: string, value: string | null): void {
    const { settings } = this.#host;
    if (value === null) settings.removeItem(key);
    else settings.setItem(key, value);
  }

  #mayManage(): boolean {
    const { access } = this.#host.tables.catalog;
    return access === 'owner' || access === 'editor';
  }

  /** The library of the account's templates, and how it looks at the tables of this board. */
  #isOwn(key: string): boolean {
    const { tables } = this.#host;
    return (
      key === `quillfen-table-templates:${tables.catalog.me}` || tables.order.some((id) => this.#isViewOf(id, key))
    );
  }

  #isViewOf(tableId: string, key: string): boolean {
    return ['table-view', 'table-active-view'].some((name) => key === `${name}:${this.#host.boardId}:${tableId}`);
  }

  /** Views may have been written anew meanwhile, as long as they say the same. */
  #isStill(key: string, value: string | null): boolean {
    const { tables, boardId, settings } = this.#host;
    const kept = settings.getItem(key);
    if (kept === value) return true;
    const table = tables.catalog.tables.find(({ id }) => key === `table-view:${boardId}:${id}`);
    if (!table) return false;
    const [now, then] = [kept, value].map((text) => (text === null ? {} : readJson(text)));
    if (now === undefined || then === undefined) return false;
    const normal = (config: unknown) => canonicalText(normalizedViewConfig(fields(config), table));
    return normal(now) === normal(then);
  }
}
