// What has been written and not sent yet: one draft for each conversation and each thread. They are plain records, since
// they move along when the chat moves into a window of its own.

import { announcement } from '../../../page/announcement.ts';
import { uid } from '../../../page/ids.ts';
import { type Composed, composeModel } from '../../compose.ts';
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

export function draftOf(contextId: string, threadId?: string): Draft {
  const key = `${contextId}:${threadId ?? 'feed'}`;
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

/** Another member has signed in. */
export function clearDrafts(): void {
  drafts = new Map();
  draftsChanged.tell();
}

const isEmpty = ({ rich, files, gif }: Draft): boolean => !rich.text && !files.length && !gif;

export const allDrafts = (): Drafts => Object.fromEntries([...drafts].filter(([, draft]) => !isEmpty(draft)));

export function putDrafts(all: Drafts): void {
  drafts = new Map(Object.entries(all));
  draftsChanged.tell();
}
