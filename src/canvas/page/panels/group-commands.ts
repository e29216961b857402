// The buttons that act on groups: those of the menus, and those on the frames and cards themselves.

import { isFolded } from '../../../model/layout.ts';
import { hearAll } from '../../../page/announcement.ts';
import { nextFrame } from '../../../page/frames.ts';
import { later } from '../../../page/later.ts';
import { run } from '../../../page/results.ts';
import { accessChanged } from '../board/access.ts';
import { editing, showRefusals } from '../board/command-table.ts';
import { boardChanged } from '../board/edits.ts';
import { boardLoaded, scene } from '../board/scene.ts';
import { selectionGroups } from '../board/selection.ts';
import {
  foldSelected,
  groupSelected,
  removeFromGroup,
  selectContainingGroup,
  toggleGroup,
  ungroupSelected,
} from '../commands/group.ts';
import { askGroupName } from '../commands/rename-group.ts';
import { doubleClicks } from '../gestures/double-click.ts';
import { nearbyText } from '../text/canvas-text.ts';
import { groupReviews } from '../view/groups.ts';
import { command } from './buttons.ts';

const arrange = later(() => import('../commands/arrange.ts'));

/**
 * Registers the commands and hears the clicks on frames. "rename-group" asks for the first
 * selected group only, and does nothing when there is none.
 */
export function installGroupCommands(): void {
  command('group', groupSelected, editing());
  command('ungroup', ungroupSelected);
  command('fold-group', foldSelected);
  command('rename-group', () => selectionGroups().slice(0, 1).forEach(askGroupName));
  command('select-containing-group', selectContainingGroup);
  command('remove-from-group', removeFromGroup);
  // Arranging takes at least two items.
  command(
    'arrange',
    async () => (await arrange()).openArrange(),
    () => (scene.items.length < 2 ? '' : undefined),
  );

  // One listener on the container serves every frame in it, also those that are drawn later.
  document.getElementById('groups')!.addEventListener('click', run(pressFrame));
  doubleClicks.add(toggleAt);

  // Whether these two are refused depends on access and on the board, so both are shown again
  // after changes. The first time doesn't wait for a frame.
  const draw = (): void => showRefusals('group', 'arrange');
  hearAll([accessChanged, boardLoaded, boardChanged], () => nextFrame(draw));
  draw();
}

/**
 * The group is looked up by the id on the frame, so a click on a group that has gone does nothing.
 * A button other than the fold button goes to the reviews.
 */
function pressFrame({ target }: MouseEvent): void {
  const button = (target as Element).closest('button');
  const id = button?.closest<HTMLElement>('[data-group]')?.dataset['group'];
  const group = scene.groups.find((each) => each.id === id);
  if (!button || !group) return;
  if (button.matches('.group-fold')) toggleGroup(group.id);
  else for (const review of groupReviews) review(group);
}

/** Folds or unfolds the group under a double-click. Texts in an open frame are taken from close by. */
function toggleAt(event: MouseEvent): boolean {
  // The press was captured, so the event itself is on the board as a whole.
  const target = document.elementFromPoint(event.clientX, event.clientY);
  const id = target?.closest<HTMLElement>('.group')?.dataset['group'];
  const group = scene.groups.find((each) => each.id === id);
  // False leaves the double-click to others. A folded group is opened even with a text close by;
  // in an open one the text goes first.
  if (!group || (!isFolded(scene, group) && nearbyText(event))) return false;
  void run(toggleGroup)(group.id);
  return true;
}
