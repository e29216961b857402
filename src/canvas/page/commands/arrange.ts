// The Arrange dialog, which lays out the selection or the whole board in a grid.

import { arrangeGrid, arrangeMedia, layoutUnits } from '../../../model/arrange.ts';
import { children } from '../../../model/layout.ts';
import { closedWith, showDialog } from '../../../page/dialog.ts';
import { byId } from '../../../page/elements.ts';
import { toast } from '../../../page/toast.ts';
import { edit } from '../board/edits.ts';
import { scene } from '../board/scene.ts';
import { groupSelection, selected } from '../board/selection.ts';
import { leaveAssetFocus } from '../view/focus.ts';

/**
 * Without a selection it takes in the whole scene. Both id lists are gathered before the dialog
 * opens and handed to arrange as they are, so the summary and the layout speak of the same things.
 */
export async function openArrange(): Promise<void> {
  const items = selected.size ? [...selected] : scene.items.map(({ id }) => id);
  const groups = selected.size ? [...groupSelection] : children(scene).map(({ id }) => id);
  const units = layoutUnits(scene, items, groups);
  // Locked units don't count here: five locked and one free still end in the toast.
  if (units.filter(({ locked }) => !locked).length < 2) {
    toast('Select at least two unlocked assets to arrange.');
    return;
  }
  const things = units.some(({ groupId }) => groupId) ? 'assets / groups' : 'assets';
  byId('arrange-summary').textContent = `${units.length} ${things} ${selected.size ? 'selected' : 'on the board'}.`;
  const columns = byId<HTMLInputElement>('arrange-columns');
  columns.max = String(units.length);
  // Close to a square, rounded up, with locked units counted: 10 units give 4 columns, as the root
  // is about 3.16, and the field takes up to 10.
  columns.valueAsNumber = Math.ceil(Math.sqrt(units.length));
  const dialog = byId<HTMLDialogElement>('arrange-dialog');
  showDialog(dialog);
  if (await closedWith(dialog, 'arrange')) arrange(items, groups);
}

function arrange(items: readonly string[], groups: readonly string[]): void {
  const how = byId<HTMLSelectElement>('arrange-by').value === 'media' ? arrangeMedia : arrangeGrid;
  const number = (id: string): number => byId<HTMLInputElement>(id).valueAsNumber;
  leaveAssetFocus();
  let arranged = { moved: 0, skipped: 0 };
  // The toast below reads the counts, so this relies on edit running its callback before it
  // returns.
  edit(() => {
    arranged = how(scene, items, number('arrange-columns'), number('arrange-gap'), groups);
  });
  const { moved, skipped } = arranged;
  toast(`Arranged ${moved} assets / groups${skipped ? `; ${skipped} locked left in place` : ''}.`);
}
