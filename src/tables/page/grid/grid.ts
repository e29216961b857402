// The records as a grid. Only the lines and fields in view are in the page, and a few beside them.

import { make } from '../../../page/elements.ts';
import { run } from '../../../page/results.ts';
import { type Row as Line, rowList } from '../../../page/row-list.ts';
import { toast } from '../../../page/toast.ts';
import { type GridLine, gridLines } from '../../views/grid-lines.ts';
import { editable } from '../board/host.ts';
import type { CellId } from '../cells/cell.ts';
import { cellKind } from '../cells/kinds.ts';
import type { TableView } from '../chrome/block.ts';
import { editedName, nameMode } from '../fields/name-builder.ts';
import { shown } from '../state/records.ts';
import { activePlace, bounds, isEditing, leaveHidden, range, selectCell } from '../state/selection.ts';
import { isCellLocked, lockReason, state, stepShown, table } from '../state/tables.ts';
import { view } from '../state/view.ts';
import { sectionWanted } from '../state/wanted-section.ts';
import { copyCells, cutCells, pasteCells } from './clipboard.ts';
import { type ColumnPlace, columnPlaces, fitFirstColumn, gridWidth, gutter, setRoom } from './columns.ts';
import { composeInCells } from './first-letter.ts';
import { drawAddLine, drawGroupLine, makeAddLine, makeGroupLine } from './group-line.ts';
import { gridHead, headHeight } from './head.ts';
import { gridKey } from './keys.ts';
import { cancelMove, refreshMove } from './moving.ts';
import { selectByPointer } from './pointer.ts';
import { type Drawing, drawRecordLine, makeRecordLine, openRecordMenu } from './record-line.ts';
import { dragRows } from './row-drag.ts';

/** Beside what is in view: in pixels. */
const beyond = 280;

/** By table, when its grid was closed: how far it was scrolled, and the active cell. */
const leftAt = new Map<string, { readonly to: ScrollToOptions; readonly active: typeof range }>();

export function gridView(): TableView {
  const head = gridHead();
  const element = make('div', { className: 'project-grid-wrap', role: 'grid', tabIndex: -1 }, head.element);
  const nothing = make('p', { className: 'project-no-match', role: 'status' });
  const showLines = rowList(element, { beyond, hasKeys: false });
  element.append(nothing);

  let drawing: Drawing | undefined;
  let lines: readonly Line[] = [];
  let drawnFrom: readonly unknown[] = [];
  let lastActive: typeof range;
  /** The grid's own size and place, so that drawing needs no measuring. */
  const seen = { left: 0, top: 0, width: 0, height: 0 };
  const sizes = new ResizeObserver(([entry]) => {
    seen.height = entry!.contentRect.height;
    if (seen.width === entry!.contentRect.width) drawLines();
    else {
      setRoom((seen.width = entry!.contentRect.width));
      draw();
    }
  });
  sizes.observe(element);
  element.addEventListener(
    'scroll',
    () => {
      seen.top = element.scrollTop;
      if (element.scrollLeft === seen.left) return;
      seen.left = element.scrollLeft;
      // The board may have left since.
      if (state?.table && placesInView().some((place, at) => place !== drawing?.places[at])) drawLines();
    },
    { passive: true },
  );

  const placesInView = (): readonly ColumnPlace[] => {
    const [from, to] = [seen.left - beyond, seen.left + seen.width + beyond];
    return columnPlaces().filter(({ left, width, isFrozen }) => isFrozen || (left + width > from && left < to));
  };

  const lineOf = (line: GridLine): Line => {
    const { key, height } = line;
    return {
      ...{ key, height },
      make: () =>
        line.kind === 'record'
          ? makeRecordLine(line.row)
          : line.kind === 'group'
            ? makeGroupLine(line.group.key)
            : makeAddLine(line.sectionId),
      draw(element) {
        element.style.height = `${height}px`;
        if (line.kind === 'record') drawRecordLine(element, line.row, line.rails, drawing!);
        else if (line.kind === 'group') drawGroupLine(element, line);
        else drawAddLine(element, line);
      },
    };
  };

  function drawLines(): void {
    const { groups, columns } = shown();
    const from = [shown(), view.rowHeight];
    if (from.some((part, at) => part !== drawnFrom[at])) {
      drawnFrom = from;
      const all = gridLines(table(), groups, view, columns);
      const last = { key: 'add', height: 28, rails: [], kind: 'add', sectionId: '' } as const;
      lines = [...all, last].map(lineOf);
    }
    const columnPlace = new Map(columns.map((column, at) => [column, at]));
    drawing = {
      places: placesInView(),
      bounds: bounds(),
      active: activePlace(),
      shown: shown(),
      columnAt: (column) => columnPlace.get(column)!,
    };
    showLines(lines);
  }

  const cellOf = (at: CellId | undefined): HTMLElement | null =>
    at ? element.querySelector(`td[data-row="${at.row}"][data-col="${at.column}"]`) : null;

  const lineAt = (key: string): { top: number; height: number } => {
    let top = 0;
    let height = 0;
    for (const line of lines) {
      height = line.height!;
      if (line.key === key) break;
      top += height;
    }
    return { top, height };
  };
  const stopSteps = stepShown.hear((id) => {
    if (!shown().places.has(id)) return;
    const { top, height } = lineAt(`record ${id}`);
    element.scrollTo({ top: nearest(element.scrollTop, top + height + headHeight - seen.height, top) });
  });
  const stopSections = sectionWanted.hear((id) => element.scrollTo({ top: lineAt(`group ${id}`).top }));

  /** Scrolls by as little as it takes to see all of the active cell. */
  const reveal = (): void => {
    const active = drawing?.active;
    const places = columnPlaces();
    const place = active && places[active.x];
    if (!place) return;
    // Beside the last column is the button for another.
    const end = place === places.at(-1) ? gridWidth(places) : place.left + place.width;
    const { top, height } = lineAt(`record ${range!.end.row}`);
    const frozen = places.findLast(({ isFrozen }) => isFrozen);
    const start = frozen ? frozen.left + frozen.width : gutter;
    const down = nearest(seen.top, top + height + headHeight - seen.height, top);
    const across = place.isFrozen ? seen.left : nearest(seen.left, end - seen.width, place.left - start);
    if (down === seen.top && across === seen.left) return;
    element.scrollTo(across, down);
    // What is in view now, without the wait for the browser to say so.
    element.dispatchEvent(new Event('scroll'));
    drawLines();
  };

  /** The active cell has the keyboard, in place of whatever else in the grid it was left to. */
  const focusCell = (): void => cellOf(range?.end)?.focus({ preventScroll: true });
  element.addEventListener('focus', focusCell);

  /** Whoever `asks` for it by a key or a double-click is told why, if the cell can't be changed. */
  const edit = (typed?: string, at = range?.end, asks = false): void => {
    // It may have been scrolled away.
    if (typed !== undefined) reveal();
    const cell = cellOf(at);
    const row = shown().unfolded.find(({ id }) => id === at?.row);
    const column = shown().columns.find(({ id }) => id === at?.column);
    if (!cell || !row || !column) return;
    const isName = column.id === table().columns[0]?.id;
    const field = isName ? editedName(row, column, cell) : column;
    if (!field) return;
    const kind = cellKind(field.type);
    const isLocked = isCellLocked(row, field);
    if (!isLocked || kind?.isForReaders) kind?.edit?.(cell, { row, column: field, isLocked }, typed);
    else if (asks) toast(lockReason(field), true);
  };

  /** Back to where the table was left. */
  const begin = (): void => {
    drawLines();
    const was = leftAt.get(table().id);
    // What is left of the last table's cell would lead to a place far down in this one.
    if (!activePlace()) selectCell(was?.active?.end);
    if (!activePlace()) selectCell(undefined);
    if (!was) return;
    lastActive = was.active;
    element.scrollTo(was.to);
    element.dispatchEvent(new Event('scroll'));
  };

  const draw = (): void => {
    leaveHidden();
    if (!drawing) {
      [seen.width, seen.height] = [element.clientWidth, element.clientHeight];
      setRoom(seen.width);
    }
    fitFirstColumn();
    const places = columnPlaces();
    element.style.setProperty('--grid-width', `${gridWidth(places)}px`);
    element.dataset['rowHeight'] = view.rowHeight ?? 'medium';
    element.ariaLabel = table().name;
    element.dataset['table'] = table().id;
    element.ariaRowCount = String(shown().rows.length);
    const isMissed = !shown().rows.length && table().rows.length > 0;
    nothing.textContent = isMissed ? 'No matching records. Clear search or filters to see more.' : '';
    head.draw(places);
    if (!drawing) begin();
    drawLines();
    refreshMove();
    const isMoved = lastActive?.end !== range?.end;
    lastActive = range;
    if (isMoved) reveal();
    const focused = document.activeElement!;
    const isFree = focused === document.body || element.contains(focused) ? isMoved : focused.contains(element);
    // A word that an input method has begun in the cell before goes into this one, once it is whole.
    const isComposing = focused.matches('.blank.project-cell-editing:not(:has(.project-cell-input))');
    if (isFree && !isComposing && !cellOf(range?.end)?.contains(focused)) focusCell();
    if (isMoved && isEditing) edit();
  };

  dragRows(element);
  const takesText = ({ dataset }: HTMLElement): boolean => {
    const row = shown().unfolded.find(({ id }) => id === dataset['row']);
    const column = shown().columns.find(({ id }) => id === dataset['col']);
    if (!row || !column || isCellLocked(row, column)) return false;
    const isName = column.id === table().columns[0]?.id;
    return isName ? nameMode(row) === 'text' : !!cellKind(column.type)?.isText;
  };
  const composes = composeInCells(element, takesText, () => edit(undefined, range?.end, true));
  const stopPointer = selectByPointer(element, (cell, asks) => edit(undefined, cell, asks));
  element.addEventListener('contextmenu', (event) => {
    const row = (event.target as Element).closest<HTMLElement>('.project-record')?.dataset['row'];
    if (row && !(event.target as Element).closest('input:not([type="checkbox"]), textarea')) openRecordMenu(row, event);
  });

  element.addEventListener('keydown', (event) => {
    // Buttons, ticks and handles have keys of their own.
    if (!(event.target as Element).matches('td[data-row], .project-grid-wrap')) return;
    const isOurs = gridKey(event, {
      edit: (typed) => edit(typed, range?.end, true),
      composes,
      openMenu: () => openRecordMenu(range!.end.row, cellOf(range!.end)!),
      page: Math.max(1, Math.floor((seen.height - headHeight) / 28) - 1),
    });
    if (isOurs) event.stopPropagation();
  });
  for (const [type, act] of [
    ['copy', copyCells],
    ['cut', run(cutCells)],
    ['paste', run(pasteCells)],
  ] as const)
    element.addEventListener(type, (event) => {
      if (!editable(event.target) && element.contains(document.activeElement)) void act(event);
    });

  return {
    element,
    draw,
    stop() {
      leftAt.set(element.dataset['table']!, { to: { top: seen.top, left: seen.left }, active: lastActive });
      sizes.disconnect();
      cancelMove();
      stopPointer();
      stopSections();
      stopSteps();
    },
  };
}

/** The value between two limits that is nearest; the second limit counts if they cross. */
const nearest = (value: number, least: number, most: number): number => Math.min(Math.max(value, least), most);
