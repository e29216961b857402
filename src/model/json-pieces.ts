// Writes large values as JSON text piece by piece, so that nobody waits for all of it: a board can have 30 MB.

/** A value with more parts than this is written part by part. */
const mostParts = 1000;

/** `write` may have a way of its own for some values. */
export function* jsonPieces<Piece = string>(
  value: unknown,
  write: (value: unknown) => Iterable<string | Piece> | undefined = () => undefined,
): Generator<string | Piece> {
  const own = write(value);
  if (own) {
    yield* own;
    return;
  }
  if (typeof value !== 'object' || !value || partsLeft(value, mostParts) >= 0) {
    yield JSON.stringify(value) ?? 'null';
    return;
  }
  const isList = Array.isArray(value);
  yield isList ? '[' : '{';
  let comma = '';
  for (const [name, part] of Object.entries(value)) {
    if (part === undefined && !isList) continue;
    yield isList ? comma : `${comma}${JSON.stringify(name)}:`;
    yield* jsonPieces(part, write);
    comma = ',';
  }
  yield isList ? ']' : '}';
}

/** What is left of `most` when the values in this one are counted off; it stops below zero. */
function partsLeft(value: unknown, most: number): number {
  if (typeof value !== 'object' || !value) return most - 1;
  if (Array.isArray(value)) for (let at = 0; at < value.length && most >= 0; at++) most = partsLeft(value[at], most);
  else for (const name in value) most = partsLeft((value as Record<string, unknown>)[name], most);
  return most;
}
