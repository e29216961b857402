// The board that a plan was made for. The user goes on working while the model thinks, so before a plan is carried out
// it is asked whether it still means what it meant.

import { isOneOf } from '../../model/reading.ts';
import type { Collection, Scene } from '../../model/scene.ts';
import { listsBy, sceneIndex } from '../../model/scene-index.ts';
import { type Shared, shared } from '../../model/shared.ts';
import { Refusal } from '../refusal.ts';
import { type EditAction, editKinds } from './edit-check.ts';
import type { Action, Plan } from './plan.ts';

export type PlanIdentity = {
  /** The board's own object, which is another one after each load. */
  readonly scene: Scene;
  /** Rises with every change and every load. */
  readonly revision: number;
  readonly boardKey: string | undefined;
  /** What the table panel showed. */
  readonly table: unknown;
  readonly snapshot?: Shared;
};

export const captureAssistantState = (
  scene: Scene,
  revision: number,
  boardKey: string | undefined,
  table?: unknown,
  snapshot = shared(scene),
): PlanIdentity => ({ scene, revision, boardKey, table, snapshot });

/** What to carry the plan out with, or a refusal because the board has changed where the plan looks. */
export function refreshAssistantState(
  plan: Plan,
  identity: PlanIdentity,
  scene: Scene,
  revision: number,
  boardKey: string | undefined,
  table?: unknown,
): PlanIdentity {
  if (identity.boardKey && identity.boardKey !== boardKey)
    throw new Error('You switched boards. Return to the original board or ask on this board.');
  if (identity.scene === scene && identity.revision === revision) return identity;
  const { snapshot } = identity;
  if (!snapshot || !plan.actions.every(({ kind }) => kind === 'move' || isOneOf(kind, editKinds)))
    throw stale('The board changed while this action was being prepared. Retry to read its current state.');
  const now = shared(scene, snapshot);
  if (!isSame(affected(plan.actions, snapshot), affected(plan.actions, now))) throw stale(targetsChanged);
  return captureAssistantState(scene, revision, boardKey, table, now);
}

export const targetsChanged =
  'The requested objects or their group contents changed. Nothing was changed by this action. Check the targets and retry.';

export const stale = (message: string): Refusal => new Refusal(message, 'STALE_TARGET', 409);

/** The links of any record of the board. */
type Linked = {
  readonly id: string;
  readonly groupId?: string | null;
  readonly layerId?: string;
  readonly parentId?: string | null;
  readonly parent?: string | null;
};

/** All that the action names. */
export function idsOf(action: Action): string[] {
  const { id, ids = [id], itemIds, groupIds } = action as EditAction & Record<'itemIds' | 'groupIds', string[]>;
  return itemIds || groupIds ? [...(itemIds ?? []), ...(groupIds ?? [])] : (ids as string[]);
}

/**
 * What the plan names, by collection and id, and unless it is left out all that lies around it. Of what is deleted or
 * arranged also what lies within.
 */
export function affected(actions: readonly Action[], board: Shared, isAround = true): ReadonlyMap<string, Linked> {
  const found = new Map<string, Linked>();
  const { itemById: items, groupById: groups, layerById: layers } = sceneIndex(board);
  const byId: Record<'items' | 'groups' | 'layers', ReadonlyMap<string, Linked>> = { items, groups, layers };
  const add = (collection: Collection, record: Linked | undefined): void => {
    if (!record || found.has(`${collection}:${record.id}`)) return;
    found.set(`${collection}:${record.id}`, record);
    if (!isAround) return;
    const around = [
      ['groups', record.groupId],
      [collection === 'layers' ? 'layers' : 'groups', record.parentId],
      ['layers', record.layerId],
      ['items', record.parent],
    ] as const;
    for (const [where, id] of around) if (id) add(where, byId[where].get(id));
  };
  const addAll = (collection: 'items' | 'annotations', link: keyof Linked, ids: ReadonlySet<unknown>): void => {
    for (const record of board[collection] as readonly Linked[]) if (ids.has(record[link])) add(collection, record);
  };
  for (const action of actions as readonly EditAction[]) {
    const { kind, collection = 'items' } = action;
    const isLayout = !!(action['itemIds'] || action['groupIds']);
    const ids = idsOf(action);
    if (collection === 'annotations') addAll('annotations', 'id', new Set(ids));
    else {
      const whole = isLayout ? 'groups' : kind === 'delete' && collection !== 'items' && collection;
      if (!whole || isLayout) for (const id of ids) add(collection, byId[collection].get(id));
      if (!whole) continue;
      const within = branches(board[whole], ids);
      for (const id of within) add(whole, byId[whole].get(id));
      for (const contents of ['items', 'annotations'] as const)
        addAll(contents, whole === 'groups' ? 'groupId' : 'layerId', within);
    }
  }
  return found;
}

/** The ids, and those of all groups or layers within them. */
function branches(records: readonly Linked[], ids: Iterable<string>): Set<string> {
  const children = listsBy(records, ({ parentId }) => parentId || undefined);
  const all = new Set(ids);
  // The set grows while it is walked.
  for (const id of all) for (const inner of children.get(id) ?? []) all.add(inner.id);
  return all;
}

function isSame(before: ReadonlyMap<string, Linked>, now: ReadonlyMap<string, Linked>): boolean {
  return (
    before.size === now.size &&
    [...before].every(([key, record]) => {
      const other = now.get(key);
      return record === other || (!!other && signature(record) === signature(other));
    })
  );
}

/** What only shows differently counts as unchanged. */
export const passing = new Set(['url', 'thumbnail', 'playback', 'page', 'camera']);
const signature = (record: Linked): string =>
  JSON.stringify(record, (field, value) => (passing.has(field) ? undefined : value));
