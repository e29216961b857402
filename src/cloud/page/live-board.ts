// The live team board on this page: the way from there to the core, and what the page shows of the connection.

import { sceneAccess, setAccess, uploads } from '../../canvas/page/board/access.ts';
import { cameraMoved, cameraToKeep, moveCamera } from '../../canvas/page/board/camera.ts';
import { dirty, markSaved, markUnsaved } from '../../canvas/page/board/edits.ts';
import { boardLeaves, thisBoard } from '../../canvas/page/board/scene.ts';
import { type LiveArrival, liveLoaded } from '../../canvas/page/commands/load.ts';
import { beforeSaving } from '../../canvas/page/commands/settle.ts';
import { downloads, updateMedia } from '../../canvas/page/kinds/awaited.ts';
import { notices, noticesChanged } from '../../canvas/page/panels/status.ts';
import type { Camera } from '../../model/scene.ts';
import { call, run } from '../../page/results.ts';
import { keep, keptFields } from '../../page/storage.ts';
import { toast } from '../../page/toast.ts';
import type { LiveEvent, Sent } from '../live.ts';
import type { Access } from '../routes.ts';
import { type InStep, keepInStep, type Way } from './in-step.ts';
import { setPaused } from './paused.ts';

type Snapshot = (LiveEvent & { type: 'snapshot' })['value'];

/** The current live board; none on other boards. */
let current: { readonly id: string; readonly edits: InStep } | undefined;
/** What the service lets the member do here. To lose a right, he first ends what he is dragging or typing. */
let granted: Access | undefined;
/** Why the service isn't heard at the moment. */
let offline: string | undefined;
/** Somebody has to sign in before it is heard again. */
let isSignedOut = false;
/** The key of the views of team boards, by their ids. */
const views = 'team-board-views';
/** With these the service says no for good. */
const final = [401, 403, 404];
const whereItGoes =
  'What you change now stays here: open another board, then choose “Recover an unsaved board…” under More.';

const way: Way = {
  isOpen: uploads,
  deliver,
  joined({ isTold }) {
    if (isTold) markSaved();
    else if (!dirty) markUnsaved();
    // What he has just ended is on its way, so that the core keeps it.
    if (granted === 'viewer' && uploads()) setAccess(granted);
  },
};

/** `arrived`: the board that is there already. */
export function installLiveBoard(arrived?: LiveArrival): void {
  const begin = ({ id, revision, scene }: LiveArrival): void => {
    current = { id, edits: keepInStep(scene, revision, way) };
    const view = keptFields(views)[id] as Camera | undefined;
    if (view?.z) moveCamera(view);
    void askForNews(current);
    syncCloud();
  };
  liveLoaded.hear(begin);
  // Everybody looks where they like, and goes on there the next time.
  const keepView = (): void => {
    if (current) keep(views, JSON.stringify({ ...keptFields(views), [current.id]: cameraToKeep() }));
  };
  let viewTimer = 0;
  cameraMoved.hear(() => {
    clearTimeout(viewTimer);
    if (current) viewTimer = window.setTimeout(keepView, 500);
  });
  boardLeaves.hear(() => {
    clearTimeout(viewTimer);
    keepView();
    current?.edits.stop();
    current = granted = undefined;
    setOffline();
  });
  beforeSaving.add(async () => {
    syncCloud();
    await current?.edits.delivered();
  });
  downloads.add({
    async retry(assetId) {
      if (current) updateMedia(await call(board.canvasMedia({ boardId: current.id, action: 'retry', assetId })));
    },
    look: (assetIds) => current && board.canvasMedia({ boardId: current.id, action: 'look', assetIds }),
  });
  notices.add(() =>
    offline === undefined
      ? undefined
      : {
          mark: isSignedOut ? 'Signed out · sign in on Home' : 'Live sync paused',
          text: 'Live sync paused · changes kept locally',
          reason: offline,
        },
  );
  board.onHandedOver(() => !!current?.edits.isHandedOver());
  board.onCanvasLive(hear);
  if (arrived) begin(arrived);
}

/** Sends what the service doesn't know yet of this board. */
function syncCloud(): void {
  current?.edits.sync();
}

async function deliver({ id, changes }: Sent): Promise<void> {
  const isHere = thisBoard();
  try {
    await call(board.canvasLive({ boardId: current!.id, id, changes }));
  } catch (error) {
    if (!isHere()) return;
    const { message, status } = error as Error & { status?: number };
    // An hour without a network needs no toast for every stroke.
    if (!offline) complain(message, status);
    // Whoever may only look now still sees what others do.
    setOffline(granted === 'viewer' ? undefined : message, status);
  }
}

function hear({ boardId: id, ...event }: LiveEvent & { boardId: string }): unknown {
  if (id !== current?.id) return undefined;
  switch (event.type) {
    case 'snapshot':
      return acceptCloud(event.value);
    case 'status':
      setOffline();
      return takeAccess(event.access);
    case 'error':
      // A board that is gone, or no longer the user's, won't come back by itself.
      if (event.status && final.includes(event.status) && offline !== event.error)
        complain(event.status === 404 && uploads() ? `${event.error} ${whereItGoes}` : event.error, event.status);
      return setOffline(event.error, event.status);
    case 'media':
      return updateMedia(event.assets);
    case 'recovery-error':
      return toast(event.error, true);
  }
}

/** Takes in what the service says of the board. */
function acceptCloud(news: Snapshot): void {
  if (!current) return;
  if (!current.edits.hear(news)) {
    void askForNews(current);
    return;
  }
  setOffline();
  takeAccess(news.access);
  if (news.assets.length) updateMedia(news.assets);
  current.edits.join();
}

/** Tells the core how far this page has come, and learns what is missing. */
async function askForNews({ id, edits }: NonNullable<typeof current>): Promise<void> {
  const isHere = thisBoard();
  const media = await call(board.canvasMedia({ boardId: id, action: 'status', revision: edits.revision() }));
  if (isHere()) updateMedia(media);
}

function takeAccess(access: Access): void {
  granted = access;
  if (access === 'viewer' && uploads()) current?.edits.join();
  else if (access !== sceneAccess) setAccess(access);
}

const complain = (message: string, status?: number): void =>
  toast(message, true, status === 401 ? { label: 'Sign in', go: run(() => call(board.cloudHome())) } : undefined);

function setOffline(reason?: string, status?: number): void {
  if (offline === reason) return;
  offline = reason;
  isSignedOut = status === 401;
  noticesChanged.tell();
  setPaused(reason !== undefined);
}
