// The Arrange dialog, which lays out the selection or the whole board in a grid.

import { arrangeGrid, arrangeMedia, layoutUnits } from '../../../model/arrange.ts';
import { children } from '../../../model/layout.ts';
import { showDialog } from '../../../page/dialog.ts';
import { byId } from '../../../page/elements.ts';
import { run } from '../../../page/results.ts';
import { toast } from '../../../page/toast.ts';
import { edit } from '../board/edits.ts';
import { scene } from '../board/scene.ts';
import { groupSelection, selected } from '../board/selection.ts';
import { leaveAssetFocus } from '../view/focus.ts';

const dialog = (): HTMLDialogElement => byId('arrange-dialog');

/** What the open dialog will arrange. */
let waiting: { readonly items: readonly string[]; readonly groups: readonly string[] } | undefined;

export function openArrange(): void {
  const items = selected.size ? [...selected] : scene.items.map(({ id }) => id);
  const groups = selected.size ? [...groupSelection] : children(scene).map(({ id }) => id);
  const units = layoutUnits(scene, items, groups);
  if (units.filter(({ locked }) => !locked).length < 2) {
    toast('Select at least two unlocked assets to arrange.');
    return;
  }
  waiting = { items, groups };
  const things = units.some(({ groupId }) => groupId) ? 'assets / groups' : 'assets';
  byId('arrange-summary').textContent = `${units.length} ${things} ${selected.size ? 'selected' : 'on the board'}.`;
  const columns = byId<HTMLInputElement>('arrange-columns');
  columns.max = String(units.length);
  columns.valueAsNumber = Math.ceil(Math.sqrt(units.length));
  showDialog(dialog());
}

export function installArrange(): void {
  dialog().addEventListener(
    'close',
    run(() => {
      const what = waiting;
      waiting = undefined;
      if (what && dialog().returnValue === 'arrange') arrange(what.items, what.groups);
    }),
  );
}

function arrange(items: readonly string[], groups: readonly string[]): void {
  const how = byId<HTMLSelectElement>('arrange-by').value === 'media' ? arrangeMedia : arrangeGrid;
  const number = (id: string): number => byId<HTMLInputElement>(id).valueAsNumber;
  leaveAssetFocus();
  let arranged = { moved: 0, skipped: 0 };
  edit(() => {
    arranged = how(scene, items, number('arrange-columns'), number('arrange-gap'), groups);
  });
  const { moved, skipped } = arranged;
  toast(`Arranged ${moved} assets / groups${skipped ? `; ${skipped} locked left in place` : ''}.`);
}
