// What is written and not yet sent. Each conversation has its own, and the core keeps them: they outlive this page.

import pLimit from 'p-limit';
import { announcement } from '../../../../page/announcement.ts';
import { byId } from '../../../../page/elements.ts';
import { keep } from '../../../../page/storage.ts';
import { ask, reach } from '../ask.ts';
import { told } from '../notices.ts';
import { change, conversation, state } from '../state.ts';
import { showLatest } from '../transcript/transcript.ts';

/** In milliseconds. Whoever types on without a pause still has all but the last second kept. */
const [pause, longestPause] = [250, 1000];

/** What stands in the prompt is another. */
export const written = announcement();

/** As they are here, which is newer than what the core has. */
const drafts = new Map<string, string>();
const inTurn = pLimit(1);
/** What the core has been told of them. */
const kept = new Map<string, string>();
/** The conversation whose draft stands in the prompt. */
let shown: string | undefined;
let timer: ReturnType<typeof setTimeout> | undefined;
let since: number | undefined;

export const prompt = (): HTMLTextAreaElement => byId('prompt');
export const draftOf = (id: string): string => drafts.get(id) ?? conversation(id)?.draft ?? '';

/** The user has written something, or something was written for him. */
export function drafted(): void {
  written.tell();
  if (state.current) drafts.set(state.current, prompt().value);
  since ??= performance.now();
  clearTimeout(timer);
  const isLate = performance.now() - since > longestPause;
  timer = setTimeout(told(saveDraft), isLate ? 0 : pause);
}

export async function saveDraft(): Promise<void> {
  clearTimeout(timer);
  since = undefined;
  if (!state.current && prompt().value) await create();
  const { current } = state;
  if (!current) return;
  await replaceDraft(current, prompt().value);
}

export function replaceDraft(id: string, text: string): Promise<void> {
  drafts.set(id, text);
  // One after the other: an older text that came last would be the one that stays.
  return inTurn(async () => {
    const newest = draftOf(id);
    if (newest === (kept.get(id) ?? conversation(id)?.draft ?? '')) return;
    await ask('draft', { id, text: newest });
    kept.set(id, newest);
  });
}

/** Puts the draft of the conversation on screen into the prompt, where that holds another's or nothing. */
export function showDraft(): void {
  const { current } = state;
  const field = prompt();
  if (current !== shown || !field.value) field.value = current ? draftOf(current) : '';
  shown = current;
  written.tell();
}

let creating: Promise<string> | undefined;

/** Makes a conversation for what stands in the composer. Answers its id. */
export function create(): Promise<string> {
  creating ??= begin().finally(() => (creating = undefined));
  return creating;
}
export const created = (): Promise<unknown> => Promise.resolve(creating);

async function begin(): Promise<string> {
  const session = await ask('new', {});
  const { id } = session;
  keep('vqAssistantCurrent', id);
  drafts.set(id, prompt().value);
  shown = id;
  const isKnown = state.sessions.some((each) => each.id === id);
  change({ current: id, ...(!isKnown && { sessions: [session, ...state.sessions] }) });
  showLatest();
  return id;
}

/** After the core was away: what it has missed. */
export function saveMissed(): void {
  kept.clear();
  for (const [id, text] of drafts) if (conversation(id)) void told(replaceDraft)(id, text);
}

export function forgetDrafts(): void {
  clearTimeout(timer);
  drafts.clear();
  kept.clear();
  prompt().value = '';
  shown = undefined;
}

/** The page goes away, and the request outlives it. */
export function saveLast(): void {
  const { current, isRestored } = state;
  if (!current || !isRestored) return;
  const body = JSON.stringify({ id: current, text: prompt().value });
  const request = { method: 'POST', headers: { 'Content-Type': 'application/json' }, body, keepalive: true };
  void reach('/api/draft', request).catch(() => {});
}
