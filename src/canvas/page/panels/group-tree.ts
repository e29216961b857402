// The tree of groups in the layers palette, with the items in them. Things are dragged into groups here, and out.

import { isolated } from '../../../model/isolated.ts';
import { ancestors, children } from '../../../model/layout.ts';
import { type Group, type Item, limits } from '../../../model/scene.ts';
import { sceneIndex, withSceneIndex } from '../../../model/scene-index.ts';
import { make } from '../../../page/elements.ts';
import { icon } from '../../../page/icons.ts';
import { run } from '../../../page/results.ts';
import type { Row } from '../../../page/row-list.ts';
import { moveToGroup } from '../../nesting.ts';
import { scene } from '../board/scene.ts';
import { groupSelection, selected, setSelection } from '../board/selection.ts';
import { setSolo, soloGroup, soloLayer } from '../board/shown.ts';
import { renameGroup } from '../commands/rename-group.ts';
import { renameField } from '../view/rename-field.ts';
import { folded } from './folding.ts';
import { layerEdit, wireDrag, wireDrop } from './layer-drop.ts';
import {
  clearRow,
  colorField,
  drawColor,
  drawFold,
  drawState,
  foldButton,
  headingRow,
  nameButton,
  part,
  rowButton,
} from './row-parts.ts';

/** The rows of the tree. */
export const renderManagerGroups = (): Row[] =>
  withSceneIndex(scene, () => {
    // Items by the id of the group that directly holds them, so no group has to search the whole
    // board.
    const { directItems } = sceneIndex(scene);
    const rows = [headingRow('Groups'), ungroupedRow];
    // Goes depth first: a group, then the groups in it, then its own items. A lock is handed down.
    // If g at depth 0 is locked, its child h at depth 1 and an item of h at depth 2 are locked
    // too.
    const add = (group: Group, depth: number, isAroundLocked: boolean): void => {
      const isLocked = isAroundLocked || !!group.locked;
      rows.push(groupRow({ group, depth, isLocked }));
      // A folded group keeps its own row, but nothing below it is visited.
      if (folded.has(group.id)) return;
      for (const child of children(scene, group.id)) add(child, depth + 1, isLocked);
      for (const item of directItems.get(group.id) ?? []) rows.push(memberRow({ item, depth: depth + 1, isLocked }));
    };
    for (const group of children(scene)) add(group, 0, false);
    // Names only the layer, so a solo of a layer outlasts the clearing of the group's.
    if (soloGroup) rows.push(clearRow('Clear group solo', () => setSolo({ layer: soloLayer })));
    return rows;
  });

/**
 * Looks the same whatever is on the board, so it needs no draw.
 */
const ungroupedRow: Row = {
  key: 'ungrouped',
  height: 40,
  make() {
    const row = make('div', { className: 'ungrouped-row muted' }, 'Ungrouped · drop here to move out');
    row.ariaLabel = 'Move out of all groups';
    wireGroupDrop(row, null);
    return row;
  },
};

/**
 * Makes a row take groups, items and layers. The place is always "inside", so dropping here can't
 * set an order. A targetId of null means outside all groups.
 */
function wireGroupDrop(row: HTMLElement, targetId: string | null): void {
  wireDrop(
    row,
    ['group', 'asset', 'layer'],
    () => 'inside',
    (dropped) => void layerEdit(() => moveToGroup(scene, dropped, targetId)),
  );
}

/**
 * Here isLocked covers the group's own lock and those of the groups around it.
 */
type GroupPlace = { readonly group: Group; readonly depth: number; readonly isLocked: boolean };

/**
 * make gets only the id, while all that can change comes with draw. The handlers of a row must
 * therefore look the group up when they are used.
 */
const groupRow = (place: GroupPlace): Row => ({
  key: `group ${place.group.id}`,
  make: () => makeGroup(place.group.id),
  draw: (row) => drawGroup(row, place),
});

/**
 * Finds the group within the edit, so the change is made to the present record. If the group has
 * gone, nothing is changed.
 */
const editGroup = (id: string, how: (group: Group) => unknown): unknown =>
  layerEdit(() => {
    const group = scene.groups.find((each) => each.id === id);
    if (group) how(group);
  });

function makeGroup(id: string): HTMLElement {
  const name = nameButton(
    () => setSelection([], [id]),
    () => rename(name, id),
  );
  // A second press on the same group sends undefined and so ends its solo. The solo layer is
  // passed along each time, or it would be lost.
  const solo = rowButton('S', 'row-solo', () =>
    setSolo({ layer: soloLayer, group: soloGroup === id ? undefined : id }),
  );
  // A missing "visible" means shown, hence the comparison with false: undefined becomes false at
  // the first press, and true at the next.
  const row = make(
    'div',
    { className: 'list-row group-row' },
    foldButton(id),
    rowButton('', 'row-eye', () => editGroup(id, (group) => (group.visible = group.visible === false))),
    solo,
    name,
    rowButton(icon('edit'), 'row-rename', () => rename(name, id)),
    rowButton('', 'row-lock', () => editGroup(id, (group) => (group.locked = !group.locked))),
    colorField('Group background color', (color) => editGroup(id, (group) => (group.color = color))),
    rowButton('↗', 'row-leave', () => editGroup(id, leaveParent)),
  );
  // The row is both a thing to drag and a place to drop on.
  wireDrag(row, 'group', id);
  wireGroupDrop(row, id);
  return row;
}

/**
 * Takes the parentId of the first entry that ancestors gives for the parent. If that is p, which
 * lies in q, the group lands in q; with no entry it lands at the top.
 */
function leaveParent(group: Group): void {
  group.parentId = ancestors(scene, group.parentId)[0]?.parentId ?? null;
}

/**
 * Checks the locks itself, because the name can also start a rename, and that way doesn't pass the
 * button that drawGroup disables.
 */
function rename(place: HTMLElement, id: string): void {
  const group = scene.groups.find((each) => each.id === id);
  if (!group || ancestors(scene, id).some(({ locked }) => locked)) return;
  renameField(place, group.name, {
    label: `Rename group ${isolated(group.name)}`,
    limit: limits.name,
    confirm: run((name: string) => renameGroup(id, name)),
  });
}

/**
 * Brings an existing row up to date. It must set every state both ways, on and off, as the row may
 * still show the one before.
 */
function drawGroup(row: HTMLElement, { group, depth, isLocked }: GroupPlace): void {
  const { id, name, color, parentId } = group;
  const isVisible = group.visible !== false;
  // The inherited lock holds dragging and renaming back.
  row.draggable = !isLocked;
  row.style.setProperty('--depth', String(depth));
  row.classList.toggle('selected', groupSelection.has(id));
  row.classList.toggle('hidden-branch', !isVisible);
  drawFold(part(row, '.row-fold'), id, `Expand children of ${isolated(name)}`);
  drawState(
    part(row, '.row-eye'),
    isVisible,
    isVisible ? 'eye' : 'eyeoff',
    `${isVisible ? 'Hide' : 'Show'} group ${isolated(name)}`,
  );
  const solo = part(row, '.row-solo');
  solo.title = solo.ariaLabel = `${soloGroup === id ? 'Unsolo' : 'Solo'} group ${isolated(name)}`;
  solo.ariaPressed = String(soloGroup === id);
  const label = part(row, '.row-name');
  label.textContent = name;
  label.title = `Select group ${isolated(name)}`;
  const edit = part<HTMLButtonElement>(row, '.row-rename');
  edit.title = edit.ariaLabel = `Rename group ${isolated(name)}`;
  edit.disabled = isLocked;
  const lockLabel = `${group.locked ? 'Unlock' : 'Lock'} group ${isolated(name)}`;
  // Shows the group's own lock, not one from around it. A group in a locked one can so look
  // unlocked here and still not be draggable.
  drawState(part(row, '.row-lock'), !!group.locked, group.locked ? 'lock' : 'unlock', lockLabel);
  drawColor(part(row, '.row-color'), color);
  const leave = part(row, '.row-leave');
  // At the top there is no group to leave.
  leave.hidden = !parentId;
  leave.title = leave.ariaLabel = `Move ${isolated(name)} out of group`;
}

/**
 * Unlike in GroupPlace, isLocked speaks only of the groups around. The item's own lock is added in
 * drawMember.
 */
type MemberPlace = { readonly item: Item; readonly depth: number; readonly isLocked: boolean };

const memberRow = (place: MemberPlace): Row => ({
  key: `member ${place.item.id}`,
  make: () => makeMember(place.item.id),
  draw: (row) => drawMember(row, place),
});

function makeMember(id: string): HTMLElement {
  const select = (): void => setSelection([id]);
  const leave = (): unknown =>
    layerEdit(() => {
      const item = scene.items.find((each) => each.id === id);
      // An item that is in no group by now is left as it is. Otherwise it goes up in the same way
      // as a group in leaveParent.
      if (item?.groupId) item.groupId = ancestors(scene, item.groupId)[0]?.parentId ?? null;
    });
  const row = make('div', { className: 'list-row member-row' }, nameButton(select), rowButton('↗', 'row-leave', leave));
  wireDrag(row, 'asset', id);
  return row;
}

/**
 * An item without a name goes by its type. Its own lock or one around it stops both dragging and
 * the button that moves it out.
 */
function drawMember(row: HTMLElement, { item, depth, isLocked }: MemberPlace): void {
  const label = item.name || item.type;
  const isHeld = isLocked || item.locked;
  row.draggable = !isHeld;
  row.style.setProperty('--depth', String(depth));
  row.classList.toggle('selected', selected.has(item.id));
  const name = part(row, '.row-name');
  name.textContent = label;
  name.title = `Select ${isolated(label)}`;
  const leave = part<HTMLButtonElement>(row, '.row-leave');
  leave.title = leave.ariaLabel = `Move ${isolated(label)} out of group`;
  leave.disabled = isHeld;
}
