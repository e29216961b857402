// The parts of the board's page, in the order in which they are put in place: lower ones first, since
// announcements are heard in that order.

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
import { commandsOf } from './board/command-table.ts';
import { installRehearsal } from './board/rehearsal.ts';
import { installAutosave, unfinished } from './commands/autosave.ts';
import { installBoards } from './commands/boards.ts';
import { installClipboard } from './commands/clipboard.ts';
import { readers } from './commands/import.ts';
import { beforeSaving, installSettling } from './commands/settle.ts';
import { doubleClicks, installDoubleClick } from './gestures/double-click.ts';
import { installGestures, interaction, settleInteraction } from './gestures/gesture.ts';
import { installGroupBorders } from './gestures/group-border.ts';
import { begin } from './gestures/order.ts';
import { installWheel } from './gestures/wheel.ts';
import { checklist } from './kinds/checklist.ts';
import { installFirstLetter } from './kinds/first-letter.ts';
import { installLabels } from './kinds/labels.ts';
import { installMedia } from './kinds/media.ts';
import { note } from './kinds/note.ts';
import { paletteCard } from './kinds/palette-card.ts';
import { pdfSize } from './kinds/pdf-documents.ts';
import { installAppearance } from './panels/appearance.ts';
import { installAssetFocus } from './panels/asset-focus.ts';
import { installButtons } from './panels/buttons.ts';
import { installFileDrop } from './panels/file-drop.ts';
import { installGroupCommands } from './panels/group-commands.ts';
import { installKeys } from './panels/keys.ts';
import { installWindowMoves } from './panels/move-window.ts';
import { installQuality } from './panels/quality.ts';
import { installReveal } from './panels/reveal.ts';
import { installRightClick } from './panels/right-click.ts';
import { installStatus } from './panels/status.ts';
import { installToolbox } from './panels/toolbox.ts';
import { editTextAt } from './text/canvas-text.ts';
import { installTextFormat } from './text/text-format.ts';
import { installLockedAlphaHit } from './view/alpha-hit.ts';
import { installDrawingHandles } from './view/drawing-handles.ts';
import { installDrawings } from './view/drawings.ts';
import { installGroupHandles } from './view/group-handles.ts';
import { installGroups } from './view/groups.ts';
import { installHandles } from './view/handles.ts';
import { installItems, kinds } from './view/items.ts';
import { installMarks } from './view/marks.ts';
import { installPlaces } from './view/places.ts';
import { installSelectionTransform } from './view/selection-frame.ts';
import { installWorld, viewportElement } from './view/world.ts';

/**
 * Puts the board's page together once, in a fixed order. Most parts are installed at once, and
 * some are joined by adding a function or a kind to a list that another part owns. Heavier parts
 * are handed to `later` as a pair: one function that imports the module and one that installs it.
 * Where such a part has commands, their ids are tied to it here, so that the ids are known from
 * the start.
 */
export function start(): void {
  installWindowMoves();
  installFloatingHeaderDrag();
  installDialogDismiss();
  installWindowButtons();
  installShortcuts();
  installReskinChrome();
  // Not waited for, so the parts below are installed without its having finished.
  void installAppearance();
  installWorld();
  installPlaces();
  installItems();
  installRehearsal();
  installMedia();
  // The kinds are added one by one between other parts, and their order in the list follows from
  // these lines. Moving one changes which comes first.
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
  const rail = document.getElementById('toolbox')!;
  // The rail is given both as the panel and as the second element, being its own handle or frame
  // in one.
  panelLayout(rail, rail, 'tools');
  installToolbox();
  installButtons();
  installStatus();
  installAssetFocus();
  installReveal();
  installQuality();
  installClipboard();
  installFileDrop();
  installGroupBorders();
  installGroupCommands();
  // The import stands inside a function, so the module is not fetched by this line itself but when
  // `later` calls it.
  const atRest = later(
    () => import('./at-rest.ts'),
    ({ installAtRest }) => installAtRest(),
  );
  commandsOf(atRest, 'report-open');
  const palette = later(
    () => import('./panels/palette.ts'),
    ({ installPalette }) => installPalette(),
  );
  // The second id is also a row of the selection's menu, which shows that button only if its
  // command is known.
  commandsOf(palette, 'layers-toggle', 'context-new-layer');
  // The gestures, the wheel, the double-click and the right click all listen on the viewport
  // element, which is looked up for each.
  installGestures(viewportElement(), begin);
  installWheel(viewportElement());
  installDoubleClick(viewportElement());
  installRightClick(viewportElement());
  installReviewEntry();
  installKeys();
  // Double-clicks are offered to a list of functions, and this adds the one for text on the board.
  doubleClicks.add(editTextAt);
  // Answers for PDF assets alone; undefined for others leaves them to the remaining readers.
  readers.add((asset) => (asset.type === 'pdf' ? pdfSize(asset) : undefined));
  installAutosave();
  // A function and not a value: the imported binding is live, so each call sees the interaction of
  // that moment, where a value would stay as it was at the start.
  unfinished.add(() => !!interaction);
  // A gesture still under way is settled before a save, so that what is written does not hold half
  // of it.
  beforeSaving.add(settleInteraction);
  installBoards();
  installSettling();
  installLiveEntry();
  // Kept in a constant only because its command is tied to it on the next statement. The two parts
  // after it have no command here and so need no name.
  const teamControls = later(
    () => import('../../cloud/page/team-controls.ts'),
    ({ installTeamControls }) => installTeamControls(),
  );
  commandsOf(teamControls, 'collaborate');
  later(
    () => import('../../chat/page/presence.ts'),
    ({ installPresence }) => installPresence(),
  );
  later(
    () => import('../../chat/page/mentions/board.ts'),
    ({ installMentions }) => installMentions(),
  );
  // Module and style are fetched together, and installing waits for both, so the part does not
  // appear unstyled. The index picks the module, the only result the installer needs; if either
  // fails, the whole promise is rejected.
  const people = later(
    async () => (await Promise.all([import('../../people/page/board/install.ts'), laterStyle('people')]))[0],
    ({ installPeople }) => installPeople(),
  );
  commandsOf(people, 'top-profile');
  // Loaded in the same way as the people above, with a style of its own.
  const chat = later(
    async () => (await Promise.all([import('../../chat/page/panel/board.ts'), laterStyle('chat')]))[0],
    ({ installBoardChat }) => installBoardChat(),
  );
  commandsOf(chat, 'board-chat-open');
  installTables();
}
