// A page that has crashed is opened again, with an empty board. The one that was on it comes back as it was saved last if
// the user wants that: it may be what the page can't bear.

import { basename } from 'node:path';
import type { Canvas } from '../../boards/core/canvas.ts';
import { keepAutosave } from '../../boards/core/last-copy.ts';
import { openBoard, openingOf, switchBoard } from '../../boards/core/open-board.ts';
import type { BoardOpener } from '../../boards/core/opening.ts';
import type { ShowDialog } from '../../chrome/core/message-box.ts';
import { spoken } from '../../core/file-failure.ts';

type CrashOptions = {
  profile: string;
  canvas: Pick<Canvas, 'window' | 'sendCommand'>;
  showDialog: ShowDialog;
  opener: Pick<BoardOpener, 'openAt' | 'openRecovery'>;
  openTeamBoard(id: string): Promise<unknown>;
};

export const afterCrash =
  ({ profile, canvas, showDialog, opener, openTeamBoard }: CrashOptions) =>
  async (): Promise<void> => {
    const last = openBoard();
    const { team, path } = last;
    const copy = await keepAutosave(profile);
    const isSaved = team || path || (copy && last.revisions[openingOf(last)]);
    // The new page's board must not take the place of the last one in its file.
    switchBoard(null);
    await canvas.window().reload();
    const { response } = await showDialog(canvas.window(), {
      title: 'The board stopped working',
      message: 'Its window was opened again.',
      detail: 'Your work up to the last autosave is kept.',
      isUnasked: true,
      ...(isSaved && { buttons: ['Start empty', 'Restore board'], defaultId: 1 }),
    });
    if (response !== 1) return;
    try {
      if (team) return void (await openTeamBoard(team.id));
      const value = path ? await opener.openAt(path) : await opener.openRecovery(basename(copy!));
      // Only a copy of a team board says that it is one.
      if (value) canvas.sendCommand({ type: 'cloud-board', value: path ? value : { ...value, recovery: undefined } });
    } catch (error) {
      await showDialog(canvas.window(), { message: spoken(error) });
    }
  };
