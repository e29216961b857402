// What the board's own buttons do.

import { dropKeys } from '../../../page/hold-keys.ts';
import { call } from '../../../page/results.ts';
import { accessChanged, isViewer, viewOnly } from '../board/access.ts';
import { busy } from '../board/busy.ts';
import { camera, zoomAt } from '../board/camera.ts';
import { addCommand, editing, showRefusals } from '../board/command-table.ts';
import { redo, undo } from '../board/history.ts';
import { future, isUnseen, past } from '../board/steps.ts';
import { setTool } from '../board/tool.ts';
import { newScene, openScene, requireFree } from '../commands/boards.ts';
import { pasteReferences, snipReference } from '../commands/clipboard.ts';
import { deleteSelected } from '../commands/delete.ts';
import { duplicateSelected } from '../commands/duplicate.ts';
import { importReferences } from '../commands/import.ts';
import { saveScene } from '../commands/save.ts';
import { lockSelected } from '../commands/stacking.ts';
import { finishTyping, typing } from '../text/typing.ts';
import { fitBoard, leaveAssetFocus } from '../view/focus.ts';
import { toggleFocus } from './reveal.ts';

/**
 * The keys are the ids under which installButtons registers the actions. The zoom entries pass
 * factors: at a z of 0.25, "zoom-reset" passes 1 / 0.25 = 4, which leads back to 1.
 */
const commands: Readonly<Record<string, () => unknown>> = {
  new: newScene,
  open: openScene,
  save: () => saveScene(),
  'save-as': () => saveScene(true),
  'cloud-home'() {
    // Comes before the call, so if this throws, the boards aren't opened.
    requireFree('home');
    return dropKeys(call(board.cloudHome()));
  },
  import: () => importReferences(),
  'welcome-import': () => importReferences(),
  paste: pasteReferences,
  snip: snipReference,
  'add-note': () => setTool('note'),
  lock: lockSelected,
  duplicate: duplicateSelected,
  delete: deleteSelected,
  fit: fitBoard,
  'zoom-in': () => zoomAt(1.2),
  'zoom-out': () => zoomAt(1 / 1.2),
  'zoom-reset': () => zoomAt(1 / camera().z),
  'asset-focus-back': () => leaveAssetFocus(),
  focus: toggleFocus,
  'exit-focus': toggleFocus,
};

/** These bring something onto the board. Viewers find them disabled in the menus. */
const additions = ['import', 'welcome-import', 'paste', 'snip', 'add-note'];
/**
 * A refusal is the reason as text, or undefined where the command may run.
 */
const refuseViewers = (): string | undefined => (isViewer() ? viewOnly : undefined);

export function installButtons(): void {
  for (const [id, action] of Object.entries(commands))
    command(id, action, additions.includes(id) ? refuseViewers : undefined);
  // Access can change after the commands are registered, so the additions are shown anew each
  // time.
  accessChanged.hear(() => showRefusals(...additions));
  // With no steps, every() is true, so an empty past alone offers nothing to undo. A text still
  // being typed counts too: act finishes it before undo runs.
  command(
    'undo',
    undo,
    editing(() => !past.every(isUnseen) || !!typing || busy()),
  );
  command(
    'redo',
    redo,
    editing(() => future.length > 0),
  );
}

/** Says what a button does. Whatever is being typed is finished first. */
export function command(id: string, action: () => unknown, refusal?: () => string | undefined): void {
  // The result is handed on, so a promise from the action reaches whoever runs the command.
  const act = (): unknown => {
    finishTyping();
    return action();
  };
  addCommand(id, act, refusal);
}
