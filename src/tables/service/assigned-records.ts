// Records of project tables that somebody was given: whoever gets one is told, and his list says how it stands now.

import type { AssignedRecord, RecordDetails } from '../../cloud/notification.ts';
import { notify } from '../../cloud/service/notify.ts';
import type { Store } from '../../service/store.ts';
import type { Service } from '../../service/subject.ts';
import { holds } from '../field-types.ts';
import { recordNotificationDetails } from '../records/record-details.ts';
import { type Row, stored, type Table } from '../table.ts';
import { readable } from './related-tables.ts';
import { currentTable } from './stored-tables.ts';

type Change = {
  board: string;
  by: string;
  /** As it is stored by now. */
  table: Table & { id: string };
  /** How a record was before, if there was one. */
  before(row: Row): Row | undefined;
};

/** Tells everybody who stands in a person field now, and in none of that record before. */
export function tellAssigned(service: Service, { board, by, table, before }: Change): void {
  const fields = table.columns.filter(({ type }) => holds(type) === 'person');
  const peopleIn = (row: Row) => fields.flatMap(({ id }) => (stored(row, id) as string | null) || []);
  let isReady = false;
  for (const row of fields.length ? table.rows : []) {
    const people = peopleIn(row).filter((id) => id !== by);
    const old = people.length ? before(row) : undefined;
    const known = old ? peopleIn(old) : [];
    const to = people.filter((id) => !known.includes(id));
    if (!to.length) continue;
    if (!isReady) readable(service.store, board, table);
    isReady = true;
    const record = recordNotificationDetails(table, row, everybody(service.store));
    notify(service, { kind: 'table-assignment', board, by, to, about: `table:${table.id}:${row.id}`, record });
  }
}

export const everybody = (store: Store) => store.all<{ id: string; name: string }>('SELECT id, name FROM accounts');

const mostKnown = 5000;

/**
 * For each list, the way to look up its records: `then` is what was written down when the record was assigned. Tables
 * are large, and lists are asked for all the time: a record is read again only when its table has changed.
 */
export function assignedRecords(store: Store) {
  const known = new Map<string, { revision: number; now: RecordDetails | undefined }>();

  return () => {
    const opened = new Map<string, Table | undefined>();
    const open = (board: string, id: string): Table | undefined => {
      const key = `${board}:${id}`;
      if (!opened.has(key)) {
        const table = currentTable(store, board, id)?.table;
        opened.set(key, table && readable(store, board, table));
      }
      return opened.get(key);
    };

    return (board: string, about: string, then: RecordDetails): AssignedRecord => {
      const [, tableId = '', recordId = ''] = about.split(':');
      const gone = { ...then, tableId, recordId, historical: true, available: false };
      const current = store.get<{ revision: number }>(
        'SELECT revision FROM project_tables WHERE board = ? AND id = ? AND position IS NOT NULL',
        ...[board, tableId],
      );
      if (!current) return { ...gone, state: 'deleted-table' };

      const key = `${board}:${about}`;
      let found = known.get(key);
      if (found?.revision !== current.revision) {
        const table = open(board, tableId);
        const row = table?.rows.find(({ id }) => id === recordId);
        found = { ...current, now: row && recordNotificationDetails(table!, row, everybody(store)) };
        if (known.size >= mostKnown) known.clear();
        known.set(key, found);
      }
      if (!found.now) return { ...gone, state: 'deleted-record' };
      return { ...found.now, tableId, recordId, historical: false, available: true, state: '' };
    };
  };
}
