// Messages on their way out. Each is shown at once and stays until the service's list has it; one that could not be sent
// keeps all its words, and goes again under the same id, so that it arrives once.

import { sentence } from '../../../bridge/bridge.ts';
import { isolated } from '../../../model/isolated.ts';
import { announcement } from '../../../page/announcement.ts';
import { composeModel, composeText } from '../../compose.ts';
import { mentioned } from '../../mentions.ts';
import { longestText, type Message, mostFiles } from '../../messages.ts';
import { isPictureName, isVideoName } from '../../naming.ts';
import { askPlace } from '../ask-chat.ts';
import { type ChatContext, context, isComing, me, members, refreshWanted, showStatus, threadId } from '../state.ts';
import { type Draft, emptyDraft, resumeDraft } from './drafts.ts';
import { isUploading } from './uploads.ts';

export type LocalMessage = Message & {
  readonly localOnly: true;
  readonly place: Pick<ChatContext, 'id' | 'kind' | 'name'>;
  readonly mentions: readonly string[];
  readonly inFlight: boolean;
  readonly failed: boolean;
  /** Why it failed the last time, and whether the service will never take it as it is. */
  readonly reason?: string;
  readonly isRefused?: boolean;
  /** The service has it; the list will have it when it has been read again. */
  readonly isSent: boolean;
};

const outgoing = new Map<string, LocalMessage>();
export const outgoingChanged = announcement();
/** A message has just been written: lists follow the newest ones again. */
export const sent = announcement();

/** What is still on its way there, in the order in which it was written. */
export const outgoingIn = (contextId: string, thread: string | undefined): LocalMessage[] =>
  [...outgoing.values()].filter(({ place, parentId }) => place.id === contextId && parentId === (thread ?? null));
export const allOutgoing = (): LocalMessage[] => [...outgoing.values()];
export const isAnyInFlight = (): boolean => allOutgoing().some(({ inFlight }) => inFlight);

/** From another window. Nobody hears what becomes of those that were on their way: they may have to go again. */
export function addOutgoing(all: readonly LocalMessage[]): void {
  for (const message of all)
    outgoing.set(message.id, message.inFlight ? { ...message, inFlight: false, failed: true } : message);
  outgoingChanged.tell();
}

/** What other windows of the chat have under way. */
const elsewhere = new Map<string, readonly LocalMessage[]>();
export function heardOutgoing(window: string, messages: readonly LocalMessage[]): void {
  elsewhere.set(window, messages);
  outgoingChanged.tell();
}

/** Another member has signed in. */
export function clearOutgoing(): void {
  outgoing.clear();
  outgoingChanged.tell();
}

/** The service's list has these messages: answers the copies that were shown until now. */
export function arrived(ids: Iterable<string>): LocalMessage[] {
  const copies = [...ids].flatMap((id) => outgoing.get(id) ?? []);
  for (const { id } of copies) outgoing.delete(id);
  // Some were taken for lost, since no answer had come.
  if (copies.some(({ failed }) => failed)) queueMicrotask(() => outgoingChanged.tell());
  return copies;
}

/** The list has been read again since they were sent: what it doesn't have by now stands further up. */
export function forgetSent(contextId: string): void {
  for (const { id, place, isSent } of allOutgoing()) if (isSent && place.id === contextId) outgoing.delete(id);
}

const isWritten = ({ rich, files, gif }: Draft): boolean => !!rich.text.trim() || files.length > 0 || !!gif;
export const isReady = (draft: Draft): boolean => isWritten(draft) && !isUploading(draft) && !isComing();

const uploadingName = ({ files }: Draft): string => {
  const name = files.find(({ uploading }) => uploading)?.name;
  return !name
    ? 'a file'
    : isPictureName(name)
      ? 'the picture'
      : isVideoName(name)
        ? 'the video'
        : `“${isolated(name)}”`;
};

/** Sends what has been written in a conversation, and empties the draft. */
export function send(draft: Draft): void {
  if (!context || !isWritten(draft)) return;
  if (!isReady(draft)) {
    const cause = isComing() ? 'the board is still opening' : `${uploadingName(draft)} is still uploading`;
    showStatus(`Not sent: ${cause}. Press Enter again in a moment.`, true);
    return;
  }
  const text = composeText(draft.rich);
  // The service would refuse it, again and again.
  const isTooLong = text.length > longestText;
  if (isTooLong || draft.files.length > mostFiles) {
    const most = isTooLong ? `${longestText.toLocaleString('en')} characters` : `${mostFiles} files`;
    showStatus(`A message has at most ${most}.`, true);
    return;
  }
  const { id, kind, name } = context;
  const message: LocalMessage = {
    id: draft.id,
    seq: 0,
    userId: me ?? '',
    author: members.find((member) => member.id === me)?.name ?? 'You',
    text,
    createdAt: Date.now(),
    editedAt: null,
    deleted: false,
    mine: true,
    parentId: threadId ?? null,
    replies: 0,
    files: draft.files,
    gif: draft.gif,
    reactions: [],
    // In the text as it is read, where no marks divide a name.
    mentions: mentioned(draft.rich.text, members, draft.mentions),
    place: { id, kind, name },
    ...{ localOnly: true, inFlight: false, failed: false, isSent: false },
  };
  outgoing.set(message.id, message);
  emptyDraft(draft);
  showStatus('');
  sent.tell();
  void deliver(message);
}

/** By place: where something waits for the user to send it again, in whichever window. */
export const unsentPlaces = (): Map<string, LocalMessage['place']> =>
  new Map(
    [allOutgoing(), ...elsewhere.values()].flat().flatMap(({ failed, place }) => (failed ? [[place.id, place]] : [])),
  );

export async function deliver({ id }: Pick<Message, 'id'>): Promise<void> {
  const message = outgoing.get(id);
  if (!message || message.inFlight || message.isSent) return;
  const mark = (change: Partial<LocalMessage>): void => {
    const now = outgoing.get(id);
    // It may have arrived by another way.
    if (now) outgoing.set(id, { ...now, ...change });
    outgoingChanged.tell();
  };
  mark({ inFlight: true, failed: false });
  const { place, text, parentId, files, gif, mentions } = message;
  try {
    await askPlace('send', place, { id, text, parentId, files: files.map((file) => file.id), gif, mentions });
    mark({ inFlight: false, isSent: true });
    if (context?.id === place.id) refreshWanted.tell();
  } catch (error) {
    console.error(error);
    const { status = 0 } = error as { status?: number };
    mark({ inFlight: false, failed: true, reason: sentence(error), isRefused: refusals.includes(status) });
  }
}

/** What the service says no to for good. After anything else it may have the message nevertheless. */
const refusals = [400, 403, 404, 409, 413];

/** Back to where it was written, to be changed or given up. */
export function takeBack({ id }: Pick<Message, 'id'>): void {
  const message = outgoing.get(id);
  if (!message?.isRefused || message.inFlight) return;
  outgoing.delete(id);
  const { place, parentId, text, files, gif, mentions } = message;
  resumeDraft(place.id, parentId ?? undefined, { rich: composeModel(text), files, gif, mentions: [...mentions] });
  outgoingChanged.tell();
}
