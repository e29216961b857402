// The types of fields as people choose them. Images are kept as photos with a setting of their own.

import type { IconName } from '../../../page/icons.ts';
import type { FieldType } from '../../field-types.ts';
import type { Column } from '../../table.ts';

/**
 * Images have no type of their own in a column: they are a column of type 'photos' with
 * imageAttachments set. This union keeps the two apart for people, and kindOf goes from a column
 * back to it.
 */
export type FieldKind = FieldType | 'images';
/** Not a type, but one with settings to begin with. */
export type Preset = 'priority-preset' | 'progress-preset';

/**
 * The parameter narrows the id, so a list of kinds and a list of presets can share one shape
 * without either accepting the ids of the other.
 */
export type TypeEntry<Id = FieldKind | Preset> = {
  readonly id: Id;
  readonly label: string;
  readonly description?: string;
  readonly icon: IconName;
};

/** In the order in which they are offered. */
const looks: Readonly<Record<FieldKind, readonly [icon: IconName, label: string, description?: string]>> = {
  text: ['text', 'Text', 'A short line of text'],
  longtext: ['alignleft', 'Long text', 'Multiple lines of text'],
  number: ['number', 'Number', 'Numbers, precision, currency or percent'],
  formula: ['formula', 'Formula', 'Calculate or join text from other fields'],
  choice: ['choice', 'Choice', 'One colored option'],
  multi: ['tag', 'Multiple select / tags', 'Several tags or options'],
  checkbox: ['checkbox', 'Checkbox', 'A true or false check'],
  person: ['user', 'Assignee', 'Assign a board member'],
  date: ['calendar', 'Date', 'A calendar date'],
  daterange: ['daterange', 'Date range', 'Start and end dates'],
  duration: ['duration', 'Duration', 'Elapsed time in seconds'],
  timecode: ['film', 'Timecode', 'Video timecode at a chosen frame rate'],
  source: ['upload', 'Source', 'Upload a file, or use Dropbox, Google Drive or Frame.io'],
  asset: ['video', 'Board asset', 'One existing media asset'],
  linked: ['swap', 'Linked assets', 'Any board objects linked to this row'],
  group: ['group', 'Section', 'The named board group containing this record'],
  filename: ['file', 'File name', 'Original filename of linked media'],
  thumbnail: ['image', 'Thumbnail', 'Preview of linked media'],
  notes: ['chat', 'Review notes', 'Review comments from linked media'],
  link: ['link', 'Link', 'A web address with an optional label'],
  created: ['clock', 'Created time', 'When the record was created'],
  modified: ['clockedit', 'Modified time', 'When the record last changed'],
  createdBy: ['person', 'Created by', 'Who created the record'],
  modifiedBy: ['useredit', 'Modified by', 'Who last changed the record'],
  record: ['record', 'Linked records', 'Connect records in this table or another accessible board'],
  lookup: ['lookup', 'Lookup', 'Read a field from linked records'],
  count: ['count', 'Linked record count', 'Count the records in a linked-record field'],
  rollup: ['rollup', 'Rollup'],
  datetime: ['datetime', 'Date and time'],
  datetimerange: ['datetimerange', 'Date/time range'],
  photos: ['photos', 'Completion photos'],
  images: ['attach', 'Image / attachments', 'Upload, drop or paste PNG, JPEG, WebP or GIF images directly into cells'],
};

/**
 * Turns the tuple of a kind into an object. A kind without a description, such as rollup, gets no
 * description key at all rather than one that is undefined.
 */
export const entryOf = (id: FieldKind): TypeEntry<FieldKind> => {
  const [icon, label, description] = looks[id];
  return { id, icon, label, ...(description && { description }) };
};
/**
 * Object.keys keeps the order in which the names are written in looks, so moving a line there
 * moves the type in the list. The record type makes the compiler ask for an entry when a kind is
 * added to the union.
 */
export const fieldKinds = (Object.keys(looks) as FieldKind[]).map(entryOf);

/**
 * These ids are not kinds and have no entry in looks. The settings react to them:
 * 'priority-preset' fills in four options, and 'progress-preset' sets the number format to
 * percent.
 */
export const presets: readonly TypeEntry<Preset>[] = [
  { id: 'priority-preset', icon: 'choice', label: 'Priority (choice preset)' },
  { id: 'progress-preset', icon: 'number', label: 'Progress (percent)' },
];

/**
 * The flag counts for photos alone. A column of type 'photos' without it stays 'photos', and
 * another type is returned as it is, whatever the flag says.
 */
export const kindOf = ({ type, imageAttachments }: Column): FieldKind =>
  type === 'photos' && imageAttachments ? 'images' : type;
