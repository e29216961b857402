// The types of fields as people choose them. Images are kept as photos with a setting of their own.

import type { IconName } from '../../../page/icons.ts';
import type { Column, FieldType } from '../../table.ts';

export type FieldKind = FieldType | 'images';
/** Not a type, but one with settings to begin with. */
export type Preset = 'priority-preset' | 'progress-preset';

export type TypeEntry<Id = FieldKind | Preset> = {
  readonly id: Id;
  readonly label: string;
  readonly description?: string;
  readonly icon: IconName;
};

const entry = <Id extends FieldKind | Preset>(
  id: Id,
  icon: IconName,
  label: string,
  description?: string,
): TypeEntry<Id> => ({ id, icon, label, ...(description && { description }) });

export const fieldKinds: readonly TypeEntry<FieldKind>[] = [
  entry('text', 'text', 'Text', 'A short line of text'),
  entry('longtext', 'alignleft', 'Long text', 'Multiple lines of text'),
  entry('number', 'number', 'Number', 'Numbers, precision, currency or percent'),
  entry('formula', 'formula', 'Formula', 'Calculate or join text from other fields'),
  entry('choice', 'choice', 'Choice', 'One colored option'),
  entry('multi', 'tag', 'Multiple select / tags', 'Several tags or options'),
  entry('checkbox', 'checkbox', 'Checkbox', 'A true or false check'),
  entry('person', 'user', 'Assignee', 'Assign a board member'),
  entry('date', 'calendar', 'Date', 'A calendar date'),
  entry('daterange', 'daterange', 'Date range', 'Start and end dates'),
  entry('duration', 'duration', 'Duration', 'Elapsed time in seconds'),
  entry('timecode', 'film', 'Timecode', 'Video timecode at a chosen frame rate'),
  entry('source', 'upload', 'Source', 'Upload a file, or use Dropbox, Google Drive or Frame.io'),
  entry('asset', 'video', 'Board asset', 'One existing media asset'),
  entry('linked', 'swap', 'Linked assets', 'Any board objects linked to this row'),
  entry('group', 'group', 'Section', 'The named board group containing this record'),
  entry('filename', 'file', 'File name', 'Original filename of linked media'),
  entry('thumbnail', 'image', 'Thumbnail', 'Preview of linked media'),
  entry('notes', 'chat', 'Review notes', 'Review comments from linked media'),
  entry('link', 'link', 'Link', 'A web address with an optional label'),
  entry('created', 'clock', 'Created time', 'When the record was created'),
  entry('modified', 'clockedit', 'Modified time', 'When the record last changed'),
  entry('createdBy', 'person', 'Created by', 'Who created the record'),
  entry('modifiedBy', 'useredit', 'Modified by', 'Who last changed the record'),
  entry('record', 'record', 'Linked records', 'Connect records in this table or another accessible board'),
  entry('lookup', 'lookup', 'Lookup', 'Read a field from linked records'),
  entry('count', 'count', 'Linked record count', 'Count the records in a linked-record field'),
  entry('rollup', 'rollup', 'Rollup'),
  entry('datetime', 'datetime', 'Date and time'),
  entry('datetimerange', 'datetimerange', 'Date/time range'),
  entry('photos', 'photos', 'Completion photos'),
  entry(
    'images',
    'attach',
    'Image / attachments',
    'Upload, drop or paste PNG, JPEG, WebP or GIF images directly into cells',
  ),
];

export const presets: readonly TypeEntry<Preset>[] = [
  entry('priority-preset', 'choice', 'Priority (choice preset)'),
  entry('progress-preset', 'number', 'Progress (percent)'),
];

export const kindOf = ({ type, imageAttachments }: Column): FieldKind =>
  type === 'photos' && imageAttachments ? 'images' : type;

export const entryOf = (kind: FieldKind): TypeEntry<FieldKind> => fieldKinds.find(({ id }) => id === kind)!;
