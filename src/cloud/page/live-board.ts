// The live team board on this page. What is done here goes to the core as lists of changes, and what others did comes
// back; it waits until nobody drags or types, so that nothing ever moves under somebody's hands.

import { sceneAccess, setAccess, uploads } from '../../canvas/page/board/access.ts';
import { busy } from '../../canvas/page/board/busy.ts';
import { cameraMoved, cameraToKeep, moveCamera } from '../../canvas/page/board/camera.ts';
import {
  boardChanged,
  boardMarked,
  dirty,
  markSaved,
  markUnsaved,
  receive,
  standing,
} from '../../canvas/page/board/edits.ts';
import { boardLeaves, thisBoard } from '../../canvas/page/board/scene.ts';
import { type LiveArrival, liveLoaded } from '../../canvas/page/commands/load.ts';
import { beforeSaving } from '../../canvas/page/commands/settle.ts';
import { downloads, updateMedia } from '../../canvas/page/kinds/awaited.ts';
import { notices, noticesChanged } from '../../canvas/page/panels/status.ts';
import type { Shared } from '../../model/changes.ts';
import type { Camera } from '../../model/scene.ts';
import { withRecordsOf } from '../../model/shared.ts';
import { uid } from '../../page/ids.ts';
import { call } from '../../page/results.ts';
import { keep, keptFields } from '../../page/storage.ts';
import { toast } from '../../page/toast.ts';
import { heard, type Live, type LiveEvent, merged, opened, type Sent, unsent } from '../live.ts';

type Snapshot = (LiveEvent & { type: 'snapshot' })['value'];

/** The open live board; none on other boards. */
let boardId: string | undefined;
let live: Live;
/** Why the service isn't heard at the moment. */
let offline: string | undefined;
/** Lists that the core hasn't answered yet. */
const flights = new Set<Promise<void>>();
/** The key of the views of team boards, by their ids. */
const views = 'team-board-views';
/** With these the service says no for good. */
const final = [401, 403, 404];
/** In milliseconds. */
const patience = 100;
let timer = 0;

/** `arrived`: the board that is there already. */
export function installLiveBoard(arrived?: LiveArrival): void {
  const begin = ({ id, revision, scene }: LiveArrival): void => {
    boardId = id;
    live = opened(withRecordsOf(standing(), scene), revision);
    const view = keptFields(views)[id] as Camera | undefined;
    if (view?.z) moveCamera(view);
    void askForNews();
    syncCloud();
  };
  liveLoaded.hear(begin);
  // Everybody looks where they like, and goes on there the next time.
  const keepView = (): void => {
    if (boardId) keep(views, JSON.stringify({ ...keptFields(views), [boardId]: cameraToKeep() }));
  };
  let viewTimer = 0;
  cameraMoved.hear(() => {
    clearTimeout(viewTimer);
    if (boardId) viewTimer = window.setTimeout(keepView, 500);
  });
  boardLeaves.hear(() => {
    clearTimeout(viewTimer);
    keepView();
    boardId = undefined;
    clearTimeout(timer);
    timer = 0;
    flights.clear();
    setOffline();
  });
  boardChanged.hear(({ by, before, after }) => {
    if (!boardId || by !== 'undo') return;
    // An undo goes by itself: it takes back nothing that others have changed since.
    send(before);
    send(after, true);
  });
  let isDue = false;
  boardMarked.hear(() => {
    if (!boardId || isDue) return;
    isDue = true;
    queueMicrotask(() => {
      isDue = false;
      syncCloud();
    });
  });
  beforeSaving.add(async () => {
    syncCloud();
    await Promise.all(flights);
  });
  downloads.add(async (assetId) => {
    if (boardId) updateMedia(await call(board.canvasMedia({ boardId, action: 'retry', assetId })));
  });
  notices.add(() =>
    offline === undefined
      ? undefined
      : { mark: 'Live sync paused', text: 'Live sync paused · changes kept locally', reason: offline },
  );
  // Then the core has all that there is to lose.
  Object.assign(globalThis, { isHandedOver: () => !!boardId && unsent(live, standing(), '') === live });
  board.onCanvasLive(hear);
  if (arrived) begin(arrived);
}

/** Sends what the service doesn't know yet of this board. */
export function syncCloud(): void {
  if (boardId) send(standing());
}

function send(next: Shared, isUndo = false): void {
  if (!uploads()) return;
  const before = live;
  live = unsent(live, next, uid(), isUndo);
  if (live === before) return;
  const flight = deliver(live.pending.at(-1)!).finally(() => flights.delete(flight));
  flights.add(flight);
}

async function deliver({ id, changes }: Sent): Promise<void> {
  const isHere = thisBoard();
  try {
    await call(board.canvasLive({ boardId: boardId!, id, changes }));
  } catch (error) {
    if (!isHere()) return;
    const { message } = error as Error;
    // An hour without a network needs no toast for every stroke.
    if (!offline) toast(message, true);
    setOffline(message);
  }
}

function hear({ boardId: id, ...event }: LiveEvent & { boardId: string }): unknown {
  if (id !== boardId) return undefined;
  switch (event.type) {
    case 'snapshot':
      return acceptCloud(event.value);
    case 'status':
      setOffline();
      return takeAccess(event.access);
    case 'error':
      // A board that is gone, or no longer the user's, won't come back by itself.
      if (event.status && final.includes(event.status) && offline !== event.error) toast(event.error, true);
      return setOffline(event.error);
    case 'media':
      return updateMedia(event.assets);
    case 'recovery-error':
      return toast(event.error, true);
  }
}

/** Takes in what the service says of the board. */
export function acceptCloud(news: Snapshot): void {
  if (!boardId) return;
  const next = heard(live, news);
  if (!next) {
    void askForNews();
    return;
  }
  live = next;
  setOffline();
  takeAccess(news.access);
  if (news.assets.length) updateMedia(news.assets);
  join();
}

function join(): void {
  clearTimeout(timer);
  timer = busy() ? window.setTimeout(join, patience) : 0;
  if (timer) return;
  const mine = standing();
  const joined = merged(live, mine);
  live = joined.live;
  if (joined.board !== mine) receive(joined.board);
  syncCloud();
  if (!live.pending.length) markSaved();
  else if (!dirty) markUnsaved();
}

/** Tells the core how far this page has come, and learns what is missing. */
async function askForNews(): Promise<void> {
  const isHere = thisBoard();
  const media = await call(board.canvasMedia({ boardId: boardId!, action: 'status', revision: live.revision }));
  if (isHere()) updateMedia(media);
}

function takeAccess(access: Snapshot['access']): void {
  if (access !== sceneAccess) setAccess(access);
}

function setOffline(reason?: string): void {
  if (offline === reason) return;
  offline = reason;
  noticesChanged.tell();
}
