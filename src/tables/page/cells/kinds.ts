// How each type of field looks in a cell, and what changes its value. A further type of cell is a row here.

import type { Column, FieldType, Row } from '../../table.ts';
import { asset, link, linkedRecords, photos, source } from '../record/cells.ts';
import { dateTime } from '../record/date-time.ts';
import { linkedObjectsCell } from '../record/links.ts';
import { notes } from '../record/notes.ts';
import { thumbnail } from '../record/preview.ts';
import { checkbox } from './checkbox.ts';
import { choice, group, multi, person } from './choices.ts';
import { date, daterange } from './dates.ts';
import { longtext } from './long-text.ts';
import { number } from './numbers.ts';
import { editText } from './text-editor.ts';

export type Cell = { readonly row: Row; readonly column: Column; readonly isLocked: boolean };

export type CellKind = {
  /** Writes what the cell shows. The element keeps what an earlier call made. Without it, the cell shows its text. */
  draw?(element: HTMLElement, cell: Cell): void;
  /**
   * Opens what changes the value, in the cell or beside it, after F2, a double-click or a first letter, which is `typed`
   * then: a field that has the focus afterwards gets it by itself. It stores by `applyCellValue`. Without it, the cell
   * can't be changed.
   */
  edit?(element: HTMLElement, cell: Cell, typed?: string): void;
  /** A click into the cell begins to write. */
  readonly isText?: boolean;
  /** `edit` is for those, too, who may not change the cell: it shows more of it. */
  readonly isForReaders?: boolean;
};

const text: CellKind = { edit: editText, isText: true };

export const cellKinds: Partial<Record<FieldType, CellKind>> = {
  text,
  longtext,
  number,
  duration: text,
  timecode: text,
  date,
  daterange,
  checkbox,
  choice,
  multi,
  person,
  group,
  datetime: dateTime,
  datetimerange: dateTime,
  record: linkedRecords,
  link,
  source,
  asset,
  photos,
  linked: linkedObjectsCell,
  notes,
  thumbnail,
};
