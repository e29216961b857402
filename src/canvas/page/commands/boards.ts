// Other boards on this page: opened or begun by the user, or handed over by the core.

import type { BoardLoad, Command } from '../../../boards/board-files.ts';
import { isolated } from '../../../model/isolated.ts';
import { openList } from '../../../page/announcement.ts';
import { call, run } from '../../../page/results.ts';
import { toast } from '../../../page/toast.ts';
import { isBoardComing, opening, setOpening } from '../board/access.ts';
import { markChanged } from '../board/edits.ts';
import { emptyScene, hasPlace } from '../board/scene.ts';
import { scheduleAutosave } from './autosave.ts';
import { loaded, loadScene } from './load.ts';
import { oneAtATime } from './one-at-a-time.ts';

type Successor = 'opened' | 'new' | 'home' | 'team';
/** Whoever shares the board with others says why it can't make way for another. */
export const ties = openList<(next: Successor) => string | undefined>();

export function requireFree(next: Successor): void {
  const [reason] = [...ties].flatMap((tie) => tie(next) ?? []);
  if (!reason) return;
  setOpening(false);
  throw new Error(reason);
}

export const openScene = oneAtATime(async () => {
  requireFree('opened');
  const opened = await call(board.open());
  if (!opened) return;
  loadScene(opened);
  await loaded();
  if (!opening) arrived('Scene opened.');
  if (opened.recovery === 'newer') markChanged();
  // What lies in its own file already gets its recovery copy with the first change.
  else if (!hasPlace) scheduleAutosave();
});

export const newScene = oneAtATime(async () => {
  requireFree('new');
  if (!(await call(board.newScene()))) return;
  loadScene({ scene: emptyScene(), assets: [], name: 'Untitled board' });
  arrived();
  scheduleAutosave();
});

export function installBoards(): void {
  board.onCommand((command) => void run(obey)(command));
  const home = document.getElementById('file-home')!;
  home.hidden = false;
  home.addEventListener('click', () => document.getElementById('cloud-home')!.click());
}

function obey(command: Command): unknown {
  if (typeof command === 'string') return document.getElementById(command === 'saveAs' ? 'save-as' : command)?.click();
  switch (command.type) {
    case 'board-opening':
      return setOpening(true);
    case 'board-opening-failed':
      return setOpening(false);
    case 'cloud-board':
      return takeBoard(command.value);
    case 'board-kept':
      kept = command.value;
      // What takes its place says so as it comes.
      return isBoardComing() || arrived();
    case 'media-overwritten':
      return toast(
        `“${isolated(command.value)}” was changed before it could be kept. The board has its new version.`,
        true,
      );
  }
}

function takeBoard(opened: BoardLoad): void {
  requireFree('team');
  loadScene(opened);
  if (opened.recovery === 'resume' || opened.recovery === 'newer') markChanged();
  arrived(welcome(opened));
}

/** The name of the last board's copy, until the user has been told. */
let kept: string | undefined;

/** Says which board has come, and where to find what has made way for it. */
export function arrived(sentence?: string): void {
  const where = kept && `“${isolated(kept)}” is kept among the recovered boards.`;
  if (kept) board.toldKept();
  kept = undefined;
  const text = [sentence, where].filter(Boolean).join('\n');
  const show = () => document.getElementById('recover-board')!.click();
  if (text) toast(text, false, where ? { label: 'Show', go: show } : undefined);
}

function welcome(opened: BoardLoad): string {
  if (opened.recovery === 'resume') return 'Local changes recovered. Retrying upload to your team board.';
  if (opened.recovery === 'local') return 'Recovery opened as a local copy. Your saved team board is unchanged.';
  if (!opened.cloud) return 'Local board opened.';
  if (opened.access === 'viewer') return 'Opened view-only board. Save as to keep a local copy.';
  return 'Team board opened. Changes save automatically.';
}
