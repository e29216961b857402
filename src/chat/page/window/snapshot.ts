// Handing the chat over to another window, and taking it from there: in mid-sentence, with the video that plays.

import type { ChatSnapshot, PlayingVideo } from '../../snapshot.ts';
import { allDrafts, type Drafts, putDrafts } from '../composer/drafts.ts';
import { allOutgoing, isAnyInFlight, type LocalMessage, putOutgoing } from '../composer/outgoing.ts';
import { isAnyUploading } from '../composer/uploads.ts';
import { conversations, heardInbox, inboxMember, online } from '../inbox.ts';
import { places } from '../messages/feed.ts';
import type { ListPlace } from '../messages/follow.ts';
import { main, putPages, remembered, root, thread } from '../messages/loaded.ts';
import { isListOpen, navigate, query } from '../navigation/navigation.ts';
import { closeBoardChat, composer, feed, openPanel, panelElement, setChatBoard } from '../panel/panel.ts';
import { canvasBoard, context, setContext, setThread, threadId } from '../state.ts';

/** What is on its way to the service would be lost on the way to another window. */
export const isSteady = (): boolean => !isAnyUploading() && !isAnyInFlight();

export function chatSnapshot(): ChatSnapshot {
  feed()?.keepPlace();
  const pages = new Map(remembered);
  if (context) pages.set(context.id, main);
  return {
    context,
    canvasBoard,
    member: inboxMember,
    conversations: [...conversations],
    online: [...online],
    pages: [...pages],
    thread: threadId && root ? { root, page: thread } : undefined,
    drafts: allDrafts(),
    outgoing: allOutgoing(),
    places: [...places],
    navigation: { isListOpen, query },
    selection: composer()?.selection(),
    media: [...(panelElement()?.querySelectorAll<HTMLVideoElement>('video[data-file]') ?? [])].map(playing),
  };
}

const playing = (video: HTMLVideoElement): PlayingVideo => ({
  file: video.dataset['file']!,
  time: video.currentTime || 0,
  isPlaying: !video.paused,
  volume: video.volume,
  isMuted: video.muted,
});

/** What belongs to another member is left alone. */
export function restoreChatWindow(snapshot: ChatSnapshot | null): void {
  if (!snapshot || (inboxMember && snapshot.member && snapshot.member !== inboxMember)) return;
  closeBoardChat(true);
  if (snapshot.member) heardInbox({ ...snapshot, me: snapshot.member });
  putDrafts(snapshot.drafts as Drafts);
  putOutgoing(snapshot.outgoing as LocalMessage[]);
  for (const [id, place] of snapshot.places as [string, ListPlace][]) places.set(id, place);
  for (const [id, page] of snapshot.pages) remembered.set(id, page);
  setChatBoard(snapshot.canvasBoard);
  setContext(snapshot.context?.kind ? snapshot.context : canvasBoard);
  if (!context) return;
  const page = remembered.get(context.id);
  if (page) putPages({ main: page });
  if (snapshot.thread && snapshot.context?.id === context.id) {
    const { root, page: replies } = snapshot.thread;
    setThread(root.id);
    putPages({ thread: replies, root });
  }
  navigate(snapshot.navigation);
  openPanel({ isInstant: true });
  if (snapshot.selection) composer()?.select(snapshot.selection);
  for (const video of snapshot.media) resume(video);
}

function resume({ file, time, isPlaying, volume, isMuted }: PlayingVideo): void {
  if (!isPlaying && !time) return;
  const video = panelElement()?.querySelector<HTMLVideoElement>(`video[data-file="${CSS.escape(file)}"]`);
  if (!video) return;
  const begin = (): void => {
    video.currentTime = time;
    if (isPlaying) video.play().catch(() => {});
  };
  video.volume = volume;
  video.muted = isMuted;
  if (video.readyState) begin();
  else video.addEventListener('loadedmetadata', begin, { once: true });
}
