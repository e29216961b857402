// A request as handlers see it. The body is read only when a handler asks for it, after it is clear who is asking.

import type { IncomingMessage } from 'node:http';
import { isIPv6 } from 'node:net';
import { type Fields, fields } from '../model/reading.ts';
import { Refusal } from './refusal.ts';
import { readStrange } from './strange-json.ts';

/** In bytes. Whoever needs more says so: while a body is read as JSON, everybody else waits. */
const usualBody = 256 * 1024;
/** Of boards, lists of changes and review links. */
export const largestBody = 64 * 1024 * 1024;
const mostFields = 2000;

/** Is more to come than nearly every request has? */
export const isLong = ({ headers }: IncomingMessage): boolean =>
  'transfer-encoding' in headers || Number(headers['content-length']) > usualBody;

export type Incoming = {
  readonly message: IncomingMessage;
  /** Values of the path's named parts. */
  readonly path: Readonly<Record<string, string>>;
  readonly query: Readonly<Record<string, string>>;
  /** The fields of the JSON body; none without a body. */
  body(largest?: number): Promise<Fields>;
  /** The body as it came. */
  bytes(largest?: number): Promise<Buffer>;
};

export function incoming(
  message: IncomingMessage,
  path: Readonly<Record<string, string>>,
  search: URLSearchParams,
): Incoming {
  const bytes = (largest = usualBody) =>
    readBytes(message, largest, undefined, holdLonger).finally(() => longer.delete(message));
  return {
    message,
    path,
    query: Object.fromEntries(search),
    bytes,
    body: async (largest) => readJson(await bytes(largest)),
  };
}

/** In bytes, of all longer bodies that are on their way. */
const mostAtOnce = 512 * 1024 * 1024;
const longer = new Map<IncomingMessage, number>();

/** Whoever never ends what he sends could fill the memory: those that have taken longest go. */
function holdLonger(message: IncomingMessage, size: number): void {
  if (size <= usualBody) return;
  longer.set(message, size);
  let sum = 0;
  for (const [each, size] of [...longer].reverse()) if ((sum += size) > mostAtOnce) each.destroy();
}

/** Refuses a longer body as soon as that is known. */
export async function readBytes(
  message: IncomingMessage,
  largest: number,
  refusal: Error = tooLarge(),
  hold?: (message: IncomingMessage, size: number) => void,
): Promise<Buffer> {
  if (Number(message.headers['content-length']) > largest) throw refusal;
  const parts: Buffer[] = [];
  let size = 0;
  try {
    for await (const part of message.iterator({ destroyOnReturn: false })) {
      size += part.length;
      if (size > largest) throw refusal;
      hold?.(message, size);
      parts.push(part);
    }
  } catch (cause) {
    if (cause instanceof Refusal) throw cause;
    throw new Refusal(400, 'The request ended before all of it had arrived.', { cause });
  }
  return parts.length === 1 ? parts[0]! : Buffer.concat(parts, size);
}

const tooLarge = (): Refusal => new Refusal(413, 'This is too large for the online service.');

function readJson(bytes: Buffer): Fields {
  if (!bytes.length) return fields(undefined);
  try {
    return fields(readStrange(bytes));
  } catch (cause) {
    if (cause instanceof RangeError) throw tooLarge();
    throw new Refusal(400, 'The online service could not read this request.', { cause });
  }
}

/** The fields of a page's form. */
export async function readForm(
  request: Pick<Incoming, 'bytes'>,
  largest = usualBody,
): Promise<Readonly<Record<string, string>>> {
  const text = (await request.bytes(largest)).toString();
  if (text.split('&', mostFields + 1).length > mostFields) throw tooLarge();
  return Object.fromEntries(new URLSearchParams(text));
}

/** How many parts of an address of the long kind those share who count as one: whoever has a site may use all its nets. */
const nets = { household: 4, site: 3 };

/** Who has sent it. A web server in front of the service adds whom it has heard to the end of the list. */
export function senderOf(
  { headers, socket }: IncomingMessage,
  { origin }: { origin: string },
  net: keyof typeof nets = 'household',
): string {
  const passedOn = String(headers['x-forwarded-for'] ?? '').split(',');
  const said = (!origin.startsWith('http://127.') && passedOn.at(-1)?.trim()) || (socket.remoteAddress ?? '');
  // Some add the port.
  const address = said.replace(/^\[(.*)\](:\d+)?$|^([\d.]+):\d+$/, '$1$3').replace(/%.*/, '');
  if (!isIPv6(address)) return address;
  const { hostname } = new URL(`http://[${address}]`);
  const [start = [], end = []] = hostname
    .slice(1, -1)
    .split('::')
    .map((half) => half.split(':').filter(Boolean));
  const parts = [...start, ...Array.from({ length: 8 - start.length - end.length }, () => '0'), ...end];
  // An address of the short kind in the long form. Otherwise, all of them would count as one.
  if (/^(0:0:0:0:0:ffff|64:ff9b:0:0:0:0):/.test(parts.join(':')))
    return parts
      .slice(6)
      .flatMap((part) => [parseInt(part, 16) >> 8, parseInt(part, 16) & 255])
      .join('.');
  return parts.slice(0, nets[net]).join(':');
}
