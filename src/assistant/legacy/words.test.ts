/*
 * Checks what is understood from the bare wording of a prompt: the intent of a request, the
 * account or board it is about, and the task that earlier turns have set. Tables of prompts pin
 * down negations, small talk and follow-ups, where a small change to a pattern easily shifts
 * another case. One test also limits the time that long, repetitive prompts may take.
 */
import { expect, test } from 'vitest';
import { createsWidget, directFiles, requestIntent } from './intent.ts';
import { route, workingTask } from './task.ts';

test.each([
  ['create a widget that downloads the project files', 'create-widget'],
  ['download the attachments and then build a widget', 'import-files'],
  ['don’t download files, just make a widget', 'create-widget'],
  ['make widgets', 'assistant'],
  ['add images', 'import-files'],
  ['don’t import files', 'assistant'],
  ['download. The files are old', 'assistant'],
  ['yes!', 'import-files'],
])('%s: %s', (prompt, intent) => {
  // Every row gets this same history. "yes!" names nothing itself and depends on it, while "make
  // widgets" must stay `assistant` in spite of it.
  const prior = [
    { role: 'user', content: 'download all attachments' },
    { role: 'assistant', content: 'Shall I?' },
  ];
  expect(requestIntent(prompt, prior)).toBe(intent);
});

test('words that anybody may send are read at once', () => {
  const start = performance.now();
  // Thousands of beginnings of a phrase that is never completed are the worst case for a pattern
  // that backtracks. All three texts together have to stay below the limit.
  for (const text of ['add '.repeat(3000), 'do not '.repeat(2000), `${'no '.repeat(50)}${'a '.repeat(6000)}`]) {
    createsWidget(text);
    directFiles(text);
    route(text, null);
  }
  expect(performance.now() - start).toBeLessThan(2000);
});

const turn = (prompt: string, answer = 'Done.') => ({ prompt, answer });

// Small talk keeps the task's domain but asks for no account. Two providers in one prompt give one
// domain, Dropbox before mail, yet both flags. "without" up to five words before "Gmail" cancels
// the mention, so "remove" decides for the board.
test.each([
  [[turn('Read my gmail')], 'thanks, what’s left?', { domain: 'email', email: false, conversational: true }],
  [[turn('List my dropbox')], 'Do the same for the other folder', { domain: 'dropbox', dropbox: true }],
  [[], 'Compare my dropbox with my inbox', { domain: 'dropbox', dropbox: true, email: true, board: false }],
  [[], 'remove the duplicates, without touching Gmail', { domain: 'board', email: false, board: true }],
  [[turn('Read my gmail')], 'How old is Rome?', { domain: 'general', email: false, continuation: false }],
])('after %j, "%s" is about %j', (turns, prompt, expected) => {
  expect(route(prompt, workingTask(turns))).toMatchObject(expected);
});

test('a task keeps what was decided since, and small talk changes only its last reply', () => {
  // "Hello" starts no task, "Delete" starts one, "keep" adds a decision, and the question about
  // Rome replaces only the last reply.
  const turns = [turn('Hello'), turn('Delete the drafts'), turn('keep the PDFs'), turn('How old is Rome?', 'Old.')];
  expect(workingTask(turns.slice(0, 1))).toBeNull();
  expect(workingTask(turns)).toEqual({
    ...{ domain: 'board', request: 'Delete the drafts', decisions: ['keep the PDFs'] },
    ...{ lastResult: null, lastReply: 'Old.' },
  });
});
