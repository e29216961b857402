// What the panel asks of the core, beside what the assistant's channel has for everybody.

import type { Plan } from '../plan/plan.ts';
import type { ScanSummary } from './mail-scan.ts';
import type { SkippedSource } from './pull.ts';
import type { UploadPreview } from './uploads.ts';

export type Provider = 'openai' | 'anthropic';
type Connection = { connected: boolean; model: string };
/** The models of the user's own: which is used, and what is known of each. */
export type Connections = Connection & { provider: Provider; providers: Record<Provider, Connection> };

export type Ask = {
  conversationId: string;
  prompt: string;
  /** The model may know the board. */
  board: boolean;
  /** The user's mails may be read. */
  email: boolean;
  /** Plans are carried out at once, on the board with this key. */
  live: boolean;
  boardKey: string;
  /** The user only wants to see what would be done. */
  preview: boolean;
};

export type MailActivity =
  { kind: 'search'; query: string; returned: number; estimate: number } | { kind: 'read'; id: string };

export type ImportPreview = { id: string; name: string; source: string; reviewReason?: string };

/** A source that couldn't be read, or not all of it. */
export type Warning = { provider: string; message: string; path?: string | null; requiresReconnect?: boolean };

export type Reply = {
  text?: string;
  /** Not carried out yet. */
  plan?: Plan;
  skippedSources?: readonly SkippedSource[];
  emailActivity: readonly MailActivity[];
  retrievalWarnings: readonly Warning[];
  emailCoverage?: ScanSummary;
  workflow?: { kind: 'create-widget'; message: string };
  importPreview?: readonly ImportPreview[];
  uploadPreview?: readonly UploadPreview[];
  /** By which the core is told what came of the plan. */
  proposalId?: string;
  runId?: string;
  executionResults?: readonly { result: unknown }[];
  executionFailures?: readonly { error: string }[];
};

export type TranscriptPage = {
  turns: readonly { id: string; prompt: string; answer: string; outcome?: string; at: number }[];
  /** Where older turns end; null when there are none. */
  before: number | null;
  total: number;
  draft: string;
  includeBoard?: boolean;
};

type Choice = { provider: Provider; key?: string; model?: string };

export type PanelActions = {
  status(): Connections;
  models(choice: Choice): { id: string; name: string }[];
  connect(choice: Choice): void;
  configure(choice: Choice): void;
  disconnect(choice: Partial<Choice>): void;
  ask(request: Ask): Reply;
  cancel(): { requested: boolean; message: string };
  conversation(page: { conversationId: string; before?: number; limit?: number }): TranscriptPage;
  'conversation-draft'(draft: { conversationId: string; text: string; includeBoard?: boolean }): void;
  'proposal-result'(result: { conversationId: string; proposalId: string; outcome: string }): void;
};
