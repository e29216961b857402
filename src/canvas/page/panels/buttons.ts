// The page's command buttons. Menus, keys and other features press them by their ids, so each command has one place
// that knows whether it can be used now.

import { call, run } from '../../../page/results.ts';
import { camera, zoomAt } from '../board/camera.ts';
import { redo, undo } from '../board/history.ts';
import { setTool } from '../board/tool.ts';
import { newScene, openScene } from '../commands/boards.ts';
import { pasteReferences, snipReference } from '../commands/clipboard.ts';
import { deleteSelected } from '../commands/delete.ts';
import { duplicateSelected } from '../commands/duplicate.ts';
import { importReferences } from '../commands/import.ts';
import { saveScene } from '../commands/save.ts';
import { lockSelected } from '../commands/stacking.ts';
import { finishTyping } from '../text/typing.ts';
import { fitBoard, leaveAssetFocus } from '../view/focus.ts';
import { toggleFocus } from './reveal.ts';

const commands: Readonly<Record<string, () => unknown>> = {
  new: newScene,
  open: openScene,
  save: () => saveScene(),
  'save-as': () => saveScene(true),
  'cloud-home': () => call(board.cloudHome()),
  'top-profile': () => call(board.profile()),
  import: () => importReferences(),
  'welcome-import': () => importReferences(),
  paste: pasteReferences,
  snip: snipReference,
  'add-note': () => setTool('note'),
  undo,
  redo,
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

export function installButtons(): void {
  for (const [id, action] of Object.entries(commands)) command(id, action);
}

const known = new Set<string>();

/** Says what a button does. Whatever is being typed is finished first. */
export function command(id: string, action: () => unknown): void {
  known.add(id);
  const act = run(() => {
    finishTyping();
    return action();
  });
  document.getElementById(id)?.addEventListener('click', () => void act());
}

/** Menus leave out a button whose feature isn't there. */
export const isCommand = (id: string): boolean => known.has(id);

/** Does what a click on the button would do, wherever it is. */
export const press = (id: string): void => document.getElementById(id)?.click();
