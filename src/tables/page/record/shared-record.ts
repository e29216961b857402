// A record that another board shares: only to read, and only as long as it is shared.

import { pathOf } from '../../../model/isolated.ts';
import { button } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { onEscape } from '../../../page/escape.ts';
import { toast } from '../../../page/toast.ts';
import type { SharedTable } from '../../changes/requests.ts';
import { holds } from '../../field-types.ts';
import { attachRelations } from '../../formulas/relations.ts';
import { type Column, type Row, stored, type Table } from '../../table.ts';
import { cellText } from '../../values/cell-values.ts';
import { drawnText, yesOrNo } from '../cells/drawn-text.ts';
import { openRecord } from '../state/open-record.ts';
import { openChanged, place, tablesChanged } from '../state/tables.ts';
import { sidePanel } from './side-panel.ts';

/**
 * Closes the shared record that is open, and does nothing while there is none. It is shared by the
 * whole module, so one panel at a time is tracked.
 */
let closeOpen = (): void => {};

export async function openSharedRecord({ targetBoard = '', targetTable = '' }: Column, id: string): Promise<void> {
  // Serves both the opening and the later looks. It needs `place` with its `askTeam`, and gives an
  // undefined row when the record is not in the table that came back.
  const read = async (): Promise<{ shared: SharedTable; row: Row | undefined }> => {
    const shared = await place!.askTeam!('related-table', { targetBoard, targetTable });
    attachRelations(shared.table, shared.relatedTables, targetBoard);
    return { shared, row: shared.table.rows.find((row) => row.id === id) };
  };
  // Read before anything is closed: if this fails or the row is missing, what was open stays open.
  const { shared, row } = await read();
  if (!row) throw new Error('This shared record is no longer available.');
  // Awaited before the panel starts to hear `openChanged` below, so a change announced during this
  // step cannot close the new panel.
  await openRecord('');
  closeOpen();

  // `close` is defined further down, so it is wrapped in a function that looks it up at the press.
  const panel = sidePanel('Shared record details', () => close());
  const { table, sourceBoardName, grantRevision } = shared;
  const [primary] = table.columns;
  // A table without columns, or an empty first cell, gives the name "Shared record".
  panel.name(pathOf(sourceBoardName, table.name), (primary && cellText(table, row, primary)) || 'Shared record');
  panel.status.textContent = 'Shared fields only · Read-only source record';
  panel.body.append(
    make('div', { className: 'record-fields' }, ...table.columns.map((column) => sharedField(table, row, column))),
    make(
      'footer',
      {},
      button('Close', () => close()),
    ),
  );

  // Set while a look is under way. Further changes to the tables then start no second request.
  let isLooking = false;
  const look = async (): Promise<void> => {
    if (isLooking) return;
    isLooking = true;
    try {
      const now = await read();
      // The panel stays as it is while the row exists and the grant has the revision it was opened
      // with. Its values are those from the opening, as nothing here draws them again.
      if (now.row && now.shared.grantRevision === grantRevision) return;
      end('Source sharing changed. Reopen the shared record to see available fields.');
    } catch {
      end('Source access was revoked or the record is unavailable.');
    } finally {
      isLooking = false;
    }
  };
  const end = (reason: string): void => {
    // The panel may have been closed while the answer was on its way. Then there is nothing to end
    // and no message to show.
    if (!panel.element.isConnected) return;
    close();
    toast(reason, true);
  };
  // Each entry undoes one listener. A new listener belongs in this list, or it would outlive the
  // panel.
  const stops = [
    tablesChanged.hear(() => void look()),
    openChanged.hear(() => close()),
    onEscape(panel.element, () => close()),
  ];
  const close = (): void => {
    for (const stop of stops) stop();
    panel.element.remove();
    // Lets go of the closed panel, so that a later `closeSharedRecord` has nothing to do.
    closeOpen = () => {};
  };
  closeOpen = close;
  // The table's panel has to be in the document. Focus comes after this line, because an element
  // outside the document cannot take it.
  document.querySelector('.project-table-panel')!.append(panel.element);
  panel.focus();
}

/** Another record takes its place. */
export const closeSharedRecord = (): void => closeOpen();

function sharedField(table: Table, row: Row, column: Column): HTMLElement {
  const plain = (): string => {
    const text = cellText(table, row, column);
    // A moment is followed by the table's time zone, or by "UTC" if it has none. An empty text
    // gets no zone, so that it does not pass for a value.
    return text && holds(column.type) === 'moment' ? `${text} ${table.timeZone ?? 'UTC'}` : text;
  };
  const isTick = holds(column.type) === 'tick';
  // A tick is worded straight from its stored value, while the other types go through `drawnText`
  // with `plain` as their source of text.
  const text = isTick ? yesOrNo(stored(row, column.id)) : drawnText(row, column, plain);
  const value = make('p', { className: text ? 'record-value' : 'record-value none', dir: 'auto' }, text || 'Empty');
  return make(
    'section',
    { className: 'record-field wide' },
    make('h3', {}, make('span', { className: 'one-line' }, column.name)),
    value,
  );
}
