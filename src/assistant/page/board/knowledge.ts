// What the model of each conversation has seen of the board. People work on while it thinks: what anybody has changed
// since, it may neither change nor delete before it has looked again. Its own changes it knows.

import { apply, type Change, exactly, mostChanges, type Shared } from '../../../model/changes.ts';
import { listsBy } from '../../../model/scene-index.ts';
import { sharedAfter } from '../../../model/shared.ts';
import { mergeTableDraft } from '../../../tables/changes/table-merge.ts';
import type { assistantTables } from '../../../tables/page/panel.ts';
import type { Known } from '../../native.ts';
import { actionRow } from '../../plan/actions.ts';
import type { EditAction } from '../../plan/edit-check.ts';
import { requireSame, stale } from '../../plan/identity.ts';
import type { Action } from '../../plan/plan.ts';

type Table = ReturnType<NonNullable<Awaited<ReturnType<typeof assistantTables>>>['seen']>;
/** The board and the open table as they stood then. */
export type Seen = { board: Shared; table: Table };

type Conversation = {
  /** The newest last. `learnt` counts the model's own changes that the board of the look has taken in. */
  looks: Map<number, Seen & { learnt: number }>;
  own: (readonly Change[])[];
};

const conversations = new Map<string, Conversation>();
const [mostConversations, mostLooks] = [8, 40];

/** No other page of the board has counted this far. */
let last = Date.now();

/** Answers a number for what a model is about to be told. */
export function remember(conversation: string, seen: Seen): number {
  const known = conversations.get(conversation) ?? { looks: new Map(), own: [] };
  conversations.delete(conversation);
  conversations.set(conversation, known);
  known.looks.set(++last, { ...seen, learnt: known.own.length });
  if (known.looks.size > mostLooks) known.looks.delete(known.looks.keys().next().value!);
  if (conversations.size > mostConversations) conversations.delete(conversations.keys().next().value!);
  return last;
}

/** Another board has come: whatever was seen of this one has to be looked at again. Answers how to get it back. */
export function forgetLooks(): () => void {
  const known = [...conversations];
  conversations.clear();
  return () => {
    for (const [id, conversation] of known) conversations.set(id, conversation);
  };
}

/**
 * The board as the model knew it when it was last told of that record, with its own changes since. What it was never told
 * of, it knows from the first look.
 */
function seenWith(id: string, { conversation, looks: told, first }: Known): Seen | undefined {
  const { looks, own = [] } = conversations.get(conversation) ?? {};
  const isTold = Object.hasOwn(told, id);
  const seen = looks?.get(isTold ? told[id]! : first);
  if (!seen && isTold)
    throw stale('This board was opened anew since you looked at it. Look at the targets again, and retry.');
  for (; seen && seen.learnt < own.length; seen.learnt++)
    seen.board = sharedAfter(apply(seen.board, own[seen.learnt]!));
  return seen;
}

/** Refuses to change or delete what somebody else has changed since the model was told of it. */
export function requireKnown(actions: readonly Action[], known: Known, now: Shared): void {
  for (const action of actions as readonly EditAction[]) {
    const { kind, id, ids = [id as string] } = action;
    if (!actionRow(kind).overwrites) continue;
    for (const [seen, alike] of listsBy(ids, (id) => seenWith(id, known)))
      requireSame([{ ...action, ids: alike, id: alike[0] }], seen.board, now);
  }
}

/** The model has made this change itself. What somebody else has changed besides, it still doesn't know. */
export function learn(
  conversation: string | undefined,
  before: Shared,
  after: Shared,
  only = (_: object) => true,
): void {
  const known = conversations.get(conversation ?? '');
  if (!known || before === after) return;
  const own = exactly(before, after).filter(only);
  if (own.length > mostChanges) known.looks.clear();
  else known.own.push(own);
}

/** No model has to know of this change: it is only another way of keeping the board. */
export function learnAll(before: Shared, after: Shared): void {
  for (const conversation of conversations.keys()) learn(conversation, before, after);
}

/** The same for the tables. */
export const tablesKnownTo = (known: Known) => ({
  open: [...(conversations.get(known.conversation)?.looks.values() ?? [])].at(-1)?.table?.id,
  seen: (id: string): Table => seenWith(id, known)?.table,
  learn(before: NonNullable<Table>, after: NonNullable<Table>): void {
    for (const seen of conversations.get(known.conversation)?.looks.values() ?? [])
      if (seen.table?.id === after.id) seen.table = mergeTableDraft(before, after, seen.table).table ?? undefined;
  },
});
