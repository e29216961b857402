// The sections of the open table in the sidebar, as a tree. It folds with the grid.

import { isolated } from '../../../model/isolated.ts';
import { button, cancelButton, openDialog, signButton } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { icon } from '../../../page/icons.ts';
import { type Section, sectionLimit } from '../../table.ts';
import { groupRows, type RecordGroup } from '../../views/record-groups.ts';
import type { Block } from '../chrome/block.ts';
import { isLocked, state, table, tablesChanged } from '../state/tables.ts';
import { updateView, view } from '../state/view.ts';
import { showSection } from '../state/wanted-section.ts';
import { dragSection } from './drag-section.ts';
import { askNewSection, openSection } from './section-dialogs.ts';

type Entry = RecordGroup & { readonly section: Section };

/** Depth first, as they are shown; those within collapsed ones are hidden. */
function entriesOf(collapsed: readonly string[]): Entry[] {
  const { sections = [], rows } = table();
  const byId = new Map(sections.map((section) => [section.id, section]));
  return groupRows(table(), rows, { sections: true, collapsed: [...collapsed] }).flatMap((group) => {
    // A group whose key is no section's id gets no entry.
    const section = byId.get(group.key);
    return section && !group.hidden ? [{ ...group, section }] : [];
  });
}

export function sectionList(): Block {
  const add = signButton('plus', 'New section', () => askNewSection(), { className: 'small' });
  const tree = make('div', { className: 'section-tree', role: 'list' });
  const manage = button([icon('adjust'), make('span', {}, 'Manage sections…')], manageSections, {
    className: 'side-row quiet',
  });
  const element = make(
    'section',
    { ariaLabel: 'Table sections' },
    make('h4', {}, 'Group', add),
    ...[tree, topLevelZone(), manage],
  );
  // What the tree was last drawn from. The parts are compared by identity, so a change shows up
  // only if it puts a new array or object in place of the old. At first the list is empty, so
  // `rows` differs and the tree is drawn.
  let drawn: readonly unknown[] = [];
  return {
    element,
    draw() {
      element.hidden = !state?.table;
      if (!state?.table) return;
      const { sections, rows } = table();
      const now = [sections, rows, view.collapsed, view.sectionLinks, isLocked()];
      if (now.every((part, at) => part === drawn[at])) return;
      drawn = now;
      add.disabled = isLocked() || (sections?.length ?? 0) >= sectionLimit;
      manage.hidden = !sections?.length;
      tree.replaceChildren(...entriesOf(view.collapsed ?? []).map((entry) => rowOf(entry, tree)));
    },
  };
}

/**
 * `dragSection` finds this place by its class. The sidebar and the dialog get one each.
 */
const topLevelZone = (): HTMLElement => make('div', { className: 'section-top muted' }, 'Move to top level');

/**
 * Draws an entry for the sidebar or, with `isManaged`, for the dialog, where a blank takes the
 * place of the fold button and a double click opens the settings.
 */
function rowOf({ section, rows, depth = 0 }: Entry, tree: HTMLElement, isManaged = false): HTMLElement {
  const { id, name } = section;
  const { collapsed = [] } = view;
  // Taken when the row is drawn. The button below turns this state around, so the row has to be
  // drawn anew after a click; `draw` does so because `view.collapsed` is among its parts.
  const isFolded = collapsed.includes(id);
  const fold = button([icon('chevron')], () => {
    const others = collapsed.filter((other) => other !== id);
    updateView({ collapsed: isFolded ? others : [...others, id], sections: true, groupBy: '' });
  });
  fold.className = 'section-fold';
  fold.ariaLabel = `Toggle section ${isolated(name)}`;
  fold.ariaExpanded = String(!isFolded);
  // In the dialog a single click does nothing, which leaves the double click for renaming.
  const open = button([make('span', { dir: 'auto' }, name)], () => isManaged || showSection(id), {
    ...{ className: 'side-name', ariaLabel: `${isolated(name)} · ${rows.length}` },
  });
  if (isManaged) {
    open.title = 'Double-click to rename';
    open.addEventListener('dblclick', () => openSection(id));
  }
  const manage = signButton('more', `Manage ${isolated(name)}`, () => openSection(id), { className: 'small' });
  const row = make('div', { className: 'side-row section-row', role: 'listitem' });
  if (isManaged) row.append(make('i'));
  else row.append(fold);
  row.append(open);
  if (view.sectionLinks?.[id]) row.append(icon('external'));
  row.append(make('small', { ariaHidden: 'true' }, String(rows.length)), manage);
  // `dragSection` reads its target from this, and `slide` recognises the row by it before and
  // after a change.
  row.dataset['section'] = id;
  row.style.setProperty('--depth', String(depth));
  row.addEventListener('pointerdown', (event) => dragSection(event, id, tree));
  return row;
}

function manageSections(): void {
  const tree = make('div', { className: 'section-tree', role: 'list' });
  const draw = (): void => {
    // With nothing collapsed, so that sections folded in the sidebar can be reached here, too.
    if (state?.table) tree.replaceChildren(...entriesOf([]).map((entry) => rowOf(entry, tree, true)));
  };
  draw();
  const dialog = openDialog(
    'Manage sections',
    make('p', {}, 'Drag onto a section to nest, or between sections to reorder.'),
    ...[tree, topLevelZone(), make('footer', {}, cancelButton('Done'))],
  );
  // The listener has to go with the dialog, or it would go on filling a tree that is no longer
  // shown.
  const stop = tablesChanged.hear(draw);
  dialog.addEventListener('close', stop);
}
