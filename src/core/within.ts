// What comes from elsewhere is read no further than somebody is ready to take it.

export class TooLarge extends Error {}

/** The parts of a body. Whoever stops reading them ends its connection. */
export async function* within(body: unknown, most: number, refusal: string): AsyncGenerator<Uint8Array> {
  let size = 0;
  for await (const part of (body ?? []) as AsyncIterable<Uint8Array>) {
    size += part.length;
    if (size > most) throw new TooLarge(refusal);
    yield part;
  }
}

export async function readWithin(body: unknown, most: number, refusal: string): Promise<Buffer> {
  const parts: Uint8Array[] = [];
  for await (const part of within(body, most, refusal)) parts.push(part);
  return Buffer.concat(parts);
}
