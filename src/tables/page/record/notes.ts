// What reviewers said about the media of a record.

import { isolated } from '../../../model/isolated.ts';
import { button, cancelButton, openDialog } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { notesPreview, type ReviewNote } from '../../records/review-notes.ts';
import type { Row } from '../../table.ts';
import { notesOf } from '../board/objects.ts';
import { openAsset } from '../board/show.ts';
import type { CellKind } from '../cells/cell.ts';

export const notes: CellKind = {
  isForReaders: true,
  // Both labels and the class follow from whether the row has notes, and the button opens the
  // dialog even when there are none.
  draw(element, { row }) {
    const all = notesOf(row);
    const open = button(all.length ? notesPreview(all) : '+', () => showNotes(row), {
      ...{ className: all.length ? 'record-cell-text' : 'project-empty-action', tabIndex: -1, dir: 'auto' },
      ariaLabel: all.length ? 'View review notes' : 'Review notes',
    });
    element.replaceChildren(open);
  },
  // No lock is asked for, as the dialog just shows notes and changes nothing in the record.
  edit: (_, { row }) => showNotes(row),
};

export function showNotes(row: Row): void {
  const all = notesOf(row);
  // The callback names `dialog` before it is assigned. That works because it runs at a press, when
  // `openDialog` has long returned.
  const dialog = openDialog(
    'Review notes',
    all.length
      ? make('div', { className: 'record-notes' }, ...all.map((note) => noteBlock(note, () => dialog.close())))
      : make('p', {}, 'No review notes for the linked assets yet.'),
    make('footer', {}, cancelButton('Close')),
  );
  dialog.classList.add('medium');
}

function noteBlock(note: ReviewNote, leave: () => void): HTMLElement {
  const { id, itemId, assetName, version, author, text, resolved, start, end, replies = [] } = note;
  // Parts that are false, undefined or empty drop out when the line is joined. No author, version
  // 2, no asset name and a resolved note give "Review · v2 · Resolved". The version is compared
  // with undefined so that a version 0 still shows as "v0".
  const about = [
    isolated(author || 'Review'),
    version !== undefined && `v${version}`,
    assetName && isolated(assetName),
    resolved && 'Resolved',
  ];
  // Closes the dialog before the asset opens. The note's id goes along only with a time, so "Open
  // asset" passes neither.
  const open = (time?: number): Promise<void> => {
    leave();
    return openAsset(itemId, time, time === undefined ? undefined : id);
  };
  const block = make('article', {}, make('small', { dir: 'auto' }, about.filter(Boolean).join(' · ')));
  // Tests for a finite number rather than a truthy one, so a note at second 0 keeps its time
  // button. Without a finite end the button shows the start alone.
  if (Number.isFinite(start)) {
    const times = Number.isFinite(end) ? `${clock(start!)} – ${clock(end!)}` : clock(start!);
    block.append(button(times, () => open(start), { className: 'record-time', ariaLabel: 'Open note at timecode' }));
  }
  block.append(
    make('p', { dir: 'auto' }, text),
    ...replies.map((reply) =>
      make('p', { className: 'record-reply', dir: 'auto' }, `${reply.author || 'Reply'}: ${reply.text}`),
    ),
    button('Open asset', () => open(), { className: 'small' }),
  );
  return block;
}

/** 3725.5 is "01:02:05.500". */
export function clock(seconds: number): string {
  // Rounds to whole milliseconds before splitting, so that a carry reaches the larger units:
  // 59.9996 becomes 60000 and reads "00:01:00.000", not 59 seconds and 1000 milliseconds. Negative
  // times count as 0.
  const all = Math.max(0, Math.round(seconds * 1000));
  const part = (value: number, digits = 2): string => String(Math.floor(value)).padStart(digits, '0');
  // For 3725500 the hours are 1.03, the minutes 62.09 % 60 = 2.09 and the seconds 3725.5 % 60 =
  // 5.5, each cut down to a whole number; 500 is left over. Hours do not wrap, so 100 hours read
  // "100:00:00.000".
  return `${part(all / 3_600_000)}:${part((all / 60_000) % 60)}:${part((all / 1000) % 60)}.${part(all % 1000, 3)}`;
}
