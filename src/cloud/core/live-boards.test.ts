import { test } from 'vitest';
import { tortureLive } from '../../../tests/live-torture.ts';

// `npm run torture` does it many times more.
test('whatever the network and the applications do, everybody ends with the same board', { timeout: 120_000 }, () =>
  tortureLive(6),
);
