// The one text form of a cell. It is what people search for, sort by, copy and export. Never fails.

import { Failure } from '../../formulas/calculation-scope.ts';
import { notesPreview } from '../../records/review-notes.ts';
import type { Column, Range, Row } from '../../table.ts';
import { cellResult, valueText } from '../../values/cell-values.ts';
import { localTimestamp } from '../../values/dates.ts';
import { plainValue } from '../../values/values.ts';
import { boardItem, itemName, notesOf, objectName } from '../board/objects.ts';
import { personName, table } from '../state/tables.ts';

export function display(row: Row, column: Column): string {
  const value = cellResult(table(), row, column);
  if (value instanceof Failure) return `#ERROR: ${value.error.message}`;
  const zone = table().timeZone ?? 'UTC';
  const atZone = (instant: string): string => localTimestamp(instant, zone).replace('T', ' ');
  switch (column.type) {
    case 'filename': {
      const first = boardItem(row.links?.find(({ kind }) => kind === 'item')?.id ?? '');
      return plainValue(value) || (first?.assetId ? itemName(first) : '');
    }
    case 'notes': {
      const notes = notesOf(row);
      return notes.length ? notesPreview(notes) : '';
    }
    case 'asset': {
      const item = boardItem(plainValue(value));
      return item ? itemName(item) : '';
    }
    case 'group':
      return table().sections?.find(({ id }) => id === row.sectionId)?.name ?? '';
    case 'linked':
      return (row.links ?? []).map((link) => objectName(link) ?? 'Unavailable').join(', ');
    case 'datetime':
      return value ? `${atZone(value as string)} ${zone}` : '';
    case 'datetimerange': {
      const { start, end } = Object(value) as Partial<Range>;
      return start && end ? `${atZone(start)} → ${atZone(end)}` : '';
    }
    case 'person':
      return personName(plainValue(value)) ?? plainValue(value);
    case 'created':
    case 'modified':
      return value ? new Date(value as string | number).toLocaleString() : '';
    default:
      return valueText(row, column, value);
  }
}
