// What panel.ts loads later: all but the tab that opens the panel.

import { installLateUnlinking } from './board/links.ts';
import { installBoardMedia } from './board/media.ts';
import { installSaving } from './board/saving.ts';
import { installSectionLinks } from './board/section-links.ts';
import { installWayBack } from './board/show.ts';
import { installShell } from './chrome/shell.ts';

export { tablesForAssistant } from './assistant/tables.ts';
export { copyLinks, dropLinks, linkSelected, unlink } from './board/links.ts';
export { openTableRecord } from './state/open-record.ts';
export { close, hasPendingChanges, load, prepare } from './state/tables.ts';

/**
 * The installers run in turn and none is awaited, so one that throws keeps the later ones from
 * running. Loading this module does not call them: whoever loads it has to call this function as
 * well.
 */
export function install(): void {
  installShell();
  installWayBack();
  installBoardMedia();
  installSaving();
  installSectionLinks();
  installLateUnlinking();
}
