/*
 * Checks `unreadAnswers` with plain emitters that have just what it touches: a `writableLength`, a
 * `destroy` and the 'close' event.
 */
import { EventEmitter } from 'node:events';
import type { ServerResponse } from 'node:http';
import { expect, test } from 'vitest';
import { unreadAnswers } from './unread.ts';

const megabyte = 1024 * 1024;

test('answers that nobody reads go, the oldest first, before they fill the memory', () => {
  const ended: string[] = [];
  const note = unreadAnswers(10 * megabyte);
  const answer = (name: string, size: number) => {
    const response = Object.assign(new EventEmitter(), {
      writableLength: size * megabyte,
      // `push` returns the new length, which is never 0, so 'close' follows and the answer leaves
      // the count.
      destroy: () => ended.push(name) && response.emit('close'),
    });
    note(response as unknown as ServerResponse);
    return response;
  };
  answer('first', 4);
  const read = answer('read', 4);
  answer('small', 0.5);
  read.writableLength = 0;
  answer('third', 4);
  expect(ended).toEqual([]);
  answer('fourth', 4);
  expect(ended).toEqual(['first']);
  // 2 + 4 + 4 makes exactly 10 megabytes, which still fits.
  answer('fifth', 2);
  expect(ended).toEqual(['first']);
});
