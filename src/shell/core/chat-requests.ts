// What the windows that show the chat ask of the core.

import type { Canvas } from '../../boards/core/canvas.ts';
import { openBoard } from '../../boards/core/open-board.ts';
import { boardChat } from '../../chat/core/board-chat.ts';
import { type ChatVideo, chatVideo } from '../../chat/core/chat-video.ts';
import { directChat } from '../../chat/core/direct-chat.ts';
import { findGifs, gifPicture } from '../../chat/core/gifs.ts';
import { linkPreviews, preview } from '../../chat/core/link-previews.ts';
import { placeRequests } from '../../chat/core/place-requests.ts';
import type { PlayerFrames } from '../../chat/core/player-frames.ts';
import { windowBackground } from '../../chrome/core/app-theme.ts';
import type { AccountEvents } from '../../cloud/core/account-events.ts';
import type { ServiceAddress } from '../../cloud/core/service-address.ts';
import type { Session } from '../../cloud/core/session.ts';
import { answer, answerActions, answerWindow } from '../../core/answers.ts';
import { publicURL } from '../../core/public-fetch.ts';
import type { Notifications } from '../../people/core/notifications.ts';
import type { Host, HostWindow } from '../../platform/host.ts';
import { boardBridge } from '../board-bridge.ts';
import type { Calls } from './call-requests.ts';
import { chatWindow } from './chat-window.ts';

/**
 * Connects what the chat pages ask with the modules that answer it. The chat of a board and the
 * direct chat share one set of place requests, so both follow the same rule on open boards and
 * report progress to the same windows. Previews are answered apart from them but draw on the same
 * video object. One call sets everything up and returns nothing; from then on the registered
 * handlers do the work.
 */
type Parts = {
  host: Host;
  session: Session;
  events: AccountEvents;
  canvas: Canvas;
  notifications: Notifications;
  calls: Pick<Calls, 'window' | 'boardId' | 'boardOf'>;
  players: PlayerFrames;
  address: Pick<ServiceAddress, 'expected'>;
};

export function answerChatRequests(parts: Parts): void {
  const { host, session, events, canvas, notifications, calls, players, address } = parts;
  const { api } = session;
  events.hear(notifications.heard);
  const { dialogs, clipboard } = host;
  const video = chatVideo(host);
  video.add('gif', gifPicture);
  answer(boardBridge.findGifs, (search) => findGifs(search));
  // A getter, not a window: it answers undefined until the chat has moved out, so it is called
  // anew whenever the window is needed.
  const own = chatWindow({
    host,
    canvas: canvas.window,
    background: windowBackground,
    session,
    players,
    opened: notifications.alsoTell,
  });
  // Looked up afresh for each progress record, as the chat's and the call's windows come and go.
  // `canvas.window()` throws instead of answering undefined while the board has no window yet.
  const windows = (): HostWindow[] => [canvas.window(), own(), calls.window()].filter((window) => window !== undefined);
  answerPreviews(host, video, address);
  const requests = placeRequests({
    ...{ api, events, dialogs, clipboard, video, canvas: canvas.window },
    // Checks places of the kind 'boards' and lets other kinds through. With team board A open and
    // a call on board B, requests for A and B pass and one for C throws.
    demandOpen({ kind, id }) {
      if (kind === 'boards' && openBoard().team?.id !== id && calls.boardId() !== id)
        throw new Error('Open this team board before using its chat.');
    },
    progress(record) {
      for (const window of windows()) window.tell(boardBridge.onChatProgress.channel, record);
    },
  });
  answerActions(
    boardBridge.chat,
    boardChat({ api, events, openBoard, callBoard: calls.boardOf, requests, heard: notifications.heard }),
  );
  answerActions(
    boardBridge.direct,
    directChat({ api, events, canvas: canvas.window, chatWindow: own, requests, notifications }),
  );
}

function answerPreviews(host: Pick<Host, 'openLink'>, video: ChatVideo, address: Parts['address']): void {
  const previews = linkPreviews((url, signal) => preview(url, signal, { video, site: address.expected() }));
  const watched = new WeakSet<HostWindow>();
  answerWindow(boardBridge.chatPreview, async (window, action, data) => {
    // One listener for each window, however many previews it asks for. The weak set doesn't keep
    // closed windows in memory.
    if (!watched.has(window)) window.on('closed', () => previews.cancel(window.id));
    watched.add(window);
    try {
      // The cast checks nothing. Data that is null or undefined throws here, inside the `try`, and
      // ends in the same sentence as a failed preview.
      const { id, url } = data as { id?: string; url?: string };
      if (action === 'cancel') previews.cancel(window.id, id);
      else if (action === 'open') await host.openLink(publicURL(url).href);
      else return await previews.get(window.id, String(id).slice(0, 80), url);
      return undefined;
    } catch (cause) {
      // The page gets one sentence for every failure; what really happened stays in `cause`.
      throw new Error('Preview unavailable. Open the original link.', { cause });
    }
  });
}
