// What the canvas and Home ask of the core about boards and their media.

import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { BoardLoad, LocalBoard, SentDrawings } from '../../boards/board-files.ts';
import { beyondRoom } from '../../boards/core/beyond-room.ts';
import type { BoardText } from '../../boards/core/board-text.ts';
import type { Canvas } from '../../boards/core/canvas.ts';
import { inBackground } from '../../boards/core/in-background.ts';
import { hasUnnamed, noteUntold } from '../../boards/core/last-copy.ts';
import { boardLibrary } from '../../boards/core/local-boards.ts';
import { heardDirty, openBoard } from '../../boards/core/open-board.ts';
import { boardOpener } from '../../boards/core/opening.ts';
import { listRecoveries } from '../../boards/core/recovery-startup.ts';
import { boardSaver } from '../../boards/core/saving.ts';
import { writesDone } from '../../boards/core/write-queue.ts';
import type { ShowDialog } from '../../chrome/core/message-box.ts';
import type { Api } from '../../cloud/core/api.ts';
import { ask } from '../../cloud/core/ask.ts';
import { recentBoards } from '../../cloud/core/recent-boards.ts';
import { recoveryQuestions } from '../../cloud/core/recovery-question.ts';
import type { Session } from '../../cloud/core/session.ts';
import { type TeamBoards, teamBoards } from '../../cloud/core/team-boards.ts';
import { accountRoutes } from '../../cloud/routes.ts';
import { answer, answerActions, answerWindow } from '../../core/answers.ts';
import { onDrivesOf } from '../../core/drives.ts';
import { keepPlacesIn } from '../../core/last-places.ts';
import type { Collaboration } from '../../hosting/core/collaboration.ts';
import { answerHosting } from '../../hosting/core/requests.ts';
import { sourceImports } from '../../imports/core/source-requests.ts';
import { exportAsset } from '../../media/core/assets-export.ts';
import { copyInto } from '../../media/core/held-files.ts';
import { importFiles } from '../../media/core/import-files.ts';
import { intactAsset, isIntact, searchWith } from '../../media/core/intact.ts';
import { pelmedia, stillAddresses } from '../../media/core/media.ts';
import {
  copyAssetFile,
  copyImage,
  copyRichText,
  copyShownImage,
  importDropped,
  readPaste,
} from '../../media/core/paste.ts';
import { safeDrawings } from '../../media/core/safe-drawings.ts';
import { safePdfs } from '../../media/core/safe-pdfs.ts';
import { type Stills, stillStore } from '../../media/core/stills.ts';
import type { ReadUnseen } from '../../media/core/unseen-reader.ts';
import type { Host } from '../../platform/host.ts';
import { draftFiles } from '../../tables/core/draft-files.ts';
import { exportTableCsv } from '../../tables/core/export-table.ts';
import { KnownTables } from '../../tables/core/known-tables.ts';
import { tableActions } from '../../tables/core/table-requests.ts';
import { boardBridge } from '../board-bridge.ts';
import { afterCrash } from './after-crash.ts';
import { cloudBoardSaver } from './first-save.ts';
import { linkToOpen } from './links.ts';
import { setupSnipping } from './snip.ts';

/** The boards of this computer, as Home shows them. */
export type LocalBoards = {
  /**
   * The boards in the library folder of this profile.
   */
  list(): Promise<LocalBoard[]>;
  /** Answers false when the user keeps the board that is open. */
  open(id: string): Promise<BoardLoad | false>;
};

/**
 * Builds the services around boards and registers their handlers. The saver, the opener, the team
 * boards and the saving to the cloud need one another in a circle: the saver saves to the cloud,
 * that needs the team boards, and these need the saver and the opener. Arrow functions close the
 * circle, as they look up their target only when they are called.
 */
export function answerBoardRequests(
  host: Host,
  profile: string,
  canvas: Canvas,
  showDialog: ShowDialog,
  session: Session,
  collaboration: Collaboration,
  app: string,
  read: ReadUnseen,
): { localBoards: LocalBoards; teamBoards: TeamBoards; stills: Stills; comeBack(): Promise<void> } {
  const { api } = session;
  const cacheDir = join(profile, 'media-cache');
  // With `recursive`, a folder that is there already is no error.
  mkdirSync(cacheDir, { recursive: true });
  const { dialogs } = host;
  const library = boardLibrary(join(profile, 'My boards'));
  // A function, because a session can begin or end after this setup; each call sees the state of
  // that moment.
  const isHosted = () => !!collaboration.session;
  answer(boardBridge.dirty, heardDirty);

  const saver = boardSaver({
    ...{ profile, cacheDir, dialogs, library, canvas, showDialog },
    account: (signal) => ask(api, accountRoutes.me, {}, { signal }),
    // `saveToCloud` is declared further down. Passing it directly would read the constant before
    // it has a value and throw; the arrow reads it at the first save to the cloud.
    saveToCloud: (scene, choice) => saveToCloud(scene, choice),
    isHosted,
    movedTo: (path) => collaboration.movedTo(path),
  });
  // The bridge declares a scene, but what arrives here is a promise of the board's text. It is
  // handed on without waiting, so the saver decides when to wait for it.
  answer(boardBridge.save, (scene, as, choice) => saver.save(scene as Promise<BoardText>, as, choice));
  answer(boardBridge.autosave, (scene, drawings) =>
    saver.autosave(scene as Promise<BoardText>, drawings as readonly SentDrawings[]),
  );
  answer(boardBridge.saveBoardOptions, saver.saveBoardOptions);
  // The answer is true or a failure, never false: whatever `inBackground` rejects with becomes the
  // failure of the request.
  answer(boardBridge.validateScene, async (scene) => {
    await inBackground([], 'check', (await scene) as BoardText);
    return true;
  });

  // Comes after the saver because `buildOn` is read from it right here, not later.
  const opener = boardOpener({
    ...{ profile, cacheDir, dialogs, library, canvas, showDialog, isHosted },
    buildOn: saver.buildOn,
  });
  const tellKept = (name: string) => canvas.sendCommand({ type: 'board-kept', value: name });
  answerHosting({ profile, collaboration, opener, tellKept });
  // The board may have been chosen on Home, which lies over the canvas.
  const chooseRecovery = recoveryQuestions(() => host.focused() ?? canvas.window(), showDialog);
  // The callback names both `teams`, which is declared below, and `tables` itself, so it must not
  // run before this setup is done. The written type is needed too: TypeScript can't infer a
  // constant from an initializer that refers to it.
  const tables: KnownTables = new KnownTables((id) => teams.keepLost(id, () => tables.hasLost));
  const takeTables = (id: string) => tables.take(id);
  const teams = teamBoards({ profile, session, canvas, saver, opener, chooseRecovery, takeTables });
  // Here `teams` is read at once, so this has to stay below its declaration.
  const saveToCloud = cloudBoardSaver({
    ...{ directory: join(profile, 'cloud-save-checkpoints'), api, saveLocal: saver.saveInBackground },
    ...{ initialize: teams.initialize, take: teams.take },
  });
  const stills = stillStore(join(cacheDir, 'stills'));
  copyInto(cacheDir);
  // Not waited for, since this function answers its caller synchronously.
  void keepPlacesIn(profile);
  // Three sources for a media file that is missed, tried in this order. The next one is asked only
  // when the one before has found nothing, and what `takeNew` gives is the final answer.
  searchWith(async (asset) => (await saver.rescue(asset)) || (await teams.restore(asset)) || saver.takeNew(asset));
  answerMediaRequests(host, cacheDir, stills, read);
  answer(boardBridge.open, opener.open);
  answer(boardBridge.nextDrawings, opener.nextDrawings);
  answer(boardBridge.newScene, opener.newScene);
  answer(boardBridge.recover, opener.recover);
  answer(boardBridge.recoveries, async () => {
    // Right after a start, the copy of the last autosave may still be on its way there.
    await writesDone();
    // Listed only after the wait, so a copy that was still being written is among them.
    return listRecoveries(profile);
  });
  answer(boardBridge.hasUnnamed, () => hasUnnamed(profile));
  // The page expects no answer to this, and `void` drops the result.
  answer(boardBridge.toldKept, () => void noteUntold(profile, false));
  answer(boardBridge.openRecovery, opener.openRecovery);
  answer(boardBridge.openLink, (text) => host.openLink(linkToOpen(text)));
  answer(boardBridge.recentBoards, () => recentBoards(session, join(profile, 'team-board-cache')));
  answerTableRequests({ host, profile, canvas, api, app, known: tables, deliver: teams.deliver });
  const localBoards: LocalBoards = {
    list: library.list,
    async open(id) {
      // A board that can't be read fails here, before the opener is asked to replace the one that
      // is open.
      await library.read(id);
      return opener.openAt(library.target(id));
    },
  };
  // This only prepares the function. Nothing is reloaded until the caller runs `comeBack` after a
  // crash.
  const comeBack = afterCrash({ profile, canvas, showDialog, opener, openTeamBoard: teams.open });
  return { localBoards, teamBoards: teams, stills, comeBack };
}

function answerMediaRequests(host: Host, cacheDir: string, stills: Stills, read: ReadUnseen): void {
  const { dialogs, clipboard } = host;
  // One `sightOf` for both uses: what `pelmedia` serves and what `copyImage` puts on the
  // clipboard.
  const sightOf = safeDrawings(join(cacheDir, 'safe-drawings'), host.drawings);
  host.serve('pelmedia', pelmedia(stills, sightOf));
  answer(boardBridge.stills, (wanted) => stillAddresses(stills, wanted));
  const tryPdf = safePdfs(join(cacheDir, 'safe-pdfs'), read);
  answer(boardBridge.tryPdf, async (id, page, intent) => {
    const asset = await intactAsset(id);
    // What isn't there, the board says by itself.
    if (!asset || !(await isIntact(asset))) return;
    // Makes a whole page number of at least 1 from whatever the page sent: 2.9 becomes 2, while 0,
    // -4 and a text that is no number become 1. There is no upper limit here.
    const number = Math.max(1, Math.trunc(Number(page)) || 1);
    // Any intent other than "print" counts as "display", so an unknown word from the page gets no
    // further.
    await onDrivesOf([asset.path], () => tryPdf(asset.path, number, intent === 'print' ? 'print' : 'display'));
  });
  answer(boardBridge.beyondRoom, beyondRoom);
  answer(boardBridge.importFiles, (paths) => importFiles(dialogs, paths));
  answer(boardBridge.importDropped, (data, name) => importDropped(cacheDir, data, name));
  answer(boardBridge.paste, (files) => readPaste(clipboard, cacheDir, files));
  // `setupSnipping` runs once, now; what it returns is the handler.
  answerWindow(boardBridge.snip, setupSnipping(host, cacheDir));
  answer(boardBridge.copyImage, (id) => copyImage(clipboard, id, sightOf));
  answer(boardBridge.copyChatImage, (address) => copyShownImage(clipboard, address));
  answer(boardBridge.copyRich, (data) => copyRichText(clipboard, data));
  answer(boardBridge.copyAssetFile, (id) => copyAssetFile(clipboard, id));
  answer(boardBridge.exportAsset, (id, still) => exportAsset(dialogs, id, still));
}

type TableParts = { host: Host; profile: string; canvas: Canvas; api: Api; app: string; known: KnownTables } & Pick<
  TeamBoards,
  'deliver'
>;

/**
 * Registers the table requests. `known` and `deliver` come from the caller because the team boards
 * work with them too.
 */
function answerTableRequests({ host, profile, canvas, api, app, known, deliver }: TableParts): void {
  const { dialogs, openPrivately } = host;
  // The reader's script is read from the disk when `reader` is called, not at the start.
  // `openBoard` goes in as a function, so an import can ask for the board that is open at that
  // time.
  const imports = sourceImports({
    shares: { openPrivately, reader: () => readFileSync(join(app, 'imports/share-reader.js'), 'utf8') },
    ...{ folder: join(profile, 'media-cache/project-imports'), openBoard, deliver },
    // Progress goes to the canvas window of that moment; the `id` in it tells the page which
    // import it belongs to.
    tell: (progress) => canvas.window().tell(boardBridge.onProjectProgress.channel, progress),
  });
  const drafts = draftFiles(join(profile, 'table-drafts'));
  // Looked up anew on each call, because the user may change boards between two requests. It gives
  // no team while a board of this computer is open.
  const teamBoard = () => openBoard().team;
  answerActions(boardBridge.projectTable, tableActions({ api, teamBoard, drafts, known, dialogs, imports }));
  answer(boardBridge.exportTable, (table) => exportTableCsv(dialogs, table));
}
