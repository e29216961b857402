// What the chat of this page shows: a conversation, its people, and the thread that is open. No elements: the panel, the
// lists and the composer each draw their part of it.

import type { Profile } from '../../cloud/routes.ts';
import { announcement } from '../../page/announcement.ts';
import { telling } from '../../page/results.ts';
import type { Member } from '../../people/presence.ts';
import type { ChatContext } from '../conversations.ts';
import type { PlaceActions } from '../requests.ts';
import { askPlace } from './ask-chat.ts';

export type { ChatContext };

/**
 * The next board, from the moment that the user has chosen it: what he writes belongs there, and can't go before it has
 * opened.
 */
export const comingBoard: ChatContext = { id: 'coming', name: '' };
export const isComing = (): boolean => context?.id === comingBoard.id;

const isPage = (name: string): boolean => document.body.classList.contains(name);
/** The same chat runs beside the board, in a window of its own, and beside a board's call. */
export const place = isPage('chat-window') ? 'window' : isPage('call-window') ? 'call' : 'board';

export let context: ChatContext | undefined;
/** The team board that the canvas shows, if it shows one. The chat of this page may be about something else. */
export let canvasBoard: ChatContext | undefined;
/** The id of the message whose replies are open. */
export let threadId: string | undefined;
export let members: readonly Profile[] = [];
/** The signed-in member, as soon as the service has said who that is. */
export let me: string | undefined;
/** Another number after each change of the conversation, and each time that the panel closes. */
export let generation = 0;
let isShown = false;

/** Another conversation is shown, or none. Hears the one before. */
export const contextChanged = announcement<ChatContext | undefined>();
/** Another thread, other people, or the panel has opened or closed. */
export const stateChanged = announcement();
/** Somebody knows that there is something new to read. */
export const refreshWanted = announcement();
/** Somebody wants to write there. */
export const conversationWanted = announcement<ChatContext>();

let passes = false;
/** The panel came because the pointer was near, and nobody has used it yet. */
export const isPassing = (): boolean => passes;
export const setPassing = (passing: boolean): void => void (passes = passing);

export const isOpen = (): boolean => isShown;
/** The one of whom a conversation's picture is, and nobody on a board. */
export const otherMember = ({ members: people = [] }: ChatContext, self = me): Member | undefined =>
  people.find(({ id }) => id !== self);

/** Asks about the conversation that is shown; `askPlace` asks about any. */
export function ask<Action extends keyof PlaceActions>(
  action: Action,
  ...data: Parameters<PlaceActions[Action]>
): Promise<ReturnType<PlaceActions[Action]>> {
  if (!context) throw new Error('Choose a conversation.');
  return askPlace(action, context, ...data);
}

export function setContext(next: ChatContext | undefined): void {
  const before = context;
  context = next;
  if (next?.id === before?.id) {
    if (next !== before) stateChanged.tell();
    return;
  }
  threadId = me = undefined;
  members = [];
  generation++;
  showStatus('');
  contextChanged.tell(before);
  if (next && !isComing()) void loadMembers();
}

export function setCanvasBoard(next: ChatContext | undefined): void {
  canvasBoard = next;
  stateChanged.tell();
}

export function setThread(id: string | undefined): void {
  if (threadId === id) return;
  threadId = id;
  stateChanged.tell();
}

export function setOpen(open: boolean): void {
  if (isShown === open) return;
  isShown = open;
  if (!open) generation++;
  stateChanged.tell();
}

/** Who may read this conversation, and who oneself is. Without an answer, what was known stays. */
export async function loadMembers(): Promise<void> {
  const asked = context;
  if (!asked) return;
  try {
    const answer = await askPlace('members', asked);
    if (context?.id !== asked.id) return;
    ({ members, me } = answer);
    stateChanged.tell();
  } catch {
    // Asked again with the next event that names members, or when the conversation is opened again.
  }
}

/** In milliseconds. */
const readingTime = 5000;

/** The panel's last row. */
export type Status = {
  readonly text: string;
  readonly isError?: boolean;
  readonly button?: { readonly label: string; press(): unknown };
  /** It says why nothing new could be read, and goes when that works again. */
  readonly isRefresh?: boolean;
};
export let status: Status = { text: '' };
let saidAt = 0;
export const statusChanged = announcement();

export function showStatus(text: string, isError = false, more: Pick<Status, 'button' | 'isRefresh'> = {}): void {
  if (!text && !status.text) return;
  status = { text, isError, ...more };
  saidAt = Date.now();
  statusChanged.tell();
}

/** Time has gone on: what was said some seconds ago is of no interest any more, unless it asks something. */
export function outdateStatus(): void {
  const isOld = Date.now() - saidAt > readingTime && !status.button;
  if (status.isRefresh || isOld) showStatus('');
}

/** A handler whose failure stands in the panel's last row. */
export const runInChat = telling((text) => showStatus(text, true));
