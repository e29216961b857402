// What the parts of the conversation need of each other and of the application, put together once in host.ts.

import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Fields } from '../../../model/reading.ts';
import type { Work } from '../../bridge.ts';
import type { ProviderKey } from '../../core/provider-keys.ts';
import type { Accounts } from '../../core/sources/accounts.ts';
import type { AssistantProgress, FollowLinks } from '../../imported.ts';
import type { Inspected, Look, Native } from '../../native.ts';
import type { Allowance, AllowanceChange } from '../../routes.ts';
import type { Attachment, OwnerState, Run, StoredConversation, ToolResult } from '../conversation.ts';
import type { Publish, RouteName, Routes } from '../requests.ts';
import type { CodexSetting } from './models/codex-tool.ts';

/** All conversations, each user's apart. What is changed in them in place is kept by a `save` that names them. */
export type Store = {
  load(owner: string): Promise<OwnerState>;
  save(owner: string, ...changed: StoredConversation[]): Promise<void>;
  create(owner: string, boardKey: string): Promise<StoredConversation>;
  get(owner: string, id: string): Promise<StoredConversation>;
  /** Puts a file aside that can't be read. It stays, under another name. */
  beginAnew(owner: string): Promise<void>;
};

/** A tool as a model is told of it. */
export type ToolDefinition = { name: string; description: string; inputSchema: Fields };

export type Tools = {
  definitions: readonly ToolDefinition[];
  /** Those that change nothing. */
  readOnly: ReadonlySet<string>;
  /** The run's board as it is now. */
  inspect(run: ActiveRun, look?: Look): Promise<Inspected>;
  /** Fails with a sentence for the model and the user, as far as that is known beforehand. */
  check(run: ActiveRun, name: string, args: Fields): Promise<void>;
  execute(run: ActiveRun, name: string, args: Fields): Promise<unknown>;
};

/** Films that the user shows to the assistant. They are kept on this computer. */
export type VideoStore = {
  store(film: IncomingMessage, owner: string, name: string | undefined): Promise<Attachment>;
  validate(owner: string, attachment: Fields): Promise<Attachment>;
  frames(owner: string, id: unknown, times: unknown): Promise<ToolResult>;
  /** A path on the assistant's server, good for ten minutes. */
  playback(owner: string, id: unknown): Promise<string>;
  play(request: IncomingMessage, response: ServerResponse, address: URL, owner: string): Promise<void>;
};

/** A request of the user while it is worked on, with what only its engine needs to know. */
export type ActiveRun = Run & {
  owner: string;
  session: StoredConversation;
  controller: AbortController;
  /** The user's message that all this is about, however often it is resumed. */
  requestId: string;
  /** The call that is being carried out. */
  callId?: string;
  /** The first look at the board of which its model was told, and the last if the model is yet to be told of it. */
  firstLook?: number;
  look?: number;
  /** Texts alone: no tools. */
  basic?: boolean;
  /** The small model works on it. */
  narrow?: boolean;
  /** The board and the linked accounts came along by themselves, so reading a source needs words of the user. */
  automaticContext?: boolean;
  /** By which way to a model: "codex", or whichever there is. */
  mode?: unknown;
  /** Changes wait for the user's word, whatever he has set: a widget has asked, not he. */
  asks?: boolean;
  /** Calls that the user has allowed and the board hasn't carried out, by signature: it was opened anew meanwhile. */
  allowed?: Set<string>;
  /** How often a model of the service was asked. */
  modelCallSequence: number;
  /** Lets another program call the tools for this run, as long as it lasts. */
  token: string;
  /** Ends with the last call that has begun: what the board does for a run, it does for one call at a time. */
  calls: Promise<unknown>;
  /** Asks the user about sites that he hasn't named. */
  follow: FollowLinks;
  /** Of these he wants no files for now. */
  refusedSites: Set<string>;
};

export type Managed = {
  narrowEnabled: boolean;
  status(): Promise<Allowance>;
  allowance(change: AllowanceChange): Promise<Allowance>;
  /** The whole answer as a stream of one event, in the form of the Responses interface. */
  response(run: ActiveRun, request: Fields): Promise<Response>;
};

/** What the engine is made of. */
export type RuntimeOptions = {
  codex: CodexSetting;
  publish: Publish;
  store: Store;
  tools: Tools;
  native: Native;
  accounts: Accounts;
  managed: Managed;
  getConfig(provider: string): Promise<ProviderKey>;
  saveConfig(request: Routes['configure']['sent']): Promise<void>;
  /** Through the system's network settings. */
  fetch: typeof fetch;
  screenshot(): Promise<ToolResult>;
  appearance(): Promise<Record<string, string>>;
  clipboard(request: Routes['clipboard']['sent']): Promise<Routes['clipboard']['answered']>;
  surface(owner: string, request: Routes['surface']['sent']): Promise<Routes['surface']['answered']>;
  onOpenExternal(address: string): Promise<void>;
  videoStore?: VideoStore;
};

/** The engine. It is made once the server listens. */
export type Runtime = {
  /** Fails with a sentence, and may carry a `status` and a `code`. */
  route(owner: string, name: RouteName, body: Fields): Promise<unknown>;
  /** For the program that passes on what the Codex tool's model calls. */
  mcp(token: string, name: string, body: Fields): Promise<unknown>;
  isBusy(): boolean;
  work(): Work;
  /** By the ids of their conversations: one request at a time in each. */
  active: ReadonlyMap<string, ActiveRun>;
  close(): Promise<void>;
};

/** The running server. */
export type Workbench = {
  /** Of the assistant's page, with the key to everything behind it. */
  url: string;
  runtime: Runtime;
  progress(value: AssistantProgress): void;
  contextChanged(): void;
  pause(): void;
  resume(): void;
  close(): Promise<void>;
};
