import { expect, test } from 'vitest';
import { walkBoards } from './copies-walk.ts';

// `npm run torture` takes many more walks.
test('whatever becomes of files, rights, the service and the application, somebody finds all that he has written', {
  timeout: 240_000,
}, async () => {
  expect(await walkBoards(Math.floor(Math.random() * 1e6), 12)).toBeUndefined();
});
