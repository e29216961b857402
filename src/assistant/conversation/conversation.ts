// A conversation with the assistant as it is kept: what was said, and a receipt of every call of a tool. Times are
// milliseconds since 1970.

import { own } from '../../tables/table.ts';

export type Conversation = {
  /** The board that the conversation is about. */
  boardKey: string;
  /** The oldest first. Nothing is ever cut from them. */
  messages: Message[];
  /** By their ids, in the order in which they were recorded. */
  jobs?: Record<string, Job>;
  taskState?: TaskState;
};

/** What the user has asked for so far, by the ids of the messages. */
export type TaskState = { version: 1; requestIds: string[]; latestRequestId?: string; boardKey: string };

export type Message = {
  id: string;
  role: 'user' | 'assistant' | 'tool' | 'error';
  text: string;
  boardKey?: string;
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

export const jobOf = ({ jobs }: Conversation, id: string): Job | undefined => own(jobs, id);

export type FinishedJob = Job & { result: ToolResult };
/** Whether the job ended by itself, well or badly, and has something to tell. */
export const isFinished = (job: Job | undefined): job is FinishedJob =>
  job?.result !== undefined && (job.status === 'completed' || job.status === 'failed');
