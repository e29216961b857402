// What pages ask of a board and of a conversation alike: messages, reactions, files.

import type { Api } from '../../cloud/core/api.ts';
import { ask } from '../../cloud/core/ask.ts';
import { chatRoutes } from '../../cloud/routes.ts';
import { type Fields, isText } from '../../model/reading.ts';
import type { HostWindow } from '../../platform/host.ts';
import type { PlaceActions } from '../requests.ts';

/** Where a request belongs, and what may differ between boards and conversations. */
export type Place = {
  kind: 'boards' | 'conversations';
  id: string;
  window: HostWindow;
};

/** Members and profiles are asked for in other ways on boards than in conversations. */
type Shared = Exclude<keyof PlaceActions, 'subscribe' | 'unsubscribe' | 'members' | 'profile' | 'profile-save'>;
export type PlaceRequests = { [Name in Shared]: (place: Place, data: Fields) => Promise<PlaceActions[Name][1]> };

/** The id of something in the service, or the sentence. */
export function idOf(value: unknown, sentence: string): string {
  if (!isText(value) || !/^[\w-]{36}$/.test(value)) throw new Error(sentence);
  return value;
}

export function placeRequests({ api }: { api: Api }): Partial<PlaceRequests> {
  return {
    list: ({ kind, id }, { thread, before }) =>
      ask(api, chatRoutes.messages, {
        ...{ kind, place: id },
        query: { thread: isText(thread) ? thread : undefined, before: before == null ? undefined : String(before) },
      }),
    send: ({ kind, id }, { id: message, text, parentId, files, gif, mentions }) => {
      const body = { id: message, text, parentId, files, gif, ...(kind === 'boards' && { mentions }) };
      return ask(api, chatRoutes.send, { kind, place: id, body: body as never });
    },
    edit: async ({ kind, id }, { id: message, text }) =>
      ask(api, chatRoutes.edit, {
        ...{ kind, place: id, message: idOf(message, 'Invalid message.') },
        body: { text: text as string },
      }),
    delete: async ({ kind, id }, { id: message }) =>
      ask(api, chatRoutes.remove, { kind, place: id, message: idOf(message, 'Invalid message.') }),
    reaction: ({ kind, id }, { id: message, emoji, remove }) =>
      ask(api, chatRoutes.react, {
        ...{ kind, place: id, message: String(message) },
        body: { emoji: emoji as string, remove: !!remove },
      }),
    typing: ({ kind, id }) => ask(api, chatRoutes.typing, { kind, place: id }),
    'giphy-config': ({ kind, id }) => ask(api, chatRoutes.gifKey, { kind, place: id }),
    'giphy-connect': ({ kind, id }, { key }) =>
      ask(api, chatRoutes.setGifKey, { kind, place: id, body: { key: key as string } }),
  };
}
