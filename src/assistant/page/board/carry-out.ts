// Carries out a plan of the assistant on the open board, by the board's own functions: undo, autosave and the team follow
// as after any edit. A plan is of one family of actions, and each family knows what it has to look at before it begins.

import { isViewer, requireEdit, viewOnly } from '../../../canvas/page/board/access.ts';
import { press } from '../../../canvas/page/board/command-table.ts';
import { editTo, standing } from '../../../canvas/page/board/edits.ts';
import { prefs } from '../../../canvas/page/board/preferences.ts';
import { assets, scene } from '../../../canvas/page/board/scene.ts';
import { groupSelection, selected, selectedAnnotations, setSelection } from '../../../canvas/page/board/selection.ts';
import { past } from '../../../canvas/page/board/steps.ts';
import { deleteSelected, deletionOfSelection } from '../../../canvas/page/commands/delete.ts';
import { duplicateSelected } from '../../../canvas/page/commands/duplicate.ts';
import { dimensions } from '../../../canvas/page/commands/import.ts';
import { changes, type Shared } from '../../../model/changes.ts';
import { layerBranch } from '../../../model/layers.ts';
import { demand, isOneOf } from '../../../model/reading.ts';
import { requireRoom } from '../../../model/room.ts';
import type { Rect, Scene, Size } from '../../../model/scene.ts';
import { validateScene } from '../../../model/scene-validation.ts';
import { sameFields } from '../../../model/shared.ts';
import { uid } from '../../../page/ids.ts';
import { run } from '../../../page/results.ts';
import { toast } from '../../../page/toast.ts';
import { assistantTables, showTables } from '../../../tables/page/panel.ts';
import type { Known } from '../../native.ts';
import { actionRow, commandControls, type KindOf } from '../../plan/actions.ts';
import { applyLayout, type LayoutResult } from '../../plan/arrangement.ts';
import { applyCreations } from '../../plan/created.ts';
import { type EditAction, editKinds } from '../../plan/edit-check.ts';
import { boxesOf } from '../../plan/free-place.ts';
import { type PlanIdentity, refreshAssistantState, stale } from '../../plan/identity.ts';
import { applyObjectEdits } from '../../plan/object-edits.ts';
import type { Action, Plan } from '../../plan/plan.ts';
import { validateTargets } from '../../plan/targets.ts';
import { Refusal } from '../../refusal.ts';
import { boardKey, changeCount } from './context.ts';
import { handsOff } from './hands.ts';
import { boardInSight, isBehindTable, wayTo } from './in-sight.ts';
import { learn, requireKnown, tablesKnownTo } from './knowledge.ts';
import { placeImports } from './place-imports.ts';
import { showAs } from './shown-as.ts';
import { withTextHeight } from './text-heights.ts';
import { uploadFiles } from './upload-files.ts';

/** The board as it is now, and the conversation whose model changes it. */
type Place = PlanIdentity & { readonly by?: string | undefined };

/**
 * Answers what came of it, for the model to read. What it refuses has changed nothing. `latest` is the last look at the
 * board, `known` what the model has seen of it: that alone it may change or delete. `asked` says when the user's request
 * was begun: whoever has worked on the board since is left where he is.
 */
export async function carryOut(
  plan: Plan,
  latest: PlanIdentity,
  known?: Known,
  asked = performance.now(),
): Promise<unknown> {
  const tables = await assistantTables();
  await handsOff();
  const table = tables && { ...tables.identity(), ...(known && { known: tablesKnownTo(known) }) };
  const identity: Place = {
    ...refreshAssistantState(plan, latest, scene, changeCount, boardKey(), table),
    ...(known && { by: known.conversation, table }),
  };
  if (known) requireKnown(plan.actions, known, standing());
  const before = standing();
  if (!plan.actions.some(({ kind }) => kind === 'import-media')) {
    const outcome = await apply(plan.actions, identity);
    if (plan.actions.some(isOf('creation'))) show(added(before), workedAt > asked);
    return outcome;
  }
  demand(!plan.actions.some(isUpload), uploadsAlone);
  demand(!plan.actions.some(isOfTables), 'Import files separately from table edits.');
  requireEdit();
  const { actions, outcome, notice, since } = await placeImports(plan, {
    requireSame: (sentence) => requireUnchanged(identity, sentence),
    async replace(next, sentence) {
      await handsOff();
      replace(next, identity, sentence);
    },
  });
  try {
    // What is written about the files is a step of its own.
    return actions.length ? await apply(actions, { ...identity, revision: changeCount }, outcome) : outcome;
  } finally {
    show(added(before), workedAt > since, notice);
  }
}

/** How large the pictures are that a plan puts onto the board; of most it is known. */
async function sizesOf(actions: readonly Action[]): Promise<Map<string, Size>> {
  const sizes = new Map<string, Size>();
  for (const { kind, assetId } of actions) {
    const asset = kind === 'reference' ? assets.get(assetId as string) : undefined;
    if (!asset || asset.type === 'file' || asset.type === 'audio') continue;
    const size = asset.size ?? (await dimensions(asset).catch(() => undefined));
    if (size) sizes.set(asset.id, size);
  }
  return sizes;
}

/** What has come to the board since, and with it the groups that it lies in. */
function added(before: Shared): Rect[] {
  const { items, groups, annotations } = changes(before, standing());
  return boxesOf(scene, { items: items.added, groups: groups.added, annotations: annotations.added });
}

/** The view goes to what has come, unless the user is at work elsewhere: then he is told where it is. */
function show(boxes: readonly Rect[], isAtWork: boolean, notice?: string): void {
  const go = wayTo(boxes);
  const isElsewhere = isAtWork || isBehindTable();
  if (go && !isElsewhere) go();
  if (go && isElsewhere)
    toast(notice ?? 'Kestle has added something that you don’t see here.', false, { label: 'Show', go });
  else if (notice) toast(notice);
}

/** When the user last did anything on the board, the assistant aside. */
let workedAt = 0;
for (const type of ['pointerdown', 'wheel', 'keydown'])
  document.addEventListener(
    type,
    ({ target }) => {
      if (!(target as Element).closest?.('#ai-panel')) workedAt = performance.now();
    },
    { capture: true, passive: true },
  );

const isOf =
  (family: ReturnType<typeof actionRow>['family']) =>
  ({ kind }: Action): boolean =>
    actionRow(kind).family === family;
const isOfTables = isOf('table');
const isUpload = isOf('upload');
const uploadsAlone = 'Apply Dropbox uploads separately from board edits.';

/** `imported` tells what an import has brought just before. */
async function apply(actions: readonly Action[], identity: Place, imported?: string): Promise<unknown> {
  const some = (belongs: (action: Action) => boolean, sentence: string): boolean => {
    if (!actions.some(belongs)) return false;
    demand(actions.every(belongs), sentence);
    return true;
  };

  if (some(isUpload, uploadsAlone)) {
    demand(scene === identity.scene, 'The board changed. Ask again.');
    return uploadFiles(actions);
  }
  if (some(isOfTables, 'Apply table changes separately.')) {
    const tables = await assistantTables();
    demand(!!tables && scene === identity.scene, 'The board changed. Ask again.');
    const outcome = await tables.apply(actions, identity.table as never);
    if (!document.body.classList.contains('project-table-open'))
      toast('Kestle has worked on tables that you don’t see here.', false, { label: 'Show', go: run(showTables) });
    return outcome;
  }
  requireUnchanged(identity, 'The board changed. Ask again on this board.');
  if (some(isOf('layout'), 'Run layout separately from other edits.')) {
    requireEdit();
    const { scene: next, results } = applyLayout(scene, actions);
    replace(next, identity, 'The board changed. Inspect its current state before arranging.');
    return results.map(told).join(' ');
  }
  if (some(({ kind }) => isOneOf(kind, editKinds), 'Apply object editing separately from creation or commands.'))
    return editObjects(actions as readonly EditAction[], identity);
  const created = await create(actions, identity);
  return imported ?? created;
}

function requireUnchanged(identity: PlanIdentity, sentence: string): void {
  if (scene !== identity.scene || changeCount !== identity.revision) throw stale(sentence);
}

/** Puts the board that was worked out in place, if it could be saved and nobody has changed anything meanwhile. */
function replace(next: Scene, identity: Place, sentence: string): void {
  requireUnchanged(identity, sentence);
  // Drawings that stay as they are were looked at when they came: they hold most of a full board.
  const { localTables, annotations: given, ...rest } = next;
  const known = new Map(scene.annotations.map((drawing) => [drawing.id, drawing]));
  const annotations = given.map((drawing) => withTextHeight(drawing, known.get(drawing.id)));
  const changed = annotations.filter((drawing) => !sameFields(drawing, known.get(drawing.id) ?? {}));
  requireRoom({ items: [], annotations: [], groups: [], layers: [] }, { annotations: annotations.length });
  validateScene({ ...rest, annotations: changed });
  const before = standing();
  editTo({ ...next, annotations });
  learn(identity.by, before, standing());
}

function told(result: LayoutResult): string {
  if (result.kind !== 'fit-groups') return `Arranged ${result.moved} objects using ${result.kind}.`;
  const { fitted, collapsedPreserved } = result;
  const preserved = collapsedPreserved > 0 ? ` Preserved ${collapsedPreserved} collapsed group(s).` : '';
  return `Fitted ${fitted} group boundaries to their contents without moving assets.${preserved}`;
}

async function editObjects(actions: readonly EditAction[], identity: Place): Promise<string> {
  for (const action of actions) validateTargets(scene, action);
  if (actions.some(isOf('selection'))) {
    const { kind } = actions[0]!;
    demand(
      actions.every((action) => action.kind === kind),
      'Review selection, deletion and duplication separately.',
    );
    return withSelection[kind as KindOf<'selection'>](actions, identity);
  }
  requireEdit();
  const before = standing();
  replace(applyObjectEdits(scene, actions), identity, 'The board changed. Ask again.');
  if (!showAs(actions) && standing() === before)
    return 'This has changed nothing: all was so before. An item that is alone on its layer is restacked with that layer.';
  return `Updated ${actions.reduce((sum, { ids }) => sum + ids.length, 0)} objects.`;
}

/** What the board does itself with whatever is selected. */
const withSelection: Readonly<
  Record<KindOf<'selection'>, (actions: readonly EditAction[], identity: Place) => string | Promise<string>>
> = {
  select: (actions) => `Selected ${select(actions)} objects.`,
  async delete(actions) {
    requireEdit();
    const back = selectionNow();
    select(actions);
    try {
      return await remove();
    } finally {
      back();
    }
  },
  duplicate(actions, { by }) {
    requireEdit();
    select(actions);
    const before = standing();
    duplicateSelected();
    learn(by, before, standing());
    return 'Duplicated selected objects.';
  },
};

/** What the user has selected for himself. Answers how to select again what is left of it. */
function selectionNow(): () => void {
  const [items, groups, drawings] = [selected, groupSelection, selectedAnnotations];
  const left = (ids: ReadonlySet<string>, records: readonly { id: string }[]): string[] =>
    records.flatMap(({ id }) => (ids.has(id) ? id : []));
  return () => {
    setSelection(left(items, scene.items), left(groups, scene.groups), left(drawings, scene.annotations));
  };
}

/** Answers how many objects were named. A layer stands for the items on it. */
function select(actions: readonly EditAction[]): number {
  const named = { items: new Set<string>(), groups: new Set<string>(), annotations: new Set<string>() };
  for (const { collection, ids } of actions)
    if (collection !== 'layers') for (const id of ids) named[collection].add(id);
    else {
      const layers = new Set(ids.flatMap((id) => [...layerBranch(scene, id)]));
      for (const { id, layerId } of scene.items) if (layers.has(layerId!)) named.items.add(id);
    }
  const { items, groups, annotations } = named;
  setSelection(items, groups, annotations);
  return items.size + groups.size + annotations.size;
}

async function remove(): Promise<string> {
  const { items, annotations, groups } = deletionOfSelection();
  await deleteSelected();
  const isThere = (records: readonly { id: string }[], ids: ReadonlySet<string>) =>
    records.some(({ id }) => ids.has(id));
  demand(
    items.size + annotations.size + groups.size > 0 &&
      !isThere(scene.items, items) &&
      !isThere(scene.annotations, annotations) &&
      !isThere(scene.groups, groups),
    'Deletion did not finish. Your objects are preserved; check locks or linked-table cleanup.',
  );
  const counts = [
    counted(items.size, 'board item'),
    counted(annotations.size, 'drawing'),
    counted(groups.size, 'group'),
  ].filter(Boolean);
  return `Deleted ${counts.join(', ')}. You can undo this.`;
}

const counted = (count: number, name: string) => (count ? `${count} ${name}${count === 1 ? '' : 's'}` : '');

/** Steps that the assistant has made, and those of others of which its model has been told here. */
export const knownSteps = new WeakSet<object>();

/** “Take your notes back” means no step of the user's. */
function requireOwnSteps(count: number): void {
  const others = past.slice(past.length - count).filter((step) => !knownSteps.has(step));
  for (const step of others) knownSteps.add(step);
  if (others.length)
    throw new Refusal(
      'The last step on the board is not yours but the user’s. To take back what you have made, delete it, or set it as it was. If he means his own last step, use undo once more.',
      'NOT_YOURS',
    );
}

async function create(actions: readonly Action[], identity: Place): Promise<string> {
  demand(!isViewer(), viewOnly);
  requireEdit();
  const isCommand = isOf('command');
  if (actions.some(isCommand)) {
    demand(actions.every(isCommand), 'Run commands separately from object creation.');
    requireOwnSteps(actions.filter(({ command }) => command === 'undo').length);
    for (const { command } of actions) press(commandControls[command as keyof typeof commandControls]);
    return 'Requested controls opened. Do not claim external sharing, publication or account changes completed.';
  }
  const sizes = await sizesOf(actions);
  const next = applyCreations(scene, actions, {
    ...{ assets, sizes, uid, view: boardInSight(), noteColor: prefs.noteColor },
    drawingColor: (document.getElementById('color') as HTMLInputElement).value,
  });
  replace(next, identity, 'The board changed. Inspect its current state before creating.');
  return `Created or moved ${actions.length} objects.`;
}
