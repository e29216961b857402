// Named views: one for each member who wants it, or for the whole team. They stand behind the layouts, and the line above
// the view says how it differs from the one that was opened.

import { isolated } from '../../../model/isolated.ts';
import { button, cancelButton, openDialog, signButton } from '../../../page/dialog.ts';
import { make, update } from '../../../page/elements.ts';
import { icon } from '../../../page/icons.ts';
import { labelled, selectOf, ticked } from '../../../page/inputs.ts';
import type { SavedView } from '../../table.ts';
import { storedViews, viewLimit, visibleViews } from '../../views/saved-views.ts';
import { effectiveView, normalizedViewConfig } from '../../views/view-config.ts';
import type { Block } from '../chrome/block.ts';
import { atOnce, openForm, refusalOf } from '../chrome/form.ts';
import { isLocked, mutate, state, table } from '../state/tables.ts';
import { activeViewId, applyView, captureView, showAllRecords, view } from '../state/view.ts';

/**
 * Needs the state to be loaded, because the member is read from it without a check.
 */
const seenViews = (): SavedView[] => visibleViews(table().savedViews, state!.me);
/**
 * Undefined when no saved view is open, and also when the open one is no longer among those this
 * member sees.
 */
const activeView = (): SavedView | undefined => seenViews().find(({ id }) => id === activeViewId);

/** Only its creator changes it. */
const isProtected = ({ locked, ownerId }: SavedView): boolean => locked && ownerId !== state!.me;

/**
 * Both configs take the same way through `textOf`, normalized against the table as it is now, so
 * only differences that survive this normalizing count as a change.
 */
const isModified = (saved: SavedView): boolean => textOf(saved.config) !== textOf(captureView());
const textOf = (config: object): string => effectiveView(normalizedViewConfig(config, table()));

/** Puts a view into the table's list, at its place or at the end. */
const store = (saved: SavedView): Promise<boolean> =>
  mutate((copy) => {
    const views = storedViews(copy.savedViews);
    const at = views.findIndex(({ id }) => id === saved.id);
    // With three views, a known id at index 1 gives `toSpliced(1, 1, saved)` and replaces that
    // entry. An unknown id gives -1, so the call becomes `toSpliced(3, 1, saved)`, which finds
    // nothing to remove and appends.
    copy.savedViews = views.toSpliced(at < 0 ? views.length : at, 1, saved);
  });

/**
 * Keeps the id, name, owner and other settings of the view and exchanges only its config. Answers
 * false if the table didn't take the change.
 */
async function storeCurrent(saved: SavedView): Promise<boolean> {
  // The clone keeps later changes to the live view from reaching into the config that is stored.
  const next = { ...saved, config: structuredClone(captureView()) };
  const isStored = await store(next);
  // Applied only after storing, so a refused change leaves the open view as it was.
  if (isStored) applyView(next.config, next.id);
  return isStored;
}

export function savedViewTabs(): Block {
  const list = make('div', { className: 'project-saved-views', role: 'list', ariaLabel: 'Views' });
  const add = button([icon('plus'), 'View'], () => askSettings(), { ariaLabel: 'Save view' });
  // No JSON text of an array is empty, so the first draw always fills the list.
  let drawn = '';
  return {
    element: make('div', { className: 'project-saved-tabs' }, make('span', { className: 'line' }), list, add),
    draw() {
      const views = seenViews();
      // Set before the early return below, since neither the lock nor the limit is part of the
      // compared text. The limit counts the table's whole list, not just the views that this
      // member sees.
      add.disabled = isLocked() || (table().savedViews ?? []).length >= viewLimit;
      // The config is left out because no tab shows it. The active id and `showsAll` are in, as
      // they decide which tab is marked as current.
      const next = JSON.stringify([views.map(({ config: _, ...saved }) => saved), activeViewId, showsAll()]);
      if (next === drawn) return;
      drawn = next;
      // Without any saved view there is nothing to come back from, so "All records" is left out
      // too.
      list.replaceChildren(...(views.length ? [allTab()] : []), ...views.map(tabOf));
    },
  };
}

/**
 * Only what hides records counts here: a search, a filter or chosen people. Other view settings
 * may differ and the tab is still marked.
 */
const showsAll = (): boolean => !activeViewId && !view.query && !view.filters?.length && !view.assignees?.length;

/** The way back from a saved view. */
function allTab(): HTMLElement {
  const open = button([icon('list'), make('span', { className: 'one-line' }, 'All records')], showAllRecords);
  open.ariaCurrent = showsAll() ? 'page' : 'false';
  return make('div', { className: 'project-saved-tab', role: 'listitem' }, open);
}

function tabOf({ id, name, description, scope, locked }: SavedView): HTMLElement {
  // Looked up at each click, because a changed config alone doesn't redraw the tabs and the one
  // given to `tabOf` may be outdated by then.
  const current = (): SavedView | undefined => seenViews().find((saved) => saved.id === id);
  const open = button([icon('layers'), make('span', { className: 'one-line', dir: 'auto' }, name)], () => {
    const saved = current();
    if (saved) applyView(saved.config, id);
  });
  // An empty description and an unset lock are falsy and drop out, so a locked team view without a
  // description reads "Team · Locked".
  open.title = [description && isolated(description), scope === 'personal' ? 'Personal' : 'Team', locked && 'Locked']
    .filter(Boolean)
    .join(' · ');
  open.ariaCurrent = id === activeViewId ? 'page' : 'false';
  const more = signButton(
    'more',
    `View options: ${isolated(name)}`,
    () => {
      const saved = current();
      if (saved) showOptions(saved);
    },
    { className: 'small' },
  );
  return make('div', { className: 'project-saved-tab', role: 'listitem' }, open, more);
}

/** At the end of the tools: whether the view is one of the saved ones, as it was saved. */
export function viewState(): Block {
  const title = make('b');
  const discard = signButton('undo', 'Discard view changes', () => {
    const saved = activeView();
    if (saved) applyView(saved.config, saved.id);
  });
  const save = signButton('save', 'Save view changes', () => {
    const saved = activeView();
    return saved && storeCurrent(saved);
  });
  const hint = make('span', { className: 'one-line' }, 'View settings only · Records autosave');
  const text = make('p', { role: 'status' }, title, hint);
  return {
    element: make('div', { className: 'project-view-state' }, discard, save, icon('layers'), text),
    draw() {
      const saved = activeView();
      // Without an open saved view there is nothing to compare with, so both buttons stay hidden.
      const isChanged = !!saved && isModified(saved);
      hint.hidden = !table().rows.length;
      const next = hint.hidden
        ? 'All records'
        : isChanged
          ? 'View modified'
          : saved
            ? 'Saved view settings'
            : 'Custom view';
      update(title, { textContent: next });
      discard.hidden = save.hidden = !isChanged;
      // A view locked by someone else can still be set back with discard; only saving is barred.
      save.disabled = isLocked() || !saved || isProtected(saved);
    },
  };
}

function showOptions(saved: SavedView): void {
  // Worked out once, when the dialog opens. Duplicating depends on the table's lock alone, since a
  // copy leaves the protected view untouched.
  const isStill = isLocked() || isProtected(saved);
  const scope = saved.scope === 'personal' ? 'Personal view' : 'Team view';
  const error = make('p', { className: 'field-error', role: 'status' });
  // Runs the work and shows why it was refused. The dialog closes only if there is no such text,
  // so the reason stays readable. `dialog` is assigned further down, before a click can reach
  // this.
  const change = (label: string, work: () => Promise<boolean>, className = ''): HTMLElement =>
    button(
      label,
      async () => {
        error.textContent = await refusalOf(() => atOnce(work()));
        if (!error.textContent) dialog.close();
      },
      { disabled: isStill, className },
    );
  const settings = (label: string, isCopy: boolean, disabled: boolean): HTMLElement =>
    button(
      label,
      () => {
        dialog.close();
        askSettings(saved, isCopy);
      },
      { disabled },
    );
  const remove = (): Promise<boolean> =>
    mutate((copy) => (copy.savedViews = storedViews(copy.savedViews).filter(({ id }) => id !== saved.id)));
  const dialog = openDialog(
    saved.name,
    ...(saved.description ? [make('p', { dir: 'auto' }, saved.description)] : []),
    make('p', {}, saved.locked ? `${scope} · Configuration locked` : scope),
    make(
      'div',
      { className: 'project-actions' },
      settings('Rename / description / lock', false, isStill),
      change('Update from current layout', () => storeCurrent(saved)),
      settings('Duplicate', true, isLocked()),
      change('Delete view', remove, 'danger'),
    ),
    error,
    make('footer', {}, cancelButton('Close')),
  );
}

/** Without a view, a new one is made of how the table looks now; a copy too. */
function askSettings(saved?: SavedView, isCopy = false): void {
  // For a copy `old` is empty, so it gets a new id and this member as owner, while `saved` still
  // fills in the fields.
  const old = isCopy ? undefined : saved;
  const id = old?.id ?? crypto.randomUUID();
  const isOwner = !old || old.ownerId === state!.me;
  const name = make('input', { maxLength: 80, autocomplete: 'off' });
  name.value = saved ? (isCopy ? `${saved.name} copy` : saved.name) : '';
  const description = make('textarea', { maxLength: 500, value: saved?.description ?? '' });
  const scope = selectOf(
    [
      ['personal', 'Personal'],
      ['team', 'Team'],
    ],
    saved?.scope ?? 'personal',
  );
  const locked = make('input', { type: 'checkbox', checked: !!saved?.locked });
  // Others may rename an unlocked view, but who sees it and whether it is locked remain its
  // owner's choice.
  scope.disabled = locked.disabled = !isOwner;
  const save = async (): Promise<boolean> => {
    // `maxLength` limits typing, not values set by code: an 80-character name plus " copy" has 85
    // and is cut to 80 here. Editing keeps the stored config; a new view or a copy takes the
    // current layout.
    const next: SavedView = {
      id,
      name: name.value.trim().slice(0, 80),
      description: description.value.slice(0, 500),
      scope: scope.value === 'team' ? 'team' : 'personal',
      locked: locked.checked,
      ownerId: old?.ownerId ?? state!.me,
      config: old?.config ?? structuredClone(captureView()),
    };
    const isStored = await atOnce(store(next));
    // The stored view becomes the open one, after a mere rename as well.
    if (isStored) applyView(next.config, next.id);
    return isStored;
  };
  openForm(
    {
      ...{ title: old ? 'View settings' : isCopy ? 'Duplicate view' : 'Save view', confirm: 'Save', name, save },
      look: { disabled: isLocked() || (!!old && isProtected(old)) },
    },
    labelled('View name', name),
    labelled('Description', description),
    labelled('Visibility', scope),
    ticked('Lock configuration', locked),
  );
}
