// Handing the chat over to another window, and taking it from there: in mid-sentence, with the video that plays.

import { hearAll } from '../../../page/announcement.ts';
import type { ListPlace } from '../../../page/follow-end.ts';
import type { ChatSnapshot, PlayingVideo, Unsent } from '../../snapshot.ts';
import { addDrafts, allDrafts, type Drafts } from '../composer/drafts.ts';
import { addOutgoing, allOutgoing, isAnyInFlight, type LocalMessage } from '../composer/outgoing.ts';
import { isAnyUploading } from '../composer/uploads.ts';
import { conversations, heardInbox, inboxMember, online } from '../inbox.ts';
import { places } from '../messages/feed.ts';
import { main, putPages, remembered, root, thread } from '../messages/loaded.ts';
import { isListOpen, navigate, query } from '../navigation/navigation.ts';
import { closeBoardChat, composer, feed, openPanel, panelElement, setChatBoard } from '../panel/panel.ts';
import { canvasBoard, context, me, setContext, setThread, threadId } from '../state.ts';

/** What is on its way to the service would be lost on the way to another window. */
export const isSteady = (): boolean => !isAnyUploading() && !isAnyInFlight();

/** What would be lost with this window. */
export const unsent = (): Unsent => ({
  member: inboxMember ?? me ?? null,
  drafts: allDrafts(),
  outgoing: allOutgoing(),
});

const isOthers = ({ member }: Unsent): boolean => !!inboxMember && !!member && member !== inboxMember;

/** Puts it beside what has been written here. */
export function takeUnsent(unsent: Unsent): void {
  if (isOthers(unsent)) return;
  addDrafts(unsent.drafts as Drafts);
  addOutgoing(unsent.outgoing as LocalMessage[]);
}

export function chatSnapshot(): ChatSnapshot {
  feed()?.keepPlace();
  const pages = new Map(remembered);
  if (context) pages.set(context.id, main);
  return {
    ...unsent(),
    context,
    canvasBoard,
    conversations: [...conversations],
    online: [...online],
    pages: [...pages],
    thread: threadId && root ? { root, page: thread } : undefined,
    places: [...places],
    navigation: { isListOpen, query },
    selection: composer()?.selection(),
    media: [...(panelElement()?.querySelectorAll<HTMLVideoElement>('video[data-file]') ?? [])].map(playing),
  };
}

/** Hands on what there is soon after each change: the window may end without a word, or before a message has gone. */
export function keepCurrent(changes: Parameters<typeof hearAll>[0], pause: number, keep: () => void): void {
  let timer = 0;
  hearAll(changes, () => {
    if (timer) return;
    timer = window.setTimeout(() => {
      timer = 0;
      keep();
    }, pause);
  });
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
  if (!snapshot || isOthers(snapshot)) return;
  closeBoardChat(true);
  if (snapshot.member) heardInbox({ ...snapshot, me: snapshot.member });
  takeUnsent(snapshot);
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
