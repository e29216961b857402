// What the chat hears: news of its conversation, of all others, and of another member having signed in.

import { isolated } from '../../../model/isolated.ts';
import { call } from '../../../page/results.ts';
import { profileChanged, writers } from '../../../people/page/profile.ts';
import type { ChatEvent } from '../../requests.ts';
import { askPlace } from '../ask-chat.ts';
import { clearDrafts } from '../composer/drafts.ts';
import { clearOutgoing } from '../composer/outgoing.ts';
import { heardProgress } from '../composer/uploads.ts';
import { forgetEmoji } from '../emoji/text.ts';
import { conversations, heardInbox, inboxChanged, memberChanged, readInbox } from '../inbox.ts';
import { places } from '../messages/feed.ts';
import { forgetPreviews } from '../messages/image-preview.ts';
import { forgetPages, refresh } from '../messages/loaded.ts';
import { forgetMarks } from '../messages/seen.ts';
import {
  canvasBoard,
  context,
  contextChanged,
  conversationWanted,
  isOpen,
  loadMembers,
  me,
  place,
  setContext,
  showStatus,
  status,
} from '../state.ts';
import { installNotified } from './notified.ts';
import { closeBoardChat, feed } from './panel.ts';

/** In milliseconds: several events in a row are one reason to look. */
const together = 80;
const typesFor = 6000;

export function installChatEvents(): void {
  installNotified();
  let timer = 0;
  let typing = 0;
  /** One that may stand further up. */
  let isEdit = false;
  let typist = { id: '', text: '' };
  const stopTyping = (): void => {
    if (status.text === typist.text) showStatus('');
  };

  const hear = (event: ChatEvent): void => {
    if (event.boardId !== context?.id) return;
    if (event.type === 'messages' || event.type === 'connected') {
      isEdit ||= event.type === 'messages' && !event.messageId;
      // Later ones don't put it off: there may be no end to them.
      if (!timer)
        timer = window.setTimeout(() => {
          timer = 0;
          if (isOpen()) void refresh();
          if (isOpen() && isEdit) feed()?.renew();
          isEdit = false;
        }, together);
      if ('senderId' in event && event.senderId === typist.id) stopTyping();
    }
    // Others may have come while nothing was heard.
    if (event.type === 'members' || event.type === 'connected') void loadMembers();
    // What went wrong stays to be read.
    if (event.type === 'typing' && event.userId !== me && isOpen() && !status.isError) {
      typist = { id: event.userId, text: `${isolated(event.name)} is typing…` };
      showStatus(typist.text);
      clearTimeout(typing);
      typing = window.setTimeout(stopTyping, typesFor);
    }
  };
  board.onChatEvent((event) => !context?.kind && hear(event));
  board.onChatProgress(heardProgress);
  if ('direct' in board) {
    board.onDirectEvent((event) => {
      if (event.type === 'open') conversationWanted.tell(event.conversation);
      else if (context?.kind) hear(event);
    });
    board.onDirectInbox(heardInbox);
    writers.add(writeTo);
  }
  profileChanged.hear(() => void loadMembers());
  // Who comes back to the window has read what stands there.
  addEventListener('focus', () => context?.kind && isOpen() && void refresh());

  // On the canvas, whoever shows the others on the board listens to it, too, as long as it is open.
  const listens = (kind: unknown): boolean => !!kind || place !== 'board';
  contextChanged.hear((before) => {
    if (before && listens(before.kind)) askPlace('unsubscribe', before).catch(() => {});
    if (context) askPlace('subscribe', context).catch(() => {});
  });
  // Somebody may have named the group that is shown.
  inboxChanged.hear(() => {
    const entry = context?.kind && conversations.find(({ id }) => id === context?.id);
    if (entry && entry.name !== context?.name) setContext(entry);
  });
  memberChanged.hear(() => {
    clearDrafts();
    clearOutgoing();
    forgetPages();
    forgetMarks();
    forgetPreviews();
    forgetEmoji();
    places.clear();
    if (!context?.kind) return;
    if (place === 'board') closeBoardChat(true);
    setContext(canvasBoard);
  });
}

/** The way to the conversation with somebody, which begins with this if there is none. */
async function writeTo(id: string): Promise<() => void> {
  const { conversation } = await call(board.direct('create', { users: [id], name: '' }));
  // The chat's own window is told of it by what is known here.
  await readInbox();
  const found = conversations.find((each) => each.id === conversation.id);
  return () => conversationWanted.tell(found ?? { ...conversation, kind: 'direct', name: '' });
}
