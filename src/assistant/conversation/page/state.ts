// What the page knows: the conversations as the core has last sent them, and what the user is about to send. Whatever
// changes it says so by `change`, and each part of the page then writes what differs, once, in the next frame.

import { announcement } from '../../../page/announcement.ts';
import { nextFrame } from '../../../page/frames.ts';
import type { Attachment, Preferences, ShownConversation } from '../conversation.ts';
import type { Approval, Connection, Routes } from '../requests.ts';

export type State = {
  sessions: readonly ShownConversation[];
  /** The id of the conversation on screen. */
  current: string | undefined;
  /** Ids of the conversations that are being worked on. */
  busy: ReadonlySet<string>;
  /** What waits in the composer. */
  attachments: readonly Attachment[];
  approvals: readonly Approval[];
  preferences: Preferences;
  connection: Partial<Connection>;
  chat: Routes['state']['answered']['chat'];
  /** What the assistant does for the conversation on screen, until its next step. */
  progress: string;
  /** Nothing can be written before the conversations are there. */
  isRestored: boolean;
  /** The core answers. */
  isReached: boolean;
  /** The conversations are there, and can't be read. */
  isDamaged: boolean;
};

export const state: Readonly<State> = {
  sessions: [],
  current: undefined,
  busy: new Set(),
  attachments: [],
  approvals: [],
  preferences: { approvalMode: 'automatic', paused: false },
  connection: {},
  chat: {},
  progress: '',
  isRestored: false,
  isReached: true,
  isDamaged: false,
};

/** At once; pages draw with `whenChanged`. */
export const changed = announcement();

export function change(to: Partial<State>): void {
  Object.assign(state, to);
  changed.tell();
}

/** Draws now and after each change. */
export function whenChanged(draw: () => void): void {
  changed.hear(() => nextFrame(draw));
  nextFrame(draw);
}

export const conversation = (id = state.current): ShownConversation | undefined =>
  state.sessions.find((session) => session.id === id);

/** Whether the conversation on screen is being worked on. */
export const isBusy = (): boolean => state.current !== undefined && state.busy.has(state.current);

export function setBusy(id: string, isBusy: boolean): void {
  const busy = new Set(state.busy);
  if (isBusy) busy.add(id);
  else busy.delete(id);
  change({ busy });
}

/** Changes what the page knows of a conversation, until the core sends it anew. */
export const amend = (id: string, to: Partial<ShownConversation>): void =>
  change({ sessions: state.sessions.map((session) => (session.id === id ? { ...session, ...to } : session)) });
