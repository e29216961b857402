// Everything that the assistant's page asks of the core, and hears from it. It has no bridge: the core serves it over
// HTTP on this computer, at /api/<route> and /events.

import type { Fields } from '../../model/reading.ts';
import type { Allowance, AllowanceChange } from '../routes.ts';
import type { ApprovalKind, UserAnswer } from './approvals.ts';
import type { Attachment, Preferences, ShownConversation } from './conversation.ts';

type Route<Sent, Answered> = { sent: Sent; answered: Answered };
/** Answers that nobody reads. */
type Done = Record<string, never>;

export type Routes = {
  state: Route<
    undefined,
    {
      /** Whose conversations they are: the page shows nothing of one account to the next. */
      owner: string;
      sessions: ShownConversation[];
      /** Ids of the conversations that are being worked on. */
      busy: string[];
      /** The user's own keys, by their providers. */
      chat: Record<string, { connected: boolean; model: string }>;
      preferences: Preferences;
      approvals: Approval[];
    }
  >;
  connection: Route<undefined, Connection>;
  appearance: Route<undefined, Record<string, string>>;
  new: Route<Done, ShownConversation>;
  /** Leaves conversations that can't be read where they are, under another name. */
  'begin-anew': Route<Done, Done>;
  send: Route<
    {
      id: string;
      text: string;
      basic?: boolean;
      /** By which way to a model. */
      mode?: 'chat' | 'codex';
      contextMode?: 'automatic';
      attachments?: Attachment[];
      /** Asked by a widget: changes of the board wait for the user, whatever else he has set. */
      asks?: boolean;
      /** May such a request read mail? */
      email?: boolean;
    },
    Done
  >;
  draft: Route<{ id: string; text: string }, Done>;
  rename: Route<{ id: string; title: string }, Done>;
  stop: Route<{ id: string }, Done>;
  resume: Route<{ id: string; contextMode?: 'automatic' }, Done>;
  undo: Route<{ id: string; requestId: string }, Done>;
  approval: Route<{ id: string } & UserAnswer, Done>;
  preferences: Route<Partial<Preferences>, Preferences>;
  context: Route<{ kind: 'scene' | 'selection' | 'viewport' }, Attachment>;
  clipboard: Route<
    { action: 'write'; text: string; html?: string } | { action: 'read' },
    { text?: string; image?: Attachment }
  >;
  external: Route<{ url: string }, Done>;
  surface: Route<
    { action: 'state' } | { action: 'dock'; view?: Fields } | { action: 'popout'; view: Fields },
    { view?: Fields; detached?: boolean }
  >;
  'video-link': Route<{ id: string }, { path: string }>;
  'managed-allowance': Route<AllowanceChange, Allowance>;
  'email-link': Route<Done, Done>;
  'email-unlink': Route<Done, Done>;
  'dropbox-link': Route<Done, Done>;
  'dropbox-unlink': Route<Done, Done>;
  configure: Route<{ provider: string; key?: string; model?: string; disconnect?: boolean }, Done>;
  'codex-signin': Route<Done, Done>;
};
export type RouteName = keyof Routes;

/** One source that doesn't answer leaves the others as they are. */
export type Connection = {
  preferences: Preferences;
  /** The open board. */
  scene?: { project: string };
  sceneError?: string;
  gmail: LinkedAccount;
  dropbox: LinkedAccount;
  allowance?: Allowance;
  allowanceError?: string;
};
export type LinkedAccount = { linked: boolean; email?: string };

/** Something that waits for the user. */
export type Approval = {
  id: string;
  /** The conversation that asks. */
  sessionId?: string;
  title: string;
  /** The name of the one that it is about, if any. */
  board?: string;
  kind: ApprovalKind;
  details: unknown;
};

export type Events = {
  session: { session: ShownConversation };
  /**
   * More of a message's text, from its character `at`: the page may have read some of it already. It has had the message
   * itself by `session`.
   */
  delta: { id: string; messageId: string; at: number; delta: string };
  busy: { id: string; busy: boolean };
  approval: Approval;
  approvalDone: { id: string };
  preferences: { preferences: Preferences };
  progress: { id: string; message: string };
  account: Done;
  authError: { message: string; status?: number; code?: string };
};
export type EventName = keyof Events;
export type Publish = <Name extends EventName>(owner: string, type: Name, data: Events[Name]) => void;
