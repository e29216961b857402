// Named views kept in the table, for everyone or for their creator alone, and who may change which.

import { type Fields, isObject, isText, isWithin } from '../../model/reading.ts';
import { canonicalText } from '../changes/canonical-text.ts';
import type { SavedView } from '../table.ts';
import { isFilled, TableValidationError } from '../validation/refusal.ts';

/**
 * Bounds the submitted list and, again, the merged one, since other members' personal views are
 * added after the first check: 49 submitted views and two hidden ones make 51, and the whole
 * submission is refused.
 */
export const viewLimit = 50;
/**
 * Compared with the length of the config's JSON text, so it counts characters rather than bytes; a
 * text of exactly 24,000 passes.
 */
const configLimit = 24_000;

/** The views that a table holds. Tables from elsewhere bring them unchecked: what is no view is left out. */
export function storedViews(views: unknown): SavedView[] {
  if (!Array.isArray(views)) return [];
  return views.flatMap((view: Partial<SavedView> | null): SavedView[] => {
    const { id, name, description, scope, ownerId, locked, config } = view ?? {};
    // Only these three decide whether an entry counts as a view. The other fields fall back to a
    // plain value below, so one odd field doesn't cost the table its view.
    if (typeof id !== 'string' || typeof name !== 'string' || !isObject(config)) return [];
    return [
      {
        id,
        name,
        description: typeof description === 'string' ? description : '',
        scope: scope === 'personal' ? scope : 'team',
        ownerId: typeof ownerId === 'string' ? ownerId : '',
        locked: locked === true,
        config,
      },
    ];
  });
}

/** Those that the member can see. */
export const visibleViews = (views: unknown, memberId: string): SavedView[] =>
  storedViews(views).filter(({ scope, ownerId }) => scope === 'team' || ownerId === memberId);

/** The stored list as one member's submission changes it. It is refused whole or taken whole. */
export function mergeViews(stored: unknown, submitted: unknown, memberId: string): SavedView[] {
  const before = storedViews(stored);
  // No list means no change, whereas an empty list is a real submission: it deletes the member's
  // own views and the unlocked team views.
  if (submitted === undefined || submitted === null) return before;
  if (!Array.isArray(submitted) || submitted.length > viewLimit) return refuse();
  const merged = new Map<string, SavedView>();
  for (const view of submitted) {
    const old = before.find(({ id }) => id === view?.id);
    // Reading comes before the checks below because it refuses malformed entries, null among them,
    // and gives the next view its owner.
    const next = readView(view, old, memberId);
    if (merged.has(next.id)) refuse();
    if (old && old.ownerId !== memberId) assertMayChange(old, next);
    merged.set(next.id, next);
  }
  // What the submission leaves out is sorted here. The member's own views go. Personal views of
  // others are put back, as the member never saw them and couldn't send them. A locked team view
  // stops everything, and an unlocked one is deleted by not being copied.
  for (const view of before) {
    if (merged.has(view.id) || view.ownerId === memberId) continue;
    if (view.scope === 'personal') merged.set(view.id, view);
    else if (view.locked) refuse('Only the creator can delete this locked view.');
  }
  return merged.size <= viewLimit ? [...merged.values()] : refuse();
}

/** With a sentence of its own, what is refused is not the view but the member. */
function refuse(notAllowed?: string): never {
  throw new TableValidationError(notAllowed ? 403 : 400, notAllowed ?? 'Invalid saved view.');
}

function assertMayChange(old: SavedView, next: SavedView): void {
  // In a locked view any difference counts, even in the name or description. In an unlocked one
  // others may edit all that, but not set the lock. Moving between team and personal is refused
  // either way.
  const isTouched = old.locked ? canonicalText(old) !== canonicalText(next) : next.locked;
  if (isTouched || old.scope !== next.scope)
    refuse('Only the view creator can change its lock or a locked configuration.');
}

function readView(view: unknown, old: SavedView | undefined, memberId: string): SavedView {
  if (!isObject(view)) refuse();
  const { id, name, description = '', scope, locked, config } = view;
  if (!isText(id, 100) || id === '' || !isFilled(name, 80) || !isText(description, 500)) refuse();
  if ((scope !== 'team' && scope !== 'personal') || typeof locked !== 'boolean') refuse();
  // Without this, a member who sends the id of someone else's personal view would replace it.
  if (old?.scope === 'personal' && old.ownerId !== memberId) refuse('This is a private view.');
  if (!isObject(config) || JSON.stringify(config).length > configLimit) refuse();
  // The copy, not the submitted object, is checked and kept, so later changes to the submission
  // can't reach the stored view.
  const copy = JSON.parse(JSON.stringify(config)) as Fields;
  if (!isConfig(copy)) refuse();
  // The owner comes from the stored view or is the submitting member. An ownerId in the submission
  // is ignored.
  return { id, name: name.trim(), description, scope, ownerId: old?.ownerId ?? memberId, locked, config: copy };
}

/** Whether each setting has the right form. Field ids may be out of date; they are repaired when shown. */
function isConfig({ widths = {}, hidden = [], frozen = 1, query = '', workflow = {}, ...others }: Fields): boolean {
  // A setting left out takes a default that passes its own check, but null takes none: `frozen:
  // null` is refused. So is any setting not named in the parameters.
  return (
    Object.keys(others).length === 0 &&
    isList(hidden, 40, (id) => isText(id, 100)) &&
    isObject(widths) &&
    Object.entries(widths).every(([id, width]) => id.length <= 100 && isWithin(width, 20, 2000)) &&
    Number.isInteger(frozen) &&
    isWithin(frozen, 0, 40) &&
    isText(query, 1000) &&
    isObject(workflow) &&
    areOptions(workflow)
  );
}

function areOptions(options: Fields): boolean {
  const {
    view = 'table',
    cardFields = [],
    hideEmptyLanes = false,
    filters = [],
    groupBy = '',
    sortColumn = '',
  } = options;
  const { collapsed = [], selectedRows = [], assignees = [] } = options;
  return (
    ['table', 'kanban', 'schedule', 'gantt'].includes(view as string) &&
    isList(cardFields, 40, (id) => isText(id, 100)) &&
    typeof hideEmptyLanes === 'boolean' &&
    isList(filters, 1000, isFilter) &&
    [collapsed, selectedRows, assignees].every((list) => isList(list, 1000)) &&
    isText(groupBy, 100) &&
    isText(sortColumn, 100)
  );
}

function isFilter(filter: unknown): boolean {
  if (!isObject(filter)) return false;
  const { column, operator = '', value = '' } = filter;
  return isText(column, 100) && isText(operator, 30) && String(value).length <= 1000;
}

/**
 * Without `accept` only the array and its length are checked, not its entries.
 */
function isList(value: unknown, longest: number, accept: (entry: unknown) => boolean = () => true): boolean {
  return Array.isArray(value) && value.length <= longest && value.every(accept);
}
