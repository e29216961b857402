// Says above the table what could not be saved, until it is: then it can be sent again, and where others changed the same
// values, the user decides. What has no place in the table any more is listed until he has copied or dropped it.

import { isolated } from '../../../model/isolated.ts';
import { button, cancelButton, openDialog } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { toast } from '../../../page/toast.ts';
import { conflictTexts } from '../../changes/conflict-text.ts';
import type { Unfit } from '../../changes/parts.ts';
import { cellText } from '../../values/cell-values.ts';
import type { Decision } from '../state/save-queue.ts';
import { isOccupied, retryTables, workspace } from '../state/tables.ts';
import type { Block } from './block.ts';

/**
 * Shows a bar while the workspace reports an error or changes that no longer fit, and hides it
 * otherwise. `draw` reads the status anew each time and picks the sentence and the buttons from
 * it. From there the user can send again, settle conflicts with one decision for all of them, or
 * go through the unfit changes one by one.
 */
export function saveRecovery(): Block {
  const text = make('span');
  const retry = button('Retry save', () => retryTables());
  const review = button('Review conflicts', reviewConflicts);
  const list = button('Show', showUnfit);
  return {
    element: make('div', { className: 'project-recovery', role: 'alert', hidden: true }, text, retry, review, list),
    draw() {
      // Before there is a workspace, the defaults leave nothing to say, and the bar stays hidden.
      const { error = '', saving = false, conflicts = [], unfit = [] } = workspace?.status ?? {};
      this.element.hidden = !error && !unfit.length;
      // An error takes precedence: unfit changes then show just in the label of the list's button.
      const sentence = error ? `${error} Your unsaved changes are retained.` : unfitSentence(unfit);
      // Written anew, it would be read aloud again.
      if (!this.element.hidden && text.textContent !== sentence) text.textContent = sentence;
      retry.hidden = !error;
      retry.disabled = saving;
      review.hidden = !conflicts.length;
      list.hidden = !unfit.length;
      list.textContent = error ? 'Show what was not saved' : 'Show';
    },
  };
}

/**
 * With three changes, `others` holds two, so 3 are told. The list can also be empty, while the bar
 * is hidden; hence the `?.` and the empty place.
 */
const unfitSentence = ([first, ...others]: readonly Unfit[]): string =>
  others.length
    ? `${others.length + 1} of your changes could not be saved.`
    : `Your change of ${isolated(first?.place ?? '')} could not be saved. ${first?.reason}`;

/** The user's own words, to copy or to give up. */
function showUnfit(): void {
  // `list` and `dialog` are made further down. That works because they are read on a click, not
  // while the entries are built.
  const entryOf = (unfit: Unfit): HTMLElement => {
    const { place, words, reason } = unfit;
    const copy = button('Copy', () => navigator.clipboard.writeText(words).then(() => toast('Copied')));
    const drop = button('Discard', async () => {
      // The entry goes before the workspace has dropped the change, and the dialog closes with the
      // last one.
      entry.remove();
      if (!list.childElementCount) dialog.close();
      await workspace!.drop([unfit]);
    });
    // A change without words has nothing to quote, and gets no "Copy" button either.
    const written = words ? [make('span', {}, 'Your text: '), make('code', { dir: 'auto' }, words)] : [];
    const entry = make(
      'div',
      { className: 'project-conflict' },
      ...[make('b', { dir: 'auto' }, place), make('p', {}, reason), ...written],
      make('footer', {}, ...(words ? [copy] : []), drop),
    );
    return entry;
  };
  const list = make('div', { className: 'project-unfit' }, ...workspace!.status.unfit.map(entryOf));
  const dialog = openDialog('Not saved', list, make('footer', {}, cancelButton('Close')));
}

async function reviewConflicts(): Promise<void> {
  const { status, catalog } = workspace!;
  // A conflict without a `tableId` adds nothing, and a table with several conflicts is loaded
  // once.
  const ids = new Set(status.conflicts.flatMap(({ tableId = [] }) => tableId));
  // If one of them can't be loaded, this rejects and no dialog opens.
  const states = await Promise.all([...ids].map((id) => workspace!.load(id)));
  // Whoever writes again by now is asked when he wants to be.
  if (isOccupied()) return;
  // States without a table are left out.
  const tables = states.flatMap(({ table }) => table ?? []);
  const linked = states.flatMap(({ relatedTables }) => Object.values(relatedTables));
  // Each linked record is named by the text of its first column, so these tables need at least
  // one.
  const records = linked.flatMap((table) =>
    table.rows.map((row) => ({ id: row.id, name: cellText(table, row, table.columns[0]!) })),
  );
  const texts = conflictTexts(status.conflicts, tables, [...catalog.members, ...catalog.tables, ...records]);
  const conflicts = texts.map(({ place, server, mine }) =>
    make(
      'div',
      { className: 'project-conflict' },
      make('b', { dir: 'auto' }, place),
      ...[make('span', {}, 'Server: '), make('code', {}, server)],
      ...[make('span', {}, 'Your draft: '), make('code', {}, mine)],
    ),
  );
  // Both answers apply to all conflicts shown; they differ in the decision that is passed on.
  const decide = (label: string, decision: Decision): HTMLButtonElement =>
    button(label, async () => {
      // Closed before the retry, so that a further round opens its own dialog and not one on top
      // of this.
      dialog.close();
      // Goes with the conflicts of the status taken at the start, not with whatever the workspace
      // reports by now.
      await retryTables(decision, status.conflicts);
      // Others have gone on while he read.
      if (workspace?.status.conflicts.length) await reviewConflicts();
    });
  const apply = decide('Apply my conflicting values', 'mine');
  apply.className = 'primary';
  const dialog = openDialog(
    { title: 'Conflicting table changes', className: 'large' },
    ...conflicts,
    make(
      'p',
      {},
      'Unrelated server changes will be kept. Choose whether to apply your values to the conflicting fields.',
    ),
    conflicts.length > 1
      ? make(
          'p',
          {},
          'To decide one by one, first write into the table what the server has, or delete what it has deleted.',
        )
      : '',
    make('footer', {}, cancelButton('Keep reviewing'), decide('Keep the server’s values', 'theirs'), apply),
  );
}
