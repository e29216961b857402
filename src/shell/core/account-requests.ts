// What the canvas and Home ask of the core about the user's account.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { AssistantService } from '../../assistant/core/assistant.ts';
import { emptyCanvas, emptyForSwitch } from '../../boards/core/account-switch.ts';
import type { Canvas } from '../../boards/core/canvas.ts';
import { openBoard } from '../../boards/core/open-board.ts';
import { windowBackground } from '../../chrome/core/app-theme.ts';
import type { ShowDialog } from '../../chrome/core/message-box.ts';
import { type CloudAccount, setupCloudAccount } from '../../cloud/core/account.ts';
import type { ApiSetting } from '../../cloud/core/api.ts';
import { ask } from '../../cloud/core/ask.ts';
import { publicAddress } from '../../cloud/core/public-address.ts';
import type { ChosenAddress } from '../../cloud/core/service-address.ts';
import type { Session } from '../../cloud/core/session.ts';
import type { TeamBoards } from '../../cloud/core/team-boards.ts';
import { homeBridge } from '../../cloud/home-bridge.ts';
import { accountRoutes } from '../../cloud/routes.ts';
import { answer, answerActions } from '../../core/answers.ts';
import type { Collaboration } from '../../hosting/core/collaboration.ts';
import type { Host } from '../../platform/host.ts';
import { boardBridge } from '../board-bridge.ts';
import type { LocalBoards } from './board-requests.ts';
import type { Calls } from './call-requests.ts';

type Parts = {
  host: Host;
  /** The folder of the built application. */
  app: string;
  setting: ApiSetting & { address: ChosenAddress };
  session: Session;
  canvas: Canvas;
  showDialog: ShowDialog;
  collaboration: Pick<Collaboration, 'session'>;
  localBoards: LocalBoards;
  teamBoards: Pick<TeamBoards, 'open' | 'hasPending' | 'putAside'>;
  calls: Pick<Calls, 'refuse'>;
  assistant: Pick<AssistantService, 'isBusy'>;
};

/**
 * Sets up `account` first, since handlers below lead to it. `localBoards` and `teamBoards` are
 * what `answerBoardRequests` returns, so that has to run before this.
 */
export function answerAccountRequests(parts: Parts): CloudAccount {
  const { host, app, setting, session, canvas, showDialog, collaboration, localBoards, teamBoards, calls, assistant } =
    parts;
  const account = setupCloudAccount({
    host,
    session,
    cloudFetch: setting.cloudFetch,
    address: setting.address,
    background: windowBackground,
    siteScript: readFileSync(join(app, 'platform/home-controls.js'), 'utf8'),
    showDialog,
    getParent: canvas.window,
    onLocal: canvas.sendCommand,
    // The window is looked up when there is something to tell, so none is held on to here.
    onReport: () => canvas.window().tell(boardBridge.onOpenBugReport.channel, null),
    onBoard: teamBoards.open,
    // Rejects with the reason while something still runs. Both plain checks stand before
    // `emptyForSwitch`, so a busy Assistant or a hosted session leaves the canvas untouched.
    async prepareSwitch() {
      if (assistant.isBusy()) throw new Error('Wait for the Assistant request before switching accounts.');
      if (collaboration.session) throw new Error('Leave the hosted session before switching accounts.');
      await emptyForSwitch(setting.profile, canvas, teamBoards.hasPending, () =>
        calls.refuse('Leave your call before switching accounts.'),
      );
    },
  });
  session.onChange(() => canvas.window().tell(boardBridge.onTestUserIdentity.channel, null));
  // After a sign-in has expired, somebody else may be the next. He must not work on in the name of the one before.
  let last = session.accountId();
  // `last` is the account that was signed in most recently, and signing out doesn't clear it. When
  // A signs out, `next` is empty and `last` stays A. If A comes back, both are equal and the board
  // stays. If B comes instead, `before` is A and `next` is B, and a team board that is open is
  // taken away.
  session.onChange(async () => {
    const [before, next] = [await last, await session.accountId()];
    if (next) last = Promise.resolve(next);
    const { team, place } = openBoard();
    // A board without a team stays open whoever signs in.
    if (!next || !before || next === before || !team) return;
    await place?.isKept?.();
    // The same person, whom a service that was restored didn't know any more: nobody else would ever find that board.
    const isSame = (await session.earlierAccounts(next)).includes(before);
    // If putting the board aside fails, the error is only logged and `kept` is empty: the canvas
    // is emptied all the same, but the page isn't told that anything was kept.
    const kept = isSame && (await teamBoards.putAside().catch(console.error));
    await emptyCanvas(setting.profile, canvas.window);
    if (kept) canvas.sendCommand({ type: 'board-kept', value: kept });
  });

  // Only "create" has an answer. The other modes show their window, and what they return is
  // dropped.
  answer(boardBridge.cloudHome, async (mode) => {
    if (mode === 'create') return account.create();
    await (mode === 'people' ? account.people() : account());
    return undefined;
  });
  answer(boardBridge.profile, account.profile);
  answer(boardBridge.uncover, account.uncoverBoard);
  answer(boardBridge.openLinkedBoard, (id) => {
    // The type doesn't bind the page at run time, so the form is checked here: exactly 36 letters,
    // digits, underscores or hyphens, which the text of a UUID fits.
    if (!/^[\w-]{36}$/.test(String(id))) throw new Error('Unavailable.');
    return account.openBoard(id);
  });
  answer(
    boardBridge.boardLink,
    async () => `${await publicAddress(session.api, setting.address.origin)}/boards/${openBoard().team?.id}`,
  );
  answer(boardBridge.boardAccess, () => {
    const { team } = openBoard();
    // This also refuses when no team board is open, as `team` is then missing.
    if (team?.access !== 'owner') throw new Error('Only the board creator can manage access.');
    return account.access(team.id);
  });
  answerActions(boardBridge.accountProfile, {
    get: () => ask(session.api, accountRoutes.profile, {}),
    save: (fields) => ask(session.api, accountRoutes.changeProfile, { body: fields }),
  });

  answer(homeBridge.localBoards, async (action, id) => {
    // Without a window this is an empty text, which matches neither name below, so `showsBoards`
    // alone decides.
    const shown = account.getWindow()?.shown() ?? '';
    // The loading page has them once it says that Home can't be reached.
    if (shown !== 'home' && shown !== 'loading' && !account.showsBoards())
      throw new Error('Local boards are available only on Home.');
    if (action === 'list') return localBoards.list();
    if (action !== 'open') throw new Error('Choose a local board.');
    const board = await localBoards.open(String(id));
    // The user kept the board that is open, so Home stays as well.
    if (!board) return false;
    // The canvas gets the board before Home is closed, and a failure to open it has ended the
    // request by now, with Home still there.
    canvas.sendCommand({ type: 'cloud-board', value: board });
    await account.close();
    return true;
  });
  return account;
}
