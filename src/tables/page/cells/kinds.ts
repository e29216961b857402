// How each type of field looks in a cell, and what changes its value. What holds the same looks the same.

import { type Content, type FieldType, holds, readonlyTypes } from '../../field-types.ts';
import { asset, link, linkedRecords, photos, source } from '../record/cells.ts';
import { dateTime } from '../record/date-time.ts';
import { linkedObjectsCell } from '../record/links.ts';
import { notes } from '../record/notes.ts';
import { thumbnail } from '../record/preview.ts';
import type { CellKind } from './cell.ts';
import { checkbox } from './checkbox.ts';
import { choice, group, multi, person } from './choices.ts';
import { date, daterange } from './dates.ts';
import { longtext } from './long-text.ts';
import { number, seconds } from './numbers.ts';
import { editText } from './text-editor.ts';

const text: CellKind = { edit: editText, isText: true };

const byContent: Readonly<Record<Content, CellKind>> = {
  text,
  number,
  seconds,
  timecode: text,
  tick: checkbox,
  day: date,
  days: daterange,
  moment: dateTime,
  moments: dateTime,
  choice,
  choices: multi,
  person,
  link,
  records: linkedRecords,
  asset,
  source,
  pictures: photos,
  result: {},
};

/** Those that look or work otherwise than all that hold the same. */
const own: Partial<Record<FieldType, CellKind>> = { longtext, group, linked: linkedObjectsCell, notes, thumbnail };

export const cellKind = (type: FieldType): CellKind =>
  own[type] ?? (readonlyTypes.has(type) ? {} : byContent[holds(type)]);
