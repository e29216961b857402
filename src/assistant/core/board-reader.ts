// Reads the objects of the open board, which may be thousands: a stretch at a time, so that the page is never held up, and
// only those that have changed since the last time.

import type { Fields } from '../../model/reading.ts';
import { type NativeAnswer, type NativeOperations, type Stretch, valueIn } from '../native.ts';

type Ask = (args: NativeOperations['objects']['args']) => Promise<NativeAnswer<Stretch>>;

export function boardReader() {
  let last: { state: string; records: readonly object[]; data: Fields } | undefined;

  return async (state: string, ask: Ask): Promise<Fields> => {
    const known = last;
    if (known?.state === state) return known.data;
    const records: object[] = [];
    for (let from: number | undefined = 0; from !== undefined; ) {
      const { records: more, next, counts }: Stretch = valueIn(await ask({ state, known: known?.state, from }));
      for (const record of more)
        if (Array.isArray(record)) records.push(...known!.records.slice(record[0], record[1] + 1));
        else records.push(record);
      from = next;
      if (next === undefined) last = { state, records, data: sorted(records, counts) };
    }
    return last!.data;
  };
}

function sorted(records: readonly object[], counts: Stretch['counts']): Fields {
  let from = 0;
  return Object.fromEntries(counts.map(([collection, count]) => [collection, records.slice(from, (from += count))]));
}
