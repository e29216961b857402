// Every service of the core, started in a fixed order, and then the one window of the board; whoever needs something
// that starts later is given the way to ask for it.

import { totalmem } from 'node:os';
import { join, resolve } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { assistantService } from '../../assistant/core/assistant.ts';
import { earlierPanel } from '../../assistant/legacy/core/panel.ts';
import type { Canvas } from '../../boards/core/canvas.ts';
import { inBackground } from '../../boards/core/in-background.ts';
import { keepAutosave } from '../../boards/core/last-copy.ts';
import { openBoard } from '../../boards/core/open-board.ts';
import { playerFrames } from '../../chat/core/player-frames.ts';
import { setup as setUpTheme, windowBackground } from '../../chrome/core/app-theme.ts';
import { messageBoxes } from '../../chrome/core/message-box.ts';
import { accountEvents } from '../../cloud/core/account-events.ts';
import { createCloudFetch } from '../../cloud/core/cloud-fetch.ts';
import { waitingQuestion } from '../../cloud/core/recovery-question.ts';
import { serviceAddress } from '../../cloud/core/service-address.ts';
import { accountSession } from '../../cloud/core/session.ts';
import { watchUsage } from '../../cloud/core/usage-alerts.ts';
import { answer, answerActions, answerPage } from '../../core/answers.ts';
import { Collaboration } from '../../hosting/core/collaboration.ts';
import { localHost } from '../../hosting/core/local-host.ts';
import { unseenReader } from '../../media/core/unseen-reader.ts';
import { notificationService } from '../../people/core/notifications.ts';
import { type Chromium, hostOn } from '../../platform/chromium.ts';
import type { FrameNavigation } from '../../platform/host.ts';
import { network } from '../../platform/network.ts';
import { takeOwnLinks } from '../../platform/own-links.ts';
import type { Watched } from '../../platform/surfaces.ts';
import { reportActions } from '../../reports/core/reports.ts';
import { ownBuild as app } from '../../service/own-build.ts';
import { mayLoadWidget, setup as setUpWidgets } from '../../widgets/core/widgets.ts';
import { boardBridge } from '../board-bridge.ts';
import { answerAccountRequests } from './account-requests.ts';
import { answerBoardRequests } from './board-requests.ts';
import { answerCallRequests } from './call-requests.ts';
import { canvasWindow } from './canvas-window.ts';
import { answerChatRequests } from './chat-requests.ts';
import { removeUploadedImports } from './profile.ts';
import { answerReviewRequests } from './review-requests.ts';
import { answerTestUserRequests } from './test-user-requests.ts';
import { answerUpdateRequests } from './update-requests.ts';

/**
 * `isSingle` tells that no other application works on this profile. `finish` resolves when the online service has been
 * told all that it has to know at the end.
 */
export async function startServices(
  launched: Watched,
  isSingle: boolean,
): Promise<{ host: Chromium; canvas: Canvas; finish(): Promise<unknown> }> {
  // Whatever asks other computers finds the proxy by itself.
  globalThis.fetch = network.fetch;
  const { profile } = launched;
  const board = {
    ...launched.first,
    title: 'Quillfen',
    size: { w: 1360, h: 900 },
    least: { w: 720, h: 560 },
    background: windowBackground(),
    mayShow: (frame: FrameNavigation) => mayLoadWidget(frame) || assistant.allowsFrame(frame.address) || players(frame),
    bridge: { name: 'board', members: boardBridge },
  };
  const host = hostOn(launched, { app, first: board, answer: answerPage });
  const showDialog = messageBoxes(host);
  const unsent = (): string[] => [...collaboration.unsent(), ...boards.teamBoards.hanging()];
  const canvas = canvasWindow(host, board, showDialog, profile, unsent);
  // Whoever logs out is not asked anything. What the page hands over in time is saved before this process ends.
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const)
    process.once(signal, () => void canvas.leave().then(host.quit));
  // Its windows can neither be closed nor asked any more, but the board's page still hands over what it has.
  void launched.browser.devtools.cut.then(() => canvas.leave(20_000)).then(launched.browser.close);

  const widgets = setUpWidgets(host, profile);
  answerActions(boardBridge.widgets, widgets.actions);
  await removeUploadedImports(join(profile, 'media-cache'));
  const setting = {
    profile,
    secrets: host.secrets,
    cloudFetch: createCloudFetch(fetch),
    address: serviceAddress(app, profile),
  };
  const players = playerFrames(() => setting.address.expected());
  const session = accountSession(setting);
  const collaboration = new Collaboration({
    ...{ profile, secrets: host.secrets, localHost: localHost(app, profile) },
    emit: (event) => canvas.window().tell(boardBridge.onCollaboration.channel, event),
    askWhoWaits: (heard) =>
      waitingQuestion(() => host.focused() ?? canvas.window(), showDialog)('The host of this board', heard),
  });
  const notifications = notificationService({
    ...{ host, profile, session, canvas, openBoard },
    showBoard(id) {
      if (collaboration.session) throw new Error('Leave the hosted board before opening a notification.');
      return account.openBoard(id);
    },
    ring: () => canvas.window().tell(boardBridge.onDing.channel, null),
    boardsChanged: () => void account.readBoards().catch(() => {}),
  });
  answerActions(boardBridge.notifications, notifications.actions);
  const read = unseenReader(host);
  const boards = answerBoardRequests(host, profile, canvas, showDialog, session, collaboration, app, read);
  const events = accountEvents(session);
  const calls = answerCallRequests({ host, session, events, canvas, notifications, players });
  answerChatRequests({ host, session, events, canvas, notifications, calls, players, address: setting.address });
  const assistant = assistantService({
    ...{ host, app, profile, session, events },
    getWindow: canvas.window,
    read,
    earlier: earlierPanel,
  });
  const account = answerAccountRequests({
    ...{ host, app, setting, session, canvas, showDialog, collaboration, calls, assistant },
    ...boards,
  });
  answerUpdateRequests({
    ...{ host, app, profile, canvas, account, showDialog },
    isHosting: () => !!collaboration.session,
    isCalling: calls.isBusy,
    isSyncing: boards.teamBoards.hasPending,
  });
  const testUsers = answerTestUserRequests({
    ...{ host, app, profile, address: setting.address, session, canvas },
    showBoard: boards.teamBoards.open,
    hasPending: boards.teamBoards.hasPending,
  });
  answerActions(
    boardBridge.bugReport,
    reportActions({ api: session.api, dialogs: host.dialogs, canvas: canvas.window }),
  );
  answerReviewRequests({ host, setting, session, canvas, stills: boards.stills });
  answer(boardBridge.memory, async () => ({ bytes: await host.memory(), total: totalmem() }));
  await setUpTheme(host, profile);

  const started = Date.now();
  const window = await canvas.create();
  window.on('crashed', () => {
    // The page that comes next knows of no session.
    collaboration.leave();
    void boards.comeBack();
  });
  widgets.attach(window);
  // Until the first picture is there, the browser needs the computer for itself. No autosave gets ahead of this: it would
  // first do the same.
  const files = [join(profile, 'My boards/any')];
  const begin = () => inBackground(files, 'begin', profile, isSingle ? started : undefined);
  void window.loaded.then(() => wait(400)).then(() => keepAutosave(profile, begin));
  void window.loaded.then(() => collaboration.revive());
  void window.loaded.then(notifications.start);
  void window.loaded.then(testUsers.started);
  // A test profile is nobody's workspace.
  if (!process.env['PELLITON_TEST_PROFILE'])
    watchUsage({ profile, api: session.api, tell: (text) => window.tell(boardBridge.onUsageAlert.channel, text) });
  // Once the board is there and the computer has time.
  void window.loaded
    .then(() => wait(2000))
    .then(events.start)
    .then(() => wait(1000))
    .then(account.prepare)
    .then(boards.teamBoards.finishAll)
    .catch(() => {});
  if (!process.env['PELLITON_TEST_PROFILE'])
    void window.loaded
      .then(() => wait(5000))
      .then(() => takeOwnLinks(app, resolve(process.argv[1]!)))
      .catch(console.error);
  return {
    host,
    canvas,
    finish: () => Promise.all([calls.left(), assistant.close(), collaboration.leave() && collaboration.left]),
  };
}
