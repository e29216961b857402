// What pages ask of a board and of a conversation alike: messages, reactions, files.

import { createWriteStream } from 'node:fs';
import { basename, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import type { Api, ApiOptions } from '../../cloud/core/api.ts';
import { ask, askBytes } from '../../cloud/core/ask.ts';
import { steadyFile } from '../../cloud/core/whole-file.ts';
import { saveWhole } from '../../core/unfinished.ts';
import { downloadsFolder } from '../../core/user-folders.ts';
import { type Fields, isList, isText } from '../../model/reading.ts';
import type { Clipboard, Dialogs, HostWindow } from '../../platform/host.ts';
import type { NewMessage } from '../messages.ts';
import type { ChatProgress, PlaceActions } from '../requests.ts';
import { chatRoutes } from '../routes.ts';
import { attachFiles } from './attaching.ts';
import { pastedUpload, preview } from './chat-images.ts';
import { type ChatVideo, stretchOf } from './chat-video.ts';
import { inOrder } from './in-order.ts';

/** Where a request belongs, and what may differ between boards and conversations. */
export type Place = {
  kind: 'boards' | 'conversations';
  id: string;
  window: HostWindow;
};

/** Members and profiles are asked for in other ways on boards than in conversations. */
type Shared = Exclude<keyof PlaceActions, 'subscribe' | 'unsubscribe' | 'members' | 'profile' | 'profile-save'>;
/**
 * Taken from the page's own list of actions: one that is added there and not handled here fails
 * the type check.
 */
export type PlaceRequests = {
  [Name in Shared]: (place: Place, data: Fields) => Promise<ReturnType<PlaceActions[Name]>>;
};

/** The id of something in the service, or the sentence. */
export function idOf(value: unknown, sentence: string): string {
  // Exactly 36 letters, digits, underscores or hyphens, the length of a UUID with its hyphens. A
  // slash, a dot or a space is refused.
  if (!isText(value) || !/^[\w-]{36}$/.test(value)) throw new Error(sentence);
  return value;
}

export type PlaceOptions = {
  api: Api;
  dialogs: Dialogs;
  clipboard: Clipboard;
  video: ChatVideo;
  /** The window that dialogs belong to. */
  canvas(): HostWindow;
  /** Fails when the place has been left while a dialog was open. */
  demandOpen(place: Place): void;
  progress(record: ChatProgress): void;
};

/** In milliseconds, until something comes of a picture in a message. */
const longestPreview = 20_000;

/**
 * The handlers turn what a page sends, whose fields have no known types, into calls to the
 * service. They share one queue for sending, and one way each to attach and to fetch files.
 */
export function placeRequests(options: PlaceOptions): PlaceRequests {
  const { api, dialogs, clipboard, video, canvas, demandOpen, progress } = options;

  const attach = (place: Place, files: readonly unknown[], requestId: unknown) =>
    attachFiles(files, { api, video, kind: place.kind, place: place.id, requestId: String(requestId), progress });

  // The id is checked before anything is asked. The options, such as a time limit or a range, are
  // handed through, and their name hides the imported function "ask" in here.
  const file = ({ kind, id }: Place, attachment: unknown, ask: ApiOptions = {}): Promise<Response> =>
    askBytes(api, chatRoutes.file, { kind, place: id, file: idOf(attachment, 'Invalid attachment.') }, ask);

  // One queue for all calls, keyed by the place's id: messages of one place wait for each other,
  // those of different places don't. It has to be made once, as a new one for each message would
  // keep no order.
  const sending = inOrder();
  function send({ kind, id }: Place, { id: message, text, parentId, files, gif, mentions }: Fields) {
    const body = { id: message, text, parentId, files, gif, ...(kind === 'boards' && { mentions }) };
    // The request is made inside the function, so it starts when its turn comes and not when it is
    // queued.
    return sending(id, () => ask(api, chatRoutes.send, { kind, place: id, body: body as NewMessage }));
  }

  async function upload(place: Place, { requestId, paths }: Fields) {
    // Paths that come with the request are attached without a dialog. A dialog that is closed
    // without a choice gives an empty list, not an error.
    if (isList(paths) && paths.length) return attach(place, paths, requestId);
    const title = place.kind === 'boards' ? 'Attach files to board chat' : 'Attach files to conversation';
    const chosen = await dialogs.open({ title, filters: [], several: true, parent: canvas() });
    if (!chosen) return [];
    // Checked after the dialog and before the first file is attached, so nothing goes to a place
    // that was left meanwhile.
    demandOpen(place);
    return attach(place, chosen, requestId);
  }

  async function download(place: Place, { id, name }: Fields): Promise<boolean> {
    // Checked first, so that no dialog opens for a file that can't be asked for.
    idOf(id, 'Invalid attachment.');
    // Folders are cut off: "a/b/list.pdf" proposes "list.pdf". What isn't text or leaves nothing
    // becomes "Attachment".
    const proposed = (isText(name) && basename(name)) || 'Attachment';
    const path = join(await downloadsFolder(), proposed);
    const target = await dialogs.save({ title: 'Save chat attachment', path, filters: [], parent: canvas() });
    if (!target) return false;
    demandOpen(place);
    // Whatever options steadyFile asks with go into the request, so it can decide for itself how
    // the file is fetched.
    const bytes = steadyFile((asked) => file(place, id, asked));
    // With "wx" the writing fails if the temporary file already exists, instead of replacing it.
    // The pipeline fails when either side does, which tells saveWhole that the file isn't
    // complete.
    await saveWhole(target, (temporary) => pipeline(bytes, createWriteStream(temporary, { flags: 'wx' })));
    return true;
  }

  return {
    list({ kind, id }, { thread, before }) {
      // Filters that weren't given stay undefined. The loose comparison covers null and undefined
      // but lets 0 through as "0".
      const query = {
        thread: isText(thread) ? thread : undefined,
        before: before == null ? undefined : String(before),
      };
      return ask(api, chatRoutes.messages, { kind, place: id, query });
    },
    send,
    // Being async turns the error for an invalid id into a rejected promise instead of one thrown
    // at the caller.
    edit: async ({ kind, id }, { id: message, text }) =>
      ask(api, chatRoutes.edit, {
        kind,
        place: id,
        message: idOf(message, 'Invalid message.'),
        body: { text: text as string },
      }),
    delete: async ({ kind, id }, { id: message }) =>
      ask(api, chatRoutes.remove, { kind, place: id, message: idOf(message, 'Invalid message.') }),
    reaction: ({ kind, id }, { id: message, emoji, remove }) =>
      ask(api, chatRoutes.react, {
        kind,
        place: id,
        message: String(message),
        body: { emoji: emoji as string, remove: !!remove },
      }),
    typing: ({ kind, id }) => ask(api, chatRoutes.typing, { kind, place: id }),
    'giphy-config': ({ kind, id }) => ask(api, chatRoutes.gifKey, { kind, place: id }),
    'giphy-connect': ({ kind, id }, { key }) =>
      ask(api, chatRoutes.setGifKey, { kind, place: id, body: { key: key as string } }),
    upload,
    'paste-image': (place, { requestId }) => pastedUpload(clipboard, (files) => attach(place, files, requestId)),
    // Only a real true asks for the large picture; another truthy value from the page doesn't.
    preview: async (place, { id, large }) =>
      preview(await file(place, id, { longest: longestPreview }), large === true),
    async video(place, { id }) {
      // The function below runs when a player reads, so without this check a bad id would show
      // only then.
      idOf(id, 'Invalid attachment.');
      // Both ends of a range are included: 0 and 999 ask for 1000 bytes.
      return video.remote(async (start, end) =>
        stretchOf(await file(place, id, { headers: { Range: `bytes=${start}-${end}` } })),
      );
    },
    download,
  };
}
