// The panel itself: the places for all that belongs to a table, drawn once a frame when something has changed. It stands
// beside the board's element, so no gesture of the board meets it, and takes its turn with keys.

import { showOrganize } from '../../../chrome/page/board-tabs.ts';
import { shortcutAction } from '../../../chrome/page/shortcuts.ts';
import { hearAll } from '../../../page/announcement.ts';
import { findBesideBoard, make } from '../../../page/elements.ts';
import { nextFrame } from '../../../page/frames.ts';
import { iconButton } from '../../../page/icons.ts';
import { openMenu } from '../../../page/menu.ts';
import { run } from '../../../page/results.ts';
import { withCalculationCache } from '../../formulas/calculation-scope.ts';
import { boardLeaves, editable, modes } from '../board/host.ts';
import { recordOpened } from '../state/open-record.ts';
import { shown } from '../state/records.ts';
import { selectionChanged } from '../state/selection.ts';
import {
  close,
  forget,
  isBusy,
  isOpen,
  load,
  openChanged,
  saveStatus,
  state,
  statusChanged,
  tableHistory,
  tablesChanged,
  workspace,
} from '../state/tables.ts';
import { viewChanged } from '../state/view.ts';
import { emptyBoard } from './empty.ts';
import { type Block, besideView, sidebar, tableEntries, tools } from './order.ts';
import { viewPlace } from './view-place.ts';

const panel = make('section', {
  className: 'project-table-panel',
  ariaLabel: 'Project table',
  hidden: true,
  tabIndex: -1,
});
const views = viewPlace();

export const openPanel = load;
export const closePanel = close;

export function installShell(): void {
  const made = (blocks: readonly (() => Block)[]): Block[] => blocks.map((make) => make());
  const side = made(sidebar);
  const line = made(tools);
  const beside = made(besideView);
  const name = make('h2', { className: 'project-table-name', dir: 'auto' });
  const status = make('span', { className: 'project-save-status', role: 'status' });
  const button = (icon: Parameters<typeof iconButton>[1], label: string, action: (from: HTMLElement) => unknown) => {
    const made = iconButton(make('button', { type: 'button' }), icon, label)!;
    made.addEventListener(
      'click',
      run(() => action(made)),
    );
    return made;
  };
  const undo = button('undo', 'Undo table change', () => tableHistory('undo'));
  const redo = button('redo', 'Redo table change', () => tableHistory('redo'));
  const more = button('more', 'Table actions', (from) =>
    openMenu(
      'Table actions',
      tableEntries.map((group) => group.map((entry) => entry())),
      from,
    ),
  );
  more.hidden = !tableEntries.length;
  const gap = make('span', { className: 'gap' });
  const heading = make('header', { className: 'project-collection-heading' }, name, status, gap, undo, redo);
  const toolLine = make('div', { className: 'project-grid-tools' }, ...line.map(({ element }) => element), more);
  const footer = make('footer', { className: 'project-table-footer' });
  const content = make('div', { className: 'project-content' }, views.tabs, toolLine, views.element, footer);
  const empty = emptyBoard();
  const main = make('div', { className: 'project-main' }, heading, content, empty.element);
  panel.append(
    make('aside', { className: 'project-sidebar', ariaLabel: 'Tables' }, ...side.map((b) => b.element)),
    main,
  );
  document.getElementById('viewport')!.after(panel);

  const draw = (): void => {
    if (!isOpen || !state) return;
    const { table } = state;
    name.textContent = table?.name ?? 'Organize';
    status.textContent = saveStatus;
    undo.disabled = isBusy() || !workspace?.canUndo;
    redo.disabled = isBusy() || !workspace?.canRedo;
    for (const block of side) block.draw();
    content.hidden = !table;
    empty.element.hidden = !!table;
    if (!table) {
      empty.draw();
      return;
    }
    withCalculationCache(() => {
      for (const block of line) block.draw();
      views.draw();
      for (const block of beside) block.draw();
      footer.textContent = counted(shown().rows.length, table.rows.length);
    });
  };
  const work = { draw };
  hearAll([tablesChanged, viewChanged, selectionChanged, statusChanged, recordOpened], () => nextFrame(work));
  openChanged.hear(() => {
    panel.hidden = !isOpen;
    document.body.classList.toggle('project-table-open', isOpen);
    showOrganize({ available: true, open: isOpen });
    if (isOpen) panel.focus({ preventScroll: true });
    else views.stop();
    nextFrame(work);
  });
  boardLeaves.hear(forget);
  modes.add({ key });
  for (const type of ['copy', 'cut', 'paste'] as const)
    document.addEventListener(type, (event) => {
      if (!isMine(event.target)) return;
      event.stopPropagation();
      if (!editable(event.target)) views.shown()?.[type]?.(event);
    });
}

const counted = (seen: number, all: number): string =>
  seen === all ? `${all} ${all === 1 ? 'record' : 'records'}` : `${seen} of ${all} records`;

/** Whether an event is the panel's: from within it, or from nowhere while it covers the board. */
function isMine(target: EventTarget | null): boolean {
  if (!isOpen) return false;
  const covers = !document.body.classList.contains('project-board-split');
  return panel.contains(target as Node) || (covers && target === document.body);
}

function key(event: KeyboardEvent): boolean {
  if (!isMine(event.target)) return false;
  if (editable(event.target) || findBesideBoard('dialog[open], [popover="auto"]:popover-open')) return true;
  const action = shortcutAction(event);
  if (action === 'undo' || action === 'redo') {
    event.preventDefault();
    void run(tableHistory)(action);
  } else views.shown()?.key?.(event);
  return true;
}
