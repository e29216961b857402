/*
 * Drives a `PageLink` with event emitters in place of sockets: what the page would send is emitted
 * as "message", and what the link sends is collected as text. The tests follow failures, questions
 * and bodies through the loss of a page, where whatever still waits has to be rejected rather than
 * hang.
 */
import { EventEmitter } from 'node:events';
import { expect, test, vi } from 'vitest';
import type { WebSocket } from 'ws';
import { PageLink } from './page-link.ts';

test('a failure is answered where the page waits for an answer, and logged where it does not', async () => {
  const failure = new Error('The window is gone.');
  const answers: string[] = [];
  const send = (part: Uint8Array | string) => answers.push(String(part));
  const socket = Object.assign(new EventEmitter(), { OPEN: 1, readyState: 1, send });
  const log = vi.spyOn(console, 'error').mockReturnValue();
  new PageLink(() => Promise.reject(failure)).socket(socket as unknown as WebSocket);
  socket.emit('message', '[7, "pin", []]');
  // An id of 0 marks a one-way message: its failure goes to the log and nothing is sent back.
  socket.emit('message', '[0, "window", ["minimize"]]');
  await vi.waitFor(() => expect(log.mock.calls).toEqual([['The message "window" failed.', failure]]));
  expect(answers.join('')).toBe('[7,null,"The window is gone."]');
  log.mockRestore();
});

test('a question waits for the page, and fails once the page that was asked is gone', async () => {
  const sent: string[] = [];
  const open = () => {
    const send = (part: Uint8Array | string) => sent.push(String(part));
    return Object.assign(new EventEmitter(), { OPEN: 1, readyState: 1, send, terminate() {} });
  };
  const link = new PageLink(() => {});
  const [first, second] = [open(), open()];
  // Asked before there is a socket, so it is kept and not yet marked as sent. That is why the
  // first socket's arrival delivers it instead of rejecting it.
  const asked = link.ask('save-all', { quickly: true });
  link.socket(first as unknown as WebSocket);
  expect(sent).toEqual(['[0,"save-all",[1,{"quickly":true}]]']);
  link.answered([1, 'done']);
  expect(await asked).toBe('done');

  // These get the ids 2 and 3. Only 2 is answered, so 3 is still open when the second socket takes
  // over.
  const lost = [link.ask('save-all', null), link.ask('save-all', null)];
  link.answered([2, null, 'Not now.']);
  await expect(lost[0]).rejects.toThrow('Not now.');
  link.socket(second as unknown as WebSocket);
  await expect(lost[1]).rejects.toThrow('The page has loaded again.');
  const late = link.ask('save-all', null);
  second.emit('close');
  await expect(late).rejects.toThrow('The page has closed.');
  // With no socket this was never sent, and a lost page would leave it waiting; `end` rejects such
  // questions too.
  const never = link.ask('save-all', null);
  link.end();
  await expect(never).rejects.toThrow('The window has closed.');
});

test('whoever waits for what a page was sending hears that it has crashed', async () => {
  const taken: unknown[] = [];
  const link = new PageLink((_, args) => void taken.push(args[0]));
  const socket = Object.assign(new EventEmitter(), { OPEN: 1, readyState: 1, send() {}, terminate() {} });
  link.socket(socket as unknown as WebSocket);
  // The fourth element names a body that comes separately. The taker gets a promise for it as its
  // first argument, and here the page closes before the body arrives.
  socket.emit('message', '[1, "autosave", [null], "board"]');
  socket.emit('close');
  await expect(taken[0]).rejects.toThrow('The page has closed.');
});
