// Lists that two people have changed at once: what either has added or removed counts, and the order of whoever changed it.

/** Each entry once. Where both changed the order, mine counts, and what only they have comes last. */
export function mergeEntries(
  had: readonly string[],
  mine: readonly string[],
  theirs: readonly string[],
  isKept: (entry: string) => boolean = keptIn(had, mine, theirs),
): string[] {
  const isMineMoved = isMoved(had, mine);
  if (isMineMoved && isMoved(had, theirs)) return [...new Set([...mine, ...theirs])].filter(isKept);
  const [order, other] = isMineMoved ? [mine, theirs] : [theirs, mine];
  const merged = [...new Set(order)];
  const known = new Set(merged);
  const end = other.findLastIndex((entry) => known.has(entry));
  // What was put behind something stays there, and what came last is last.
  for (const [at, entry] of other.entries()) {
    if (known.has(entry)) continue;
    known.add(entry);
    if (at > end) merged.push(entry);
    else merged.splice(at ? merged.indexOf(other[at - 1]!) + 1 : 0, 0, entry);
  }
  return merged.filter(isKept);
}

function keptIn(had: readonly string[], mine: readonly string[], theirs: readonly string[]) {
  const [before, here, there] = [had, mine, theirs].map((list) => new Set(list));
  return (entry: string): boolean => (before!.has(entry) ? here!.has(entry) && there!.has(entry) : true);
}

/** Whether those that are in both follow each other differently. */
function isMoved(before: readonly string[], after: readonly string[]): boolean {
  const [was, is] = [new Set(before), new Set(after)];
  const stayed = before.filter((entry) => is.has(entry));
  return after.filter((entry) => was.has(entry)).some((entry, at) => entry !== stayed[at]);
}
