// What the windows that show the chat ask of the core.

import { openBoard } from '../../boards/core/open-board.ts';
import { boardChat } from '../../chat/core/board-chat.ts';
import { directChat } from '../../chat/core/direct-chat.ts';
import { placeRequests } from '../../chat/core/place-requests.ts';
import { accountEvents } from '../../cloud/core/account-events.ts';
import type { Session } from '../../cloud/core/session.ts';
import type { Notifications } from '../../people/core/notifications.ts';
import { boardBridge } from '../board-bridge.ts';
import { answerWindow } from './answers.ts';
import type { Canvas } from './canvas-window.ts';

type Parts = { session: Session; canvas: Canvas; notifications: Notifications };

/** `start` begins to ask the online service. */
export function answerChatRequests({ session, canvas, notifications }: Parts): { start(): void } {
  const { api } = session;
  const events = accountEvents(session);
  const requests = placeRequests({ api });
  answerWindow(boardBridge.chat, boardChat({ api, events, openBoard, requests, heard: notifications.heard }));
  answerWindow(boardBridge.direct, directChat({ api, events, canvas: canvas.window, requests, notifications }));
  return { start: events.start };
}
