// The inbox as the online service has it. It is read with every new message, so the pictures of its people come only when
// they have changed.

import type { Api } from '../../cloud/core/api.ts';
import { ask } from '../../cloud/core/ask.ts';
import type { Conversation } from '../conversations.ts';
import { conversationRoutes } from '../routes.ts';

type Inbox = { me: string; conversations: Conversation[]; online: string[] };

export function inboxReader(api: Api): () => Promise<Inbox> {
  let mark = '';
  let pictures = new Map<string, string>();
  return async () => {
    const query = { pictures: mark };
    const known = pictures;
    const answer = await ask(api, conversationRoutes.inbox, { query });
    const { me, conversations, online } = answer;
    if (answer.pictures !== query.pictures) {
      mark = answer.pictures;
      pictures = new Map(conversations.flatMap(({ members }) => members.map(({ id, avatar }) => [id, avatar])));
      return { me, conversations, online };
    }
    const withPictures = (conversation: Conversation): Conversation => ({
      ...conversation,
      members: conversation.members.map((member) => ({ ...member, avatar: known.get(member.id) ?? '' })),
    });
    return { me, conversations: conversations.map(withPictures), online };
  };
}
