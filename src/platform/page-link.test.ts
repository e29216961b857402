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
  socket.emit('message', '[0, "window", ["minimize"]]');
  await vi.waitFor(() => expect(log.mock.calls).toEqual([['The message "window" failed.', failure]]));
  expect(answers.join('')).toBe('[7,null,"The window is gone."]');
  log.mockRestore();
});
