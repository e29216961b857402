// A board as JSON text in memory of its own. Such a text moves from thread to thread without being copied, and is
// gone from where it was.

export type BoardText = Uint8Array<ArrayBuffer>;

export const readBoard = (text: BoardText): unknown =>
  JSON.parse(Buffer.from(text.buffer, text.byteOffset, text.length).toString());

export const writeBoard = (scene: unknown): BoardText => new TextEncoder().encode(JSON.stringify(scene));

/** What has to move with a message: the texts among the values, or in a field `scene` of theirs. */
export const movedWith = (...values: unknown[]): ArrayBuffer[] =>
  values
    .flatMap((value) => [value, (value as { scene?: unknown } | null | undefined)?.scene])
    .filter((value) => value instanceof Uint8Array)
    .map((text) => (text as BoardText).buffer);
