// The records as a grid.

import { make } from '../../../page/elements.ts';
import { display } from '../cells/display.ts';
import { cellKinds } from '../cells/kinds.ts';
import { shown } from '../state/records.ts';
import { bounds, clearCells, range, selectCell } from '../state/selection.ts';
import { isCellLocked } from '../state/tables.ts';
import type { TableView } from '../views/views.ts';

export function gridView(): TableView {
  const head = make('tr');
  const body = make('tbody');
  const grid = make('table', { className: 'project-grid' }, make('thead', {}, head), body);
  const element = make('div', { className: 'project-grid-wrap' }, grid);

  const cellAt = (target: EventTarget | null) => {
    const cell = (target as Element).closest<HTMLElement>('td[data-row]');
    const { row, col: column } = cell?.dataset ?? {};
    const found = {
      row: shown().rows.find(({ id }) => id === row),
      column: shown().columns.find(({ id }) => id === column),
    };
    return cell && found.row && found.column ? { element: cell, row: found.row, column: found.column } : undefined;
  };
  const edit = (target: EventTarget | null, typed?: string): void => {
    const cell = cellAt(target);
    if (!cell || isCellLocked(cell.row, cell.column)) return;
    cellKinds[cell.column.type]?.edit?.(cell.element, { ...cell, isLocked: false }, typed);
  };
  grid.addEventListener('pointerdown', (event) => {
    const cell = cellAt(event.target);
    if (cell) selectCell({ row: cell.row.id, column: cell.column.id }, { extend: event.shiftKey });
  });
  grid.addEventListener('dblclick', ({ target }) => edit(target));
  let drawn: unknown;

  return {
    element,
    draw() {
      const { rows, columns } = shown();
      if (drawn !== shown()) {
        drawn = shown();
        head.replaceChildren(...columns.map(({ name }) => make('th', {}, name)));
        const known = new Map([...body.rows].map((line) => [line.dataset['row'], line]));
        const lines = rows.map((row) => {
          const line = known.get(row.id) ?? make('tr');
          line.dataset['row'] = row.id;
          while (line.cells.length > columns.length) line.deleteCell(-1);
          for (const [at, column] of columns.entries()) {
            const cell = line.cells[at] ?? line.insertCell();
            cell.tabIndex = -1;
            Object.assign(cell.dataset, { row: row.id, col: column.id });
            const text = display(row, column);
            if (!cell.firstElementChild && cell.textContent !== text) cell.textContent = text;
          }
          return line;
        });
        // Whatever is being typed stays where it is.
        if (lines.some((line, at) => line !== body.rows[at])) body.replaceChildren(...lines);
        else while (body.rows.length > lines.length) body.deleteRow(-1);
      }
      const at = bounds();
      for (const [y, line] of [...body.rows].entries())
        for (const [x, cell] of [...line.cells].entries()) {
          const isIn = !!at && y >= at.top && y <= at.bottom && x >= at.left && x <= at.right;
          cell.classList.toggle('selected', isIn);
          const { row, col: column } = cell.dataset;
          cell.classList.toggle('active', range?.end.row === row && range?.end.column === column);
        }
    },
    key(event) {
      const { key } = event;
      const active = body.querySelector('td.active');
      if (!active) return false;
      if (key === 'Enter') edit(active);
      else if (key === 'Delete' || key === 'Backspace') void clearCells();
      else if (key.length === 1 && !event.ctrlKey && !event.metaKey && !event.altKey) edit(active, key);
      else return false;
      event.preventDefault();
      return true;
    },
  };
}
