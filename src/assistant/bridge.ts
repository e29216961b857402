// What the board's page and the core ask of each other for the assistant.

import { actions, event, question, request } from '../bridge/bridge.ts';
import type { AssistantProgress, ImportOptions, ImportResult } from './imported.ts';
import type { Capture, NativeAnswer, NativeRequest } from './native.ts';
import type { LinkedSource } from './routes.ts';

/** For the accounts elsewhere that the user lets the assistant use. Linking goes on in the browser. */
type AccountActions = {
  'email-status'(): LinkedSource & { driveConnected: boolean };
  'email-link'(): void;
  /** Without `revoked`, the grant is still there at the site. */
  'email-unlink'(): { revoked: boolean };
  'dropbox-status'(): LinkedSource;
  'dropbox-link'(): void;
  'dropbox-unlink'(): { revoked: boolean };
};

export type AssistantActions = AccountActions & {
  /** The board's window as it looks. */
  'workbench-capture'(): Capture;
  /** Where the assistant's page is. If it has a window of its own, that has come to the front. */
  'workbench-open'(): { url: string; detached: boolean; work: Work };
  /** Another board is open, or its tables have changed: the conversation's own window has to hear of it, too. */
  'workbench-context'(): void;
  /** Says in the conversation what its request waits for. */
  'workbench-waits'(news: { stage: string }): void;
  /** Asks in the conversation's own window what a widget wants, and the user has agreed to. */
  'workbench-compose'(request: { prompt: string; email: boolean }): void;
  /** Downloads what these ids stand for. The board may take the files; until it is saved, they wait in the profile. */
  'import-media'(asked: ImportAsk): ImportResult;
  /** Sends the originals of these files to a folder in Dropbox. */
  'dropbox-upload'(asked: { ids: readonly string[]; folder: string }): Uploaded;
};

export type ImportAsk = { ids: readonly string[] } & Omit<ImportOptions, 'signal'>;

/** The conversation has moved into a window of its own, or back to the board. */
export type SurfaceNews = { surface: 'popout' | 'dock' };

/** What the assistant is about, wherever its conversation stands. */
export type Work = { busy: boolean /** For the user to answer. */; waits: boolean };
export type WorkNews = { work: Work };

export const assistantMembers = {
  ai: actions<AssistantActions>('ai-assistant', 'Unknown assistant action.'),
  /** May the signed-in account use the assistant? */
  kestleEntitlement: request<[], boolean>('kestle-entitlement'),
  onAssistantCommand: question<NativeRequest, NativeAnswer>('assistant-native-command'),
  onAssistantProgress: event<AssistantProgress | SurfaceNews | WorkNews>('assistant-progress'),
};

/** What came of sending files to Dropbox. */
export type Uploaded = {
  results: { name: string; path: string; alreadyPresent?: true }[];
  failures: { name: string; error: string }[];
};
