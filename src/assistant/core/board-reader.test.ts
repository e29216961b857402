/*
 * Reads a small board three times with one reader, which keeps the last state between calls, so
 * the order of the reads matters.
 */
import { expect, test } from 'vitest';
import { boardReader } from './board-reader.ts';

test('reads a board in stretches, and the next time only what is new', async () => {
  const [a, b, c, layer] = [{ id: 'a' }, { id: 'b' }, { id: 'c' }, { id: 'l' }];
  const read = boardReader();
  const first = [
    { records: [a, b], counts: [['items', 2] as const, ['layers', 1] as const], next: 2 },
    { records: [layer], counts: [['items', 2] as const, ['layers', 1] as const] },
  ];
  const ask = (stretches: object[]) => async () => ({ ok: true, value: stretches.shift() }) as never;
  expect(await read('1', ask(first))).toEqual({ items: [a, b], layers: [layer] });
  // A pair is an inclusive range in the flat list of the last read, [a, b, layer]: [1, 1] brings
  // b, [2, 2] the layer.
  const second = [
    {
      records: [[1, 1], c, [2, 2]],
      counts: [
        ['items', 2],
        ['layers', 1],
      ],
    },
  ];
  expect(await read('2', ask(second))).toEqual({ items: [b, c], layers: [layer] });
  // The state is unchanged, so the empty list is never asked.
  expect(await read('2', ask([]))).toEqual({ items: [b, c], layers: [layer] });
});
