// What the online service does for the assistant: it asks the model that the workspace's owner has named, for every
// member whom the owner lets.

import { type Bytes, get, post, remove } from '../bridge/route.ts';

/** Everything, text without actions alone, or nothing. */
export type Capabilities = 3 | 1 | 0;

/** What may be spent in a month, in millionths of a dollar, and on what. */
export type Budget = { monthlyMicrousd: number; capabilities: Capabilities };

/** What the caller may ask of the model, and for the owner what everybody may. */
export type Allowance = {
  /** The caller owns the workspace. */
  owner: boolean;
  /** The caller may use the assistant at all. */
  kestleAccess: boolean;
  /** There is a model. */
  configured: boolean;
  /** What to tell the caller while there is none. */
  missing?: string;
  unlimited: boolean;
  remainingPercent: number;
  usedMicrousd: number;
  allowanceMicrousd: number;
  /** What the costs are counted from. */
  costNotice: string;
  members: { id: string; name: string }[];
  /** Members with a budget of their own; all others share the one in `settings`. */
  grants: ({ userId: string } & Budget)[];
  settings: Budget & { revision: number };
};

/** What a request to the model is for: text alone, a small step, or everything else. */
export type CallKind = 'basic' | 'narrow' | 'main';

export type ModelCall = {
  /** However often it comes, the model is asked once, and the same answer goes to all. */
  callId: string;
  turnId: string;
  conversationId: string;
  kind: CallKind;
  boardId?: string | undefined;
  /** A request of the Responses interface; the service sets its `model`. */
  response: Record<string, unknown>;
};

/** A finished response of that interface. */
export type ModelAnswer = { status?: string; output: Record<string, unknown>[]; [field: string]: unknown };

/** For the workspace as a whole, or for one member; `remove` puts the member back among all others. */
export type AllowanceChange = Budget & ({ revision: number } | { userId: string; remove: boolean });

/** A file of a mail, or one on Google Drive, whose documents come as PDFs. */
export type MailDownload = { kind: 'attachment'; messageId: string; partId: string } | { kind: 'drive'; url: string };

export const assistantRoutes = {
  status: get('/api/assistant/managed/status')<{ answer: Allowance }>(),
  allow: post('/api/assistant/managed/allowance')<{
    body: AllowanceChange;
    answer: Allowance;
  }>(),
  downloadMail: post('/api/assistant/gmail/download', 'again')<{ body: MailDownload; answer: Bytes }>(),
  downloadDropbox: post('/api/assistant/dropbox/download', 'again')<{ body: { id: string }; answer: Bytes }>(),
  respond: post('/api/assistant/managed/responses', 'again')<{ body: ModelCall; answer: { response: ModelAnswer } }>(),
};

/** An account elsewhere, as the service knows it: nobody there is asked for this. */
export type LinkedSource = {
  linked: boolean;
  /** Empty while none is linked. */
  email: string;
  /** The workspace has a client there, so accounts can be linked. */
  configured: boolean;
};
/** Without `revoked`, the grant is still there at the site, though the service has forgotten it. */
type Unlinked = { revoked: boolean };

export type MailFound = {
  messages: { id: string; threadId: string }[];
  /** Null on the last page. */
  nextPageToken: string | null;
  estimate: number;
};
export type Mail = {
  id: string;
  threadId: string;
  /** Opens it in the browser. */
  url: string;
  headers: { name: string; value: string }[];
  text: string;
  attachments: { partId: string; name: string; size: number; mimeType: string }[];
  /** Public ones alone. */
  links: string[];
};

export type DropboxEntry = { kind: 'file' | 'folder'; id: string; name: string; path: string; size?: number };
export type DropboxListing = { entries: DropboxEntry[] /** Null on the last page. */; cursor: string | null };
/** The root is "". */
type Listed = { body: { path: string; cursor: string | null }; answer: DropboxListing };
export type DropboxUploaded = { complete: true; result: { path_display: string } };

const mail = '/api/assistant/gmail';
const dropbox = '/api/assistant/dropbox';

export const sourceRoutes = {
  mail: get(mail)<{ answer: LinkedSource & { driveConnected: boolean } }>(),
  unlinkMail: remove(mail)<{ answer: Unlinked }>(),
  linkMail: post(`${mail}/connect`)<{ answer: { url: string } }>(),
  searchMail: post(`${mail}/search`, 'again')<{ body: { query: string; pageToken?: string }; answer: MailFound }>(),
  thread: post(`${mail}/thread`, 'again')<{ body: { id: string }; answer: { messages: Mail[] } }>(),
  message: post(`${mail}/read`, 'again')<{ body: { id: string }; answer: Mail }>(),

  dropbox: get(dropbox)<{ answer: LinkedSource }>(),
  unlinkDropbox: remove(dropbox)<{ answer: Unlinked }>(),
  linkDropbox: post(`${dropbox}/connect`)<{ answer: { url: string } }>(),
  files: post(`${dropbox}/files`, 'again')<Listed>(),
  folders: post(`${dropbox}/folders`, 'again')<Listed>(),
  searchFiles: post(`${dropbox}/search`, 'again')<{
    body: Listed['body'] & { query: string };
    answer: DropboxListing;
  }>(),
  startUpload: post(`${dropbox}/upload/start`, 'again')<{
    /** `hash` is Dropbox's own of the content. */
    body: { path: string; size: number; hash: string };
    answer: DropboxUploaded | { id: string /** Where to go on. */; offset: number };
  }>(),
  uploadChunk: post(`${dropbox}/upload/chunk`, 'waits')<{
    query: { id: string; offset: string };
    body: unknown;
    answer: { offset: number };
  }>(),
  finishUpload: post(`${dropbox}/upload/finish`)<{ query: { id: string }; body: object; answer: DropboxUploaded }>(),
};
