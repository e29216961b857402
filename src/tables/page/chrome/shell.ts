// The panel itself: the places for all that belongs to a table, drawn once a frame when something has changed. It stands
// beside the board's element, so no gesture of the board meets it, nor any key: the view's own are heard by the view, from
// within it alone, and the panel has what is left.

import { showOrganize } from '../../../chrome/page/board-tabs.ts';
import { shortcutAction } from '../../../chrome/page/shortcuts.ts';
import { latinKey } from '../../../chrome/shortcut-table.ts';
import { clamp } from '../../../model/clamp.ts';
import { hearAll } from '../../../page/announcement.ts';
import { copyInTurn } from '../../../page/copy-in-turn.ts';
import { byId, findBesideBoard, hearDrag, make } from '../../../page/elements.ts';
import { closeNewest } from '../../../page/escape.ts';
import { drawNow, nextFrame } from '../../../page/frames.ts';
import { handOn, isWriting, keepKeyboard, takeKeyboard } from '../../../page/keyboard.ts';
import { dayBegan } from '../../../page/new-day.ts';
import { beforeNextKey } from '../../../page/next-key.ts';
import { run } from '../../../page/results.ts';
import { counted } from '../../../text/counted.ts';
import { boardLeaves, editable, isCovered, ofFile, press } from '../board/host.ts';
import { objectsChanged, withCaches } from '../board/objects.ts';
import { tableBoardSplit } from '../board/split.ts';
import { exportRows } from '../grid/csv.ts';
import { historyStep } from '../grid/keys.ts';
import { recordOpened } from '../state/open-record.ts';
import { shown } from '../state/records.ts';
import { selectionChanged } from '../state/selection.ts';
import {
  forget,
  impactQuestions,
  isBusy,
  isOpen,
  occupations,
  openChanged,
  state,
  statusChanged,
  tableHistory,
  tablesChanged,
  workspace,
} from '../state/tables.ts';
import { updateView, usualSidebar, view, viewChanged } from '../state/view.ts';
import { blankTable } from './blank-table.ts';
import type { Block } from './block.ts';
import { divider } from './divider.ts';
import { emptyBoard } from './empty.ts';
import { heading } from './heading.ts';
import { confirmTableImpact } from './impact.ts';
import { besideView, sidebar, tools, underTools, underView } from './order.ts';
import { saveRecovery } from './save-recovery.ts';
import { viewPlace } from './view-place.ts';

const panel = make('section', {
  ...{ className: 'project-table-panel', ariaLabel: 'Project table', hidden: true, tabIndex: -1 },
});
const views = viewPlace();

export function installShell(): void {
  const made = (blocks: readonly (() => Block)[]): Block[] => blocks.map((make) => make());
  const elements = (blocks: readonly Block[]): HTMLElement[] => blocks.map(({ element }) => element);
  const side = made(sidebar);
  const aside = make('aside', { className: 'project-sidebar', ariaLabel: 'Tables' }, ...elements(side));
  const top = [saveRecovery(), heading(tableBoardSplit(aside))];
  const empty = emptyBoard();
  const line = made(tools);
  const under = made(underTools);
  const blank = blankTable();
  const below = made(underView);
  const beside = made(besideView);
  const footer = make('footer', { className: 'project-table-footer muted' });
  const toolLine = make('div', { className: 'project-grid-tools' }, ...elements(line));
  const content = make(
    'div',
    { className: 'project-content' },
    ...[views.tabs, toolLine, ...elements(under), views.element, blank.element, ...elements(below), footer],
  );
  const widen = (width: number): void => panel.style.setProperty('--sidebar-width', `${width}px`);
  const edge = divider({
    ...{ label: 'Sidebar width', className: 'project-sidebar-divider', panel: 'left', step: 10 },
    least: 130,
    most: () => 320,
    width: () => view.sidebarWidth ?? usualSidebar,
    change(wanted, isDone) {
      const sidebarWidth = clamp(wanted, 130, 320);
      widen(sidebarWidth);
      if (isDone) updateView({ sidebarWidth });
    },
  });
  panel.append(
    aside,
    edge,
    make('div', { className: 'project-main' }, ...elements(top), content, empty.element),
    ...elements(beside),
  );
  document.getElementById('viewport')!.after(panel);
  keepKeyboard(panel, undefined, () => isOpen && isCovered());
  // Who presses a button goes on in the cell where he was, but for those in a record's details.
  const toView = (): void => views.shown()?.element.focus({ preventScroll: true });
  panel.addEventListener('focus', toView);
  handOn(':is(button, td input[type="checkbox"]):not(.record-panel *)', toView, panel);

  // Files that nothing here takes aren't for the board behind it.
  hearDrag(panel, (event) => {
    if (!event.dataTransfer?.types.includes('Files')) return;
    event.preventDefault();
    event.stopPropagation();
    event.dataTransfer.dropEffect = 'none';
  });

  let drawnWidth: number | undefined;
  let told: string | undefined;
  const draw = (): void => {
    if (!isOpen) return;
    // Nothing of the last board is seen until the tables of this one are there.
    panel.ariaBusy = String(!state);
    if (!state) return;
    const { table } = state;
    content.hidden = !table;
    // Another table is on its way.
    content.ariaBusy = String(isBusy() && workspace!.status.activeId !== state.tableId);
    empty.element.hidden = !!table || isBusy();
    if (told !== table?.id) {
      told = table?.id;
      document.dispatchEvent(new Event('assistant-context-changed'));
    }
    // Not while it is being dragged.
    if (drawnWidth !== view.sidebarWidth) widen((drawnWidth = view.sidebarWidth) ?? usualSidebar);
    withCaches(() => {
      // Only the list of tables is there without one.
      const [list, ...ofTable] = side;
      for (const block of [list!, ...top]) block.draw();
      for (const { element } of ofTable) element.inert = !table;
      if (!table) {
        views.stop();
        empty.draw();
        return;
      }
      for (const block of [...ofTable, ...line, ...under, blank, ...below]) block.draw();
      views.draw();
      // It has just been made.
      if (document.activeElement === panel) toView();
      for (const block of beside) block.draw();
      footer.textContent = recordCount(shown().rows.length, table.rows.length);
    });
  };
  const all = [tablesChanged, viewChanged, selectionChanged, statusChanged, recordOpened, objectsChanged, dayBegan];
  hearAll(all, () => nextFrame(draw));
  // A key finds what the last one has opened or chosen.
  beforeNextKey(() => drawNow(draw));
  openChanged.hear(() => {
    panel.hidden = !isOpen;
    document.body.classList.toggle('project-table-open', isOpen);
    showOrganize({ available: true, open: isOpen });
    if (isOpen && !isWriting()) takeKeyboard(panel);
    else views.stop();
    nextFrame(draw);
  });
  byId('file-export-csv').addEventListener('click', run(exportRows));
  boardLeaves.hear(forget);
  impactQuestions.add(confirmTableImpact);
  // Whoever only stands in a cell wants to see what the others do.
  occupations.add(() => panel.contains(document.activeElement) && editable(document.activeElement));
  occupations.add(() => !!findBesideBoard(floating));
  panel.addEventListener('keydown', key);
  // What is pressed here is nothing for the board.
  for (const type of ['keydown', 'copy', 'cut', 'paste'] as const)
    panel.addEventListener(type, (event) => event.stopPropagation());
  // In what opens from a cell, too.
  const copy = (event: ClipboardEvent): void => {
    if (isOpen && !byId('viewport').contains(document.activeElement)) copyInTurn(event);
  };
  for (const type of ['copy', 'cut', 'paste'] as const) document.addEventListener(type, copy, true);
  // The browser tells those of copying and pasting who hold the marked text, wherever the focus is.
  panel.addEventListener('focusin', ({ target }) => {
    const place = target as HTMLElement;
    if (!editable(place) && !place.contains(getSelection()!.anchorNode)) getSelection()!.collapse(place, 0);
  });
}

const floating = 'dialog[open], [popover="auto"]:popover-open';

const recordCount = (seen: number, all: number): string =>
  seen === all ? counted(all, 'record') : `${seen} of ${all} records`;

/** What the view has left, and no field is for. */
function key(event: KeyboardEvent): void {
  if (event.defaultPrevented || event.isComposing) return;
  const action = shortcutAction(event);
  const isText = editable(event.target);
  const letter = event.ctrlKey || event.metaKey ? latinKey(event).toLowerCase() : '';
  const step = isText ? undefined : historyStep(event);
  if (letter && ofFile.has(action)) {
    if (!event.repeat) void run(press)(action!);
  } else if (letter === 'f') panel.querySelector<HTMLInputElement>('.project-find > input')?.select();
  else if (step) void run(tableHistory)(step);
  else if (event.key === 'Escape') {
    if (findBesideBoard(floating) || !closeNewest()) return;
  }
  // It would mark all words of the window.
  else if (letter !== 'a' || isText) return;
  event.preventDefault();
}
