// Which records of a list stand elsewhere now, in few words: a picture that was raised is one id, and not the order
// of thousands. Whoever changes the order at the same moment moves other records, so both are kept.

/** They stand side by side, right above `after` and below `before`. Without one of these they are at that end. */
export type Move = { readonly ids: readonly string[]; readonly after?: string; readonly before?: string };

/** What brings the same ids from one order into another. As many as possible stay where they are. */
export function moves(was: readonly string[], is: readonly string[]): Move[] {
  let start = 0;
  while (start < is.length && was[start] === is[start]) start++;
  let end = is.length;
  while (end > start && was[end - 1] === is[end - 1]) end--;
  const places = new Map<string, number>();
  for (let at = start; at < end; at++) places.set(was[at]!, at + 1);
  const stay = rising(is.slice(start, end).map((id) => places.get(id) ?? 0));
  const found: Move[] = [];
  for (let at = start; at < end; at++) {
    if (stay[at - start]) continue;
    const from = at;
    while (at < end && !stay[at - start]) at++;
    const [after, before] = [is[from - 1], is[at]];
    found.push({
      ids: is.slice(from, at),
      ...(after !== undefined && { after }),
      ...(before !== undefined && { before }),
    });
  }
  return found;
}

/** The records after the moves, none lost and none doubled. Those whose neighbours have all gone stay where they are. */
export function moved<R extends { readonly id?: unknown }>(records: readonly R[], list: readonly Move[]): readonly R[] {
  const named = new Set<unknown>(list.flatMap(({ ids, after, before }) => [...ids, after, before]));
  const places = new Map<unknown, number>();
  for (let place = 0; place < records.length; place++) {
    const { id } = records[place]!;
    if (named.has(id) && !places.has(id)) places.set(id, place);
  }
  const going = new Set<unknown>(list.flatMap(({ ids }) => ids));
  const stands = (id: string): number | undefined => (going.has(id) ? undefined : places.get(id));
  const taken = new Set<number>();
  /** By the place that they come before. */
  const put = new Map<number, R[]>();
  for (const { ids, after, before } of list) {
    const below = after === undefined ? -1 : stands(after);
    const gap = before === undefined ? records.length : below === undefined ? stands(before) : below + 1;
    if (gap === undefined) continue;
    for (const id of ids) {
      const place = places.get(id);
      if (place === undefined || taken.has(place)) continue;
      taken.add(place);
      if (!put.has(gap)) put.set(gap, []);
      put.get(gap)!.push(records[place]!);
    }
  }
  const result: R[] = [];
  for (let place = 0; place <= records.length; place++) {
    const here = put.get(place);
    if (here) result.push(...here);
    if (place < records.length && !taken.has(place)) result.push(records[place]!);
  }
  return result;
}

/** Which of the numbers are in the longest run that already rises, as 1 or 0. Those that are 0 never belong to it. */
export function rising(numbers: readonly number[]): Uint8Array {
  const ends: number[] = [];
  const previous = new Int32Array(numbers.length).fill(-1);
  for (let i = 0; i < numbers.length; i++) {
    const number = numbers[i]!;
    if (!number) continue;
    let low = 0;
    let high = ends.length;
    // Mostly it only goes on.
    if (high && numbers[ends[high - 1]!]! < number) low = high;
    while (low < high) {
      const mid = (low + high) >> 1;
      if (numbers[ends[mid]!]! < number) low = mid + 1;
      else high = mid;
    }
    if (low) previous[i] = ends[low - 1]!;
    ends[low] = i;
  }
  const run = new Uint8Array(numbers.length);
  for (let at = ends.at(-1) ?? -1; at >= 0; at = previous[at]!) run[at] = 1;
  return run;
}
