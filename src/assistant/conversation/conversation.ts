// A conversation with the assistant as it is kept: what was said, and a receipt of every call of a tool. Times are
// milliseconds since 1970.

import type { Fields } from '../../model/reading.ts';
import { own } from '../../tables/table.ts';
import type { ErrorCopy } from './copy.ts';

export type Conversation = {
  /** The board that the conversation is about. */
  boardKey: string;
  /** The oldest first. Nothing is ever cut from them. */
  messages: Message[];
  /** By their ids, in the order in which they were recorded. */
  jobs?: Record<string, Job>;
  taskState?: TaskState;
};

/** A conversation as it is stored. */
export type StoredConversation = Conversation & {
  id: string;
  title: string;
  /** What is written and not yet sent. */
  draft?: string;
  created: number;
  updated: number;
  /** That of the panel before this one, where it comes from there. */
  importedLegacyId?: string;
  /** A request that isn't finished, and can be gone on with. */
  pending?: { requestId: string };
  /** The request whose changes of the board can be taken back, its last call, those before, and what the board knows them by. */
  undo?: { requestId: string; jobId: string; earlier?: string[]; guard: string };
  /** What the models were sent and answered, in the form of the Responses interface. */
  input?: Fields[];
  /** The model that `input` was last written by: what it thought, no other can read. */
  via?: string;
};

/** What a page gets of it: the receipts and the models' input hold every picture. */
export type ShownConversation = Omit<StoredConversation, 'jobs' | 'input' | 'taskState' | 'via'>;

export type Preferences = {
  approvalMode: 'automatic' | 'ask';
  /** The assistant may change nothing for now. */
  paused: boolean;
  /** Texts alone: no tools. */
  basic?: boolean;
  /** The conversation that was opened last. */
  current?: string;
  provider?: string;
  choices?: Fields;
};

export type OwnerState = { sessions: StoredConversation[]; preferences: Preferences; legacyImported?: boolean };

/** What the user sends along with a message. */
export type Attachment =
  | { kind: 'image'; name: string /** A data URL. */; url: string }
  | { kind: 'text'; name: string; text: string }
  | {
      kind: 'video';
      id: string;
      name: string;
      duration: number;
      width: number;
      height: number;
      /** A sheet of stills, as a data URL. */
      url: string;
    };

/** What the user has asked for so far, by the ids of the messages. */
export type TaskState = { version: 1; requestIds: string[]; latestRequestId?: string; boardKey: string };

export type Message = {
  id: string;
  role: 'user' | 'assistant' | 'tool' | 'error';
  text: string;
  time?: number;
  /** The user's message that it belongs to. */
  requestId?: string;
  boardKey?: string;
  attachments?: Attachment[];
  /** Of a call. */
  status?: 'running' | 'completed' | 'failed' | 'interrupted';
  /** What a call answered, mostly as JSON. */
  result?: string;
  errorStatus?: number;
  errorCode?: string;
  /** Of an error: how it is told. */
  presentation?: ErrorCopy;
  /** A widget has written it: changes wait for the user, and it stands for no wish of his in later requests. */
  asks?: true;
  /** How a request of the user ended that isn't done. */
  outcome?: 'stopped' | 'declined' | 'failed';
  /** What the user allowed when this was written: a request without that doesn't see the message. */
  permissions?: { email?: boolean; board?: boolean };
};

/** The receipt of a call: what was asked of which tool, on which board, and exactly what came back. */
export type Job = {
  /** That of the call. */
  id: string;
  /** Of the tool. */
  name: string;
  status: 'awaiting' | 'running' | 'completed' | 'failed' | 'interrupted';
  result?: ToolResult;
  boardKey: string;
  requestId: string;
  started?: number;
  finished?: number;
  /** Digests of the call, by which a repeated one is recognised. */
  signature?: string;
  fingerprint?: string;
  /** This call repeated that one, which was not carried out again. */
  replayedFrom?: string;
  /** The repetition was found in what the model sent back, not when it called. */
  recovered?: boolean;
};

export type ToolResult = { content: readonly ResultPart[]; isError?: boolean };
export type ResultPart =
  | { readonly type: 'text'; readonly text: string }
  | { readonly type: 'image'; readonly mimeType: string /** In base64. */; readonly data: string };

/** A user's request while the assistant works on it. */
export type Run = {
  id: string;
  started: number;
  /** What the user allows it to look at. */
  board?: boolean;
  email?: boolean;
  boardKey: string;
  boardName?: string;
  /** Another board is open than the conversation's, and the user hasn't yet said that it may be used. */
  boardChangePending?: boolean;
  /** The earlier request that this one continues. */
  continuationOf?: string;
  /** Why the board or a table refused a change. */
  nativeFailure?: { message: string; code?: string; status?: number; callId?: string };
};

export const jobsOf = (conversation: Conversation): Job[] => Object.values(conversation.jobs ?? {});

export const jobOf = ({ jobs }: Pick<Conversation, 'jobs'>, id: string): Job | undefined => own(jobs, id);

export type FinishedJob = Job & { result: ToolResult };
/** Whether the job ended by itself, well or badly, and has something to tell. */
export const isFinished = (job: Job | undefined): job is FinishedJob =>
  job?.result !== undefined && (job.status === 'completed' || job.status === 'failed');
