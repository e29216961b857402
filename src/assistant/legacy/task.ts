// What the conversation is working on, read from its turns, and where a new request belongs: to Dropbox, to Gmail, to the
// board or to nothing of these.

import type { Plan } from '../plan/plan.ts';

export type Domain = 'dropbox' | 'email' | 'board' | 'general';

export type WorkingTask = {
  readonly domain: Exclude<Domain, 'general'>;
  /** What was asked first, */
  readonly request: string;
  /** and what was said about it since. */
  readonly decisions: readonly string[];
  readonly lastResult: string | null;
  readonly lastPlan?: {
    readonly summary: string;
    readonly actions: readonly { kind: string; collection: unknown; count: number | undefined }[];
  };
  readonly lastReply?: string;
};

export type Route = {
  readonly domain: Domain;
  readonly dropbox: boolean;
  readonly email: boolean;
  readonly board: boolean;
  /** Talk about what was done, which needs no account. */
  readonly conversational: boolean;
  readonly continuation: boolean;
};

/** Of a conversation, as it is stored. */
type Turn = { readonly prompt: string; readonly answer: string; readonly plan?: Plan; readonly outcome?: string };

const mostDecisions = 12;
const longestReply = 2500;

const boardVerbs =
  /\b(?:delete|deleting|remove|removing|select|duplicat\w*|rename|move|resize|ungroup|reorder|colou?r|lock|unlock)\b/i;
const followUps = /\b(?:same|those|them|that|it|instead|preserve|keep|empty groups|proceed|go ahead|continue|retry)\b/i;
const talk =
  /^\s*(?:thanks?|thank you|got it|what\s+(?:did|have)\s+(?:we|you)|what(?:['’]s|\s+is)\s+left|what remains)\b/i;

/** At least once without a "don't" before it. */
const isWanted = (prompt: string, provider: RegExp): boolean =>
  [...prompt.matchAll(provider)].some(
    ({ index }) =>
      !/(?:do not|don['’]t|without|no)\s+(?:\w+\s+){0,5}$/i.test(prompt.slice(Math.max(0, index - 80), index)),
  );
const wantsMail = (prompt: string): boolean => isWanted(prompt, /\b(?:gmail|emails?|inbox)\b/gi);
const wantsDropbox = (prompt: string): boolean => isWanted(prompt, /\bdropbox\b/gi);

export function domain(prompt: string): Domain {
  if (wantsDropbox(prompt)) return 'dropbox';
  if (wantsMail(prompt)) return 'email';
  return boardVerbs.test(prompt) ? 'board' : 'general';
}

/** The turns come oldest first. */
export function workingTask(turns: readonly Turn[]): WorkingTask | null {
  let task = null as WorkingTask | null;
  for (const { prompt, answer, plan, outcome } of turns) {
    const about = domain(prompt);
    if (about !== 'general') task = { domain: about, request: prompt, decisions: [], lastResult: null };
    else if (task && followUps.test(prompt))
      task = { ...task, decisions: [...task.decisions, prompt].slice(-mostDecisions) };
    if (!task) continue;
    task = {
      ...task,
      ...(plan && { lastPlan: { summary: plan.summary, actions: plan.actions.map(told) } }),
      ...(outcome && { lastResult: outcome }),
      lastReply: answer.slice(0, longestReply),
    };
  }
  return task;
}

const told = ({ kind, collection, ids }: Plan['actions'][number]) => ({
  kind,
  collection,
  count: Array.isArray(ids) ? ids.length : undefined,
});

export function route(prompt: string, task: WorkingTask | null): Route {
  const conversational = talk.test(prompt);
  const continuation = !!task && (conversational || followUps.test(prompt));
  const own = domain(prompt);
  const about = own === 'general' && continuation ? task.domain : own;
  const email = !conversational && (about === 'email' || wantsMail(prompt));
  const dropbox = !conversational && (about === 'dropbox' || wantsDropbox(prompt));
  return {
    domain: about,
    dropbox,
    email,
    board: about === 'board' && !email && !dropbox,
    conversational,
    continuation,
  };
}
