// The menu of a record.

import { confirmDialog } from '../../../chrome/page/dialogs.ts';
import type { IconName } from '../../../page/icons.ts';
import type { MenuEntry } from '../../../page/menu.ts';
import { copyTable, type Row, rowLimit } from '../../table.ts';
import { openAsset } from '../board/show.ts';
import { mutateRecord } from '../state/mutate-part.ts';
import { openRecord } from '../state/open-record.ts';
import { isLocked, mutate, table } from '../state/tables.ts';
import { keepInView } from '../state/view.ts';
import { addVersion } from './add-version.ts';
import { chooseObjects } from './links.ts';
import { latestOf, uploadLocal, versionHistory } from './versions.ts';

/**
 * Whether the entry is disabled is worked out when it is made for a row, not when it is clicked,
 * so a menu has to be built anew to show a later change of the row or the lock.
 */
const entry =
  (label: string, icon: IconName, run: (row: Row) => unknown, isFor: (row: Row) => boolean = () => true) =>
  (row: Row): MenuEntry => ({ label, icon, run: () => run(row), isDisabled: !isFor(row) });

/** Only for those who may change records. */
const change = (
  label: string,
  icon: IconName,
  run: (row: Row) => unknown,
  isFor: (row: Row) => boolean = () => true,
): ((row: Row) => MenuEntry) => entry(label, icon, run, (row) => !isLocked() && isFor(row));

const hasVersions = (row: Row): boolean => !!latestOf(row);

/**
 * Each inner list is one group of the menu. The entries are functions of a row, so this one list
 * serves every row. `duplicate` and `remove` can be named here before they appear because function
 * declarations are hoisted; as constants further down they would fail while the module loads.
 */
export const rowEntries: readonly (readonly ((row: Row) => MenuEntry)[])[] = [
  [
    entry('Row details / linked assets', 'panel', ({ id }) => openRecord(id)),
    change('Duplicate row', 'copy', duplicate, () => table().rows.length < rowLimit),
  ],
  [
    entry('Open asset', 'play', (row) => openAsset(latestOf(row)!.itemId), hasVersions),
    change('Link asset', 'link', ({ id }) => chooseObjects(id)),
    change('Add version…', 'plus', (row) => addVersion(row)),
    change('Upload a file…', 'upload', (row) => uploadLocal(row)),
    entry('Version history', 'layers', versionHistory, hasVersions),
  ],
  [
    change(
      'Move out of section',
      'leave',
      ({ id }) => mutateRecord(id, (record) => void delete record.sectionId),
      ({ sectionId }) => !!sectionId,
    ),
  ],
  [change('Delete row', 'trash', remove)],
];

/** All but its history. */
async function duplicate({ id }: Row): Promise<void> {
  // The id is chosen before the change, so that the view hears of the new row before it exists in
  // the table.
  const made = crypto.randomUUID();
  keepInView(made);
  await mutate((copy) => {
    // The row is looked up by id in the copy being changed, as it may have moved or gone since the
    // menu opened.
    const at = copy.rows.findIndex((row) => row.id === id);
    if (at < 0) throw new Error('This record no longer exists.');
    // A table cut down to this one row is handed to `copyTable`, so the other rows are left out of
    // that work. `audit` is taken off, and the rest becomes the new row.
    const { audit: _, ...row } = copyTable({ ...copy, rows: [copy.rows[at]!] }).rows[0]!;
    // Goes right below its original: a row at index 2 gets its duplicate at index 3. The new id
    // stands after the spread, or the old one would win and two rows would share it.
    copy.rows.splice(at + 1, 0, { ...row, id: made });
  });
}

async function remove(row: Row): Promise<void> {
  const question = 'Delete this row and its unshared media versions? General linked objects stay on the board.';
  // Only a row with versions asks first; one without is deleted at once.
  if (hasVersions(row) && !(await confirmDialog(question, { title: 'Delete row' }))) return;
  await mutate((copy) => {
    copy.rows = copy.rows.filter(({ id }) => id !== row.id);
  });
}
