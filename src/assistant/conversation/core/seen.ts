// What the model of a conversation has been told of the things on the board, and by which look: the board carries out
// changes only where nobody else has changed anything since.

import { isList, isText } from '../../../model/reading.ts';
import type { Known } from '../../native.ts';
import type { StoredConversation } from '../conversation.ts';
import type { ActiveRun } from './parts.ts';

/** By conversation and id. */
const told = new WeakMap<StoredConversation, Map<string, number>>();

const idsIn = (text: string): string[] => [...text.matchAll(/"id":"([^"\\]+)"/g)].map(([, id]) => id!);

function looksOf(session: StoredConversation): Map<string, number> {
  const known = told.get(session);
  if (known) return known;
  // What it was told before the application was started anew, no board remembers: it has to look again.
  const texts = (session.input ?? []).flatMap(({ output }) => (isList(output) ? output : []) as { text?: unknown }[]);
  const made = new Map(texts.flatMap(({ text }) => (isText(text) ? idsIn(text) : [])).map((id) => [id, 0]));
  told.set(session, made);
  return made;
}

/** The run's model is given this text, which may hold what the run has last looked at. */
export function noteTold(run: ActiveRun, text: string): void {
  const { look } = run;
  if (look === undefined) return;
  const looks = looksOf(run.session);
  for (const id of idsIn(text)) looks.set(id, look);
  delete run.look;
}

/** What the model knows of all that a plan names. */
export function knownOf(run: ActiveRun, plan: unknown): Known | undefined {
  const { session, firstLook: first } = run;
  if (first === undefined) return undefined;
  const looks = looksOf(session);
  const named = new Set(JSON.stringify(plan).match(/(?<=")[^"\\]{1,100}(?=")/g));
  const known = [...named].flatMap((id) => (looks.has(id) ? [[id, looks.get(id)!]] : []));
  return { conversation: session.id, looks: Object.fromEntries(known), first };
}
