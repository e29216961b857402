// What a request is about, by its words: a widget that is to be made, files that are to be brought, or anything else.

import { fields, isText } from '../../model/reading.ts';

export const normalize = (value: unknown): string =>
  String(value ?? '')
    .normalize('NFKC')
    .replace(/[\u2018\u2019\u02bc]/g, "'");

const goAhead = /^(?:yes|proceed|go ahead|do it|try again|retry|continue)[.!\s]*$/i;

/** Whoever only says "go ahead" means what he asked before. `prior` is the conversation so far. */
export function previousPrompt(prompt: string, prior: readonly unknown[]): string {
  if (!goAhead.test(prompt.trim())) return prompt;
  const { content } = fields(prior.map(fields).findLast(({ role }) => role === 'user'));
  return isText(content) ? content : prompt;
}

/** Whether what follows this text is what the user doesn't want. */
export const negated = (prefix: string): boolean =>
  /(?:do not|don't|never|without|no need to)\s+(?:\w+\s+){0,5}$/i.test(prefix.slice(-100));

const files =
  /\b(?:download|import|pull|bring|add)\b[^.!?\n\r]{0,100}?\b(?:assets?|files?|attachments?|pdfs?|videos?|originals?|edits?|images?)\b/gi;
const widgets = /\b(?:make|create|build|write|design|generate|code|add)\b[^.!?\n\r]{0,100}?\bwidget\b/gi;

const some = (text: string, wish: RegExp, isMeant: (before: string) => boolean): boolean =>
  [...text.matchAll(wish)].some(({ index }) => isMeant(text.slice(0, index)));

export const directFiles = (prompt: unknown): boolean => some(normalize(prompt), files, (before) => !negated(before));

export const createsWidget = (prompt: unknown): boolean =>
  some(normalize(prompt), widgets, (before) => !negated(before) && !directFiles(before));

export function requestIntent(
  prompt: string,
  prior: readonly unknown[],
): 'create-widget' | 'import-files' | 'assistant' {
  const meant = previousPrompt(prompt, prior);
  if (createsWidget(meant)) return 'create-widget';
  return directFiles(meant) ? 'import-files' : 'assistant';
}
