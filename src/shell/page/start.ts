// The parts of the board's page, in the order in which they are put in place: lower ones first, since
// announcements are heard in that order.

import { commandsOf } from '../../canvas/page/board/command-table.ts';
import { installRehearsal } from '../../canvas/page/board/rehearsal.ts';
import { installAutosave, unfinished } from '../../canvas/page/commands/autosave.ts';
import { installBoards } from '../../canvas/page/commands/boards.ts';
import { installClipboard } from '../../canvas/page/commands/clipboard.ts';
import { readers } from '../../canvas/page/commands/import.ts';
import { installOwnViews } from '../../canvas/page/commands/own-view.ts';
import { beforeSaving, installSettling } from '../../canvas/page/commands/settle.ts';
import { doubleClicks, installDoubleClick } from '../../canvas/page/gestures/double-click.ts';
import { installGestures, interaction, settleInteraction } from '../../canvas/page/gestures/gesture.ts';
import { installGroupBorders } from '../../canvas/page/gestures/group-border.ts';
import { begin } from '../../canvas/page/gestures/order.ts';
import { installWheel } from '../../canvas/page/gestures/wheel.ts';
import { checklist } from '../../canvas/page/kinds/checklist.ts';
import { installFirstLetter } from '../../canvas/page/kinds/first-letter.ts';
import { installLabels } from '../../canvas/page/kinds/labels.ts';
import { installMedia } from '../../canvas/page/kinds/media.ts';
import { note } from '../../canvas/page/kinds/note.ts';
import { paletteCard } from '../../canvas/page/kinds/palette-card.ts';
import { pdfSize } from '../../canvas/page/kinds/pdf-documents.ts';
import { installAppearance } from '../../canvas/page/panels/appearance.ts';
import { installAssetFocus } from '../../canvas/page/panels/asset-focus.ts';
import { installButtons } from '../../canvas/page/panels/buttons.ts';
import { installFileDrop } from '../../canvas/page/panels/file-drop.ts';
import { installGroupCommands } from '../../canvas/page/panels/group-commands.ts';
import { installKeys } from '../../canvas/page/panels/keys.ts';
import { installWindowMoves } from '../../canvas/page/panels/move-window.ts';
import { installQuality } from '../../canvas/page/panels/quality.ts';
import { installReveal } from '../../canvas/page/panels/reveal.ts';
import { installRightClick } from '../../canvas/page/panels/right-click.ts';
import { installSpokenSelection } from '../../canvas/page/panels/selection-spoken.ts';
import { installStatus } from '../../canvas/page/panels/status.ts';
import { installToolbox } from '../../canvas/page/panels/toolbox.ts';
import { editTextAt } from '../../canvas/page/text/canvas-text.ts';
import { installTextFormat } from '../../canvas/page/text/text-format.ts';
import { installLockedAlphaHit } from '../../canvas/page/view/alpha-hit.ts';
import { installDrawingHandles } from '../../canvas/page/view/drawing-handles.ts';
import { installDrawings } from '../../canvas/page/view/drawings.ts';
import { installGroupHandles } from '../../canvas/page/view/group-handles.ts';
import { installGroups } from '../../canvas/page/view/groups.ts';
import { installHandles } from '../../canvas/page/view/handles.ts';
import { installItems, kinds } from '../../canvas/page/view/items.ts';
import { installMarks } from '../../canvas/page/view/marks.ts';
import { installPlaces } from '../../canvas/page/view/places.ts';
import { installSelectionTransform } from '../../canvas/page/view/selection-frame.ts';
import { installWorld, viewportElement } from '../../canvas/page/view/world.ts';
import { installReskinChrome } from '../../chrome/page/chrome.ts';
import { installDialogDismiss } from '../../chrome/page/dialogs.ts';
import { installFloatingHeaderDrag } from '../../chrome/page/header-drag.ts';
import { installShortcuts } from '../../chrome/page/panel-keys.ts';
import { panelLayout } from '../../chrome/page/panel-layout.ts';
import { installWindowButtons } from '../../chrome/page/window-buttons.ts';
import { installLiveEntry } from '../../cloud/page/live-entry.ts';
import { later, laterStyle } from '../../page/later.ts';
import { installReviewEntry } from '../../review/page/entry.ts';
import { installTables } from '../../tables/page/panel.ts';
import { installWidgets } from '../../widgets/page/widgets.ts';

/**
 * Runs once, from `board.ts`, which then calls `loadAtRest` from the module that `later` is from.
 * Most parts are put in place at once, from top to bottom; those given to `later` import their
 * code inside a function. An exception in one of the direct calls keeps all below it from running,
 * so a new part needs a place that suits both its neighbours and that risk.
 */
export function start(): void {
  // The means to move and close the window come before the board, and are in place even if one of
  // the board's parts throws.
  installWindowMoves();
  installFloatingHeaderDrag();
  installDialogDismiss();
  installWindowButtons();
  installShortcuts();
  installReskinChrome();
  // Not waited for: nothing below may count on its having ended.
  void installAppearance();
  installWorld();
  installPlaces();
  installItems();
  installRehearsal();
  installMedia();
  // `kinds` belongs to `items.ts`. The kinds of this page join it here, each at its place in the
  // order, and not all in one block.
  kinds.add(note);
  installFirstLetter();
  kinds.add(checklist);
  kinds.add(paletteCard);
  installWidgets();
  installGroups();
  installMarks();
  installLabels();
  installDrawings();
  installLockedAlphaHit();
  installHandles();
  installDrawingHandles();
  installSelectionTransform();
  installGroupHandles();
  installTextFormat();
  // The page's markup has to have this element; the `!` only quiets the type check, and
  // `panelLayout` would get null.
  const rail = document.getElementById('toolbox')!;
  // The rail is given twice, for both elements that `panelLayout` takes, and before the toolbox is
  // installed.
  panelLayout(rail, rail, 'tools');
  installToolbox();
  installButtons();
  installStatus();
  installSpokenSelection();
  installAssetFocus();
  installReveal();
  installQuality();
  installClipboard();
  installFileDrop();
  installGroupBorders();
  installGroupCommands();
  // Even if the function were called at once, an `import()` answers only after the running code
  // has ended. So the late parts are put in place after everything that `start` installs directly,
  // and nothing direct may rely on them.
  const atRest = later(async () => (await import('./at-rest.ts')).installAtRest());
  // Ties the name of the command to the late part that brings it, by the handle that `later` gave
  // back. A command that moves to another late part has to move here too.
  commandsOf(atRest, 'report-open');
  const palette = later(async () => (await import('../../canvas/page/panels/layers.ts')).installLayers());
  // Two commands can share one late part.
  commandsOf(palette, 'layers-toggle', 'context-new-layer');
  // These four work on the same viewport element. `begin` is handed over here as what a gesture
  // starts with.
  installGestures(viewportElement(), begin);
  installWheel(viewportElement());
  installDoubleClick(viewportElement());
  installRightClick(viewportElement());
  installReviewEntry();
  installKeys();
  // Double click and text editing are joined here, by adding the one to the other's collection.
  doubleClicks.add(editTextAt);
  // Has an answer for PDF documents alone; for other types it gives undefined.
  readers.add((asset) => (asset.type === 'pdf' ? pdfSize(asset) : undefined));
  installAutosave();
  // `interaction` is a live binding of `gesture.ts`, so the function sees the gesture of the
  // moment in which it is called. Its value, taken here once, would stay what it was at the start.
  unfinished.add(() => !!interaction);
  // A gesture under way is settled before a save. It is added before `installBoards` and
  // `installSettling` run, so neither finds the collection without it.
  beforeSaving.add(settleInteraction);
  installBoards();
  installSettling();
  installOwnViews();
  installLiveEntry();
  // The handle is dropped, as no command is tied to this part here.
  later(async () => (await import('../../cloud/page/team-controls.ts')).installTeamControls());
  const sharing = later(async () => (await import('../../hosting/page/sharing.ts')).installSharing());
  commandsOf(sharing, 'collaborate');
  later(async () => (await import('../../people/page/board/presence.ts')).installPresence());
  later(async () => (await import('../../chat/page/mentions/board.ts')).installMentions());
  const people = later(async () => {
    // Code and style load side by side, and the part is installed only when both are there. If
    // either fails, `installPeople` isn't called. The style's own result isn't needed, so only the
    // module is taken from the list.
    const [{ installPeople }] = await Promise.all([import('../../people/page/board/install.ts'), laterStyle('people')]);
    installPeople();
  });
  commandsOf(people, 'top-profile');
  const chat = later(async () => {
    // Three loads at once instead of one after the other; the order of the list matters only for
    // taking the two modules out of it.
    const [{ installBoardChat }, { installCalls }] = await Promise.all([
      import('../../chat/page/panel/board.ts'),
      import('../../calls/page/install.ts'),
      laterStyle('chat'),
    ]);
    // Calls come before the chat panel, as in `chat-window.ts`, which offers them before it opens
    // its panel.
    installCalls();
    installBoardChat();
  });
  commandsOf(chat, 'board-chat-open');
  // Stands among late parts but runs at once, and so before any of them is installed.
  installTables();
  // The same pattern as for people and chat, with no command tied to it here: module and style
  // first, then the install.
  later(async () => {
    const [{ installAssistant }] = await Promise.all([
      import('../../assistant/page/board/install.ts'),
      laterStyle('assistant'),
    ]);
    installAssistant();
  });
}
