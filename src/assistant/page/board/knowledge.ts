// What the model of each conversation doesn't know yet. People work on while it thinks: what anybody has changed since it was
// told of a thing, it may neither delete nor write over with what it made of the older state. Its own changes it knows.

import { changes, type Shared } from '../../../model/changes.ts';
import { Recent } from '../../../model/recent.ts';
import { collections } from '../../../model/scene.ts';
import { own, same } from '../../../model/shared.ts';
import { isSameTable } from '../../../tables/changes/canonical-table.ts';
import { mergeTableDraft } from '../../../tables/changes/table-merge.ts';
import type { assistantTables } from '../../../tables/page/panel.ts';
import type { Known } from '../../native.ts';
import { actionRow } from '../../plan/actions.ts';
import { affected, idsOf, passing, stale, targetsChanged } from '../../plan/identity.ts';
import type { Action } from '../../plan/plan.ts';

type Table = ReturnType<NonNullable<Awaited<ReturnType<typeof assistantTables>>>['seen']>;
/** The board and the open table as they stand. */
export type Seen = { board: Shared; table: Table };

type Conversation = {
  begun: number;
  /** As it was when the changes of others were last noted, with its own since. */
  board: Shared;
  /** When others last changed a field of a record, by both. The field without a name stands for the whole record. */
  changed: Map<string, number>;
  /** The open table, and from which look on it was so. The newest last. */
  tables: { since: number; table: Table }[];
};

const conversations = new Recent<Conversation>({ entries: 8 });
const mostTables = 40;

/** Counts looks and changes alike. No other page of the board has counted this far. */
let last = Date.now();

/** Answers a number for what a model is about to be told. */
export function remember(conversation: string, { board, table }: Seen): number {
  const known = conversations.get(conversation) ?? { begun: last + 1, board, changed: new Map(), tables: [] };
  conversations.set(conversation, known);
  note(known, board);
  const newest = known.tables.at(-1);
  const isKnown = newest?.table === table || (newest?.table && table && isSameTable(newest.table, table));
  if (!isKnown) known.tables = [...known.tables, { since: last, table }].slice(-mostTables);
  return last;
}

function note(known: Conversation, now: Shared): void {
  last++;
  const news = changes(known.board, now);
  for (const { added, updated, removed } of collections.map((collection) => news[collection])) {
    for (const { id } of [...added, ...removed]) known.changed.set(`${id} `, last);
    for (const { was, is } of updated) {
      const fields = Object.keys({ ...was, ...is }).filter((field) => !same(own(was, field), own(is, field)));
      // A still that was made late is no change.
      if (fields.some((field) => !passing.has(field)))
        for (const field of ['', ...fields]) known.changed.set(`${is.id} ${field}`, last);
    }
  }
  known.board = now;
}

/** Another board has come: whatever was seen of this one has to be looked at again. Answers how to get it back. */
export function forgetLooks(): () => void {
  const known = [...conversations];
  conversations.clear();
  return () => {
    for (const [id, conversation] of known) conversations.set(id, conversation);
  };
}

/** When the model was last told of it. What it was never told of, it knows from the first look of its request. */
function toldOf(id: string, { conversation, looks, first }: Known): number {
  if (!Object.hasOwn(looks, id)) return first;
  if (looks[id]! >= (conversations.get(conversation)?.begun ?? Infinity)) return looks[id]!;
  throw stale('This board was opened anew since you looked at it. Look at the targets again, and retry.');
}

/** A model writes these by what stood there before. All others are as the user has just asked for them, whatever they were. */
const madeOfOld = new Set(['', 'x', 'y', 'w', 'h', 'text', 'textRuns', 'description', 'checklist', 'widget', 'points']);

/** Refuses what would spoil a change that the model doesn't know of. */
export function requireKnown(actions: readonly Action[], known: Known, now: Shared): void {
  const conversation = conversations.get(known.conversation);
  if (conversation) note(conversation, now);
  for (const action of actions) {
    const { overwrites, family } = actionRow(action.kind);
    if (!overwrites) continue;
    const oldest = idsOf(action).reduce((least, id) => Math.min(least, toldOf(id, known)), Infinity);
    const fields = overwrites(action);
    const isNews = (id: string, field: string): boolean => {
      const told = known.looks[id] ?? oldest;
      const since = family !== 'layout' && madeOfOld.has(field) ? told : Math.max(told, known.first);
      return (conversation?.changed.get(`${id} ${field}`) ?? 0) > since;
    };
    const ids = [...affected([action], now, false).values()].map(({ id }) => id);
    const spoiled = ids.filter((id) => fields.some((field) => isNews(id, field)));
    const moved = `Somebody has just moved these: ${spoiled.join(', ')}. Leave them where they are, and arrange the others.`;
    if (spoiled.length) throw stale(family === 'layout' ? moved : targetsChanged);
  }
}

/** The model has made this change itself. What somebody else has changed besides, it still doesn't know. */
export function learn(conversation: string | undefined, before: Shared, after: Shared): void {
  const known = conversations.get(conversation ?? '');
  if (!known) return;
  note(known, before);
  known.board = after;
}

/** No model has to know of this change: it is only another way of keeping the board. */
export function learnAll(before: Shared, after: Shared): void {
  for (const [conversation] of [...conversations]) learn(conversation, before, after);
}

/** The same for the tables. */
export function tablesKnownTo(known: Known) {
  const { tables = [] } = conversations.get(known.conversation) ?? {};
  return {
    open: tables.at(-1)?.table?.id,
    seen: (id: string): Table => tables.findLast(({ since }) => since <= toldOf(id, known))?.table,
    learn(before: NonNullable<Table>, after: NonNullable<Table>): void {
      for (const seen of tables)
        if (seen.table?.id === after.id) seen.table = mergeTableDraft(before, after, seen.table).table ?? undefined;
    },
  };
}
