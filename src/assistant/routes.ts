// What the online service does for the assistant: it asks the model that the workspace's owner has named, for every
// member whom the owner lets.

import { get, post } from '../bridge/route.ts';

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

export const assistantRoutes = {
  status: get('/api/assistant/managed/status')<{ answer: Allowance }>(),
  allow: post('/api/assistant/managed/allowance')<{
    body: AllowanceChange;
    answer: Allowance;
  }>(),
  respond: post('/api/assistant/managed/responses')<{ body: ModelCall; answer: { response: ModelAnswer } }>(),
};
