// What has been written and not sent yet: one draft for each conversation and each thread, and for each message that is
// being changed. They are plain records, since they move along when the chat moves into another window.

import { announcement } from '../../../page/announcement.ts';
import { uid } from '../../../page/ids.ts';
import { type Composed, composeModel, composeText } from '../../compose.ts';
import type { Attachment, Gif } from '../../messages.ts';

export type Draft = {
  /** The message will have it: another one after each change, so that nothing is sent twice and nothing too little. */
  id: string;
  /** The text as it is edited. */
  rich: Composed;
  files: Attachment[];
  gif: Gif | null;
  /** Ids of members who were chosen from a list. */
  mentions: string[];
};
export type Drafts = Readonly<Record<string, Draft>>;

/** What a draft holds beside its text has changed, or it is another one. */
export const draftsChanged = announcement();

let drafts = new Map<string, Draft>();

const newDraft = (): Draft => ({ id: uid(), rich: composeModel(''), files: [], gif: null, mentions: [] });

const keyOf = (contextId: string, threadId = 'feed'): string => `${contextId}:${threadId}`;
const changeKeyOf = (messageId: string): string => keyOf('change', messageId);

export function draftOf(contextId: string, threadId?: string): Draft {
  const key = keyOf(contextId, threadId);
  const draft = drafts.get(key) ?? newDraft();
  drafts.set(key, draft);
  return draft;
}

/** Each change goes through here. */
export function changeDraft(draft: Draft, change: Partial<Draft> = {}): void {
  Object.assign(draft, change, { id: uid() });
  draftsChanged.tell();
}

export const emptyDraft = (draft: Draft): void => changeDraft(draft, newDraft());

/** What a message is to say instead, as far as that has been written. */
export const changeOf = (messageId: string): string | undefined => drafts.get(changeKeyOf(messageId))?.rich.text;

/** Without a text, nobody is changing the message any more. */
export function keepChange(messageId: string, text?: string): void {
  if (text === undefined) drafts.delete(changeKeyOf(messageId));
  else drafts.set(changeKeyOf(messageId), { ...newDraft(), rich: { text, textRuns: [] } });
  draftsChanged.tell();
}

/** Another member has signed in. */
export function clearDrafts(): void {
  drafts = new Map();
  draftsChanged.tell();
}

const isEmpty = ({ rich, files, gif }: Draft): boolean => !rich.text && !files.length && !gif;

/** For another window, which hears nothing of the files that are still on their way. */
export const allDrafts = (): Drafts =>
  Object.fromEntries(
    [...drafts]
      .map(([key, draft]) => [key, { ...draft, files: draft.files.filter(({ uploading }) => !uploading) }] as const)
      .filter(([, draft]) => !isEmpty(draft)),
  );

/** From another window. */
export function addDrafts(all: Drafts): void {
  for (const [key, draft] of Object.entries(all)) {
    const here = drafts.get(key);
    // Files may be on their way into it.
    if (here) Object.assign(here, isEmpty(here) ? draft : joined(here, draft));
    else drafts.set(key, draft);
  }
  draftsChanged.tell();
}

/**
 * What was written in one place belongs to another one, which is about to be shown: `draftsChanged` is told after that. Answers
 * whether there was anything.
 */
export function moveDraft(from: string, to: string): boolean {
  const draft = drafts.get(keyOf(from));
  drafts.delete(keyOf(from));
  if (!draft || isEmpty(draft)) return false;
  const there = drafts.get(keyOf(to));
  // The same record, so that whoever is writing it goes on.
  if (!there || isEmpty(there)) drafts.set(keyOf(to), draft);
  else Object.assign(there, joined(there, draft));
  return true;
}

/** Goes on with a text where it was written. */
export function resumeDraft(contextId: string, threadId: string | undefined, draft: Omit<Draft, 'id'>): void {
  addDrafts({ [keyOf(contextId, threadId)]: { ...draft, id: uid() } });
}

/** What stands there already comes first. */
function joined(here: Draft, next: Draft): Draft {
  const texts = [here, next].map(({ rich }) => composeText(rich)).filter(Boolean);
  return {
    id: uid(),
    rich: composeModel(texts.join('\n')),
    files: [...here.files, ...next.files],
    gif: here.gif ?? next.gif,
    mentions: [...new Set([...here.mentions, ...next.mentions])],
  };
}
