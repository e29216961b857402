// How much of a PDF may be unpacked at a time. A few kilobytes can hold gigabytes, and the renderer itself knows no end.
// What is too much fails like a damaged part of the file.

import { tooMuch } from './pdf-renderer.ts';

const MB = 1024 * 1024;
/** In bytes. Small files may be blank, and these pack better than anything else. */
const usual = 64 * MB;
/** A poster of a square metre at 300 dpi has less. Whoever reads nothing but text needs no pictures. */
const largest = location.search === '?text' ? usual : 768 * MB;
/** What is honest unpacks to a thousand times its size at most, and the renderer takes up to twice the room for it. */
const ratio = 2300;
let most = usual;
addEventListener('message', ({ data }) => {
  const size = Number(data?.data?.contentLength);
  if (size) most = Math.min(largest, Math.max(most, size * ratio));
});

/** The browser reads photographs many times as fast as the renderer, which knows their colours better. */
if ('ImageDecoder' in globalThis)
  globalThis.ImageDecoder = class extends ImageDecoder {
    constructor(init: ImageDecoderInit) {
      super({ ...init, colorSpaceConversion: 'none' });
    }
  };

/** Steps in which a page is drawn, or pieces of its text. Full maps have a tenth of them. */
const mostSteps = 10_000_000;

const send = globalThis.postMessage.bind(globalThis) as (...given: unknown[]) => void;
/** The renderer leaves out what it can't read, and goes on. Only the page can say so. */
const cut = (): never => {
  send(tooMuch);
  throw new RangeError('Its file is damaged.');
};

globalThis.Uint8Array = new Proxy(Uint8Array, {
  construct: (Bytes, given, made) => (given[0] > most ? cut() : Reflect.construct(Bytes, given, made)),
});

/** In bytes. The browser unpacks all that it is given at once before anybody can stop it. */
const part = 16 * 1024;
const Unpacking = DecompressionStream;
globalThis.DecompressionStream = class {
  readonly readable: ReadableStream;
  readonly writable: WritableStream;

  constructor(format: CompressionFormat) {
    let size = 0;
    const parts = new TransformStream<Uint8Array, BufferSource>({
      transform(packed, to) {
        for (let at = 0; at < packed.length; at += part) to.enqueue(packed.slice(at, at + part));
      },
    });
    const counted = new TransformStream<Uint8Array, Uint8Array>({
      transform: (unpacked, to) => ((size += unpacked.length) > most ? cut() : to.enqueue(unpacked)),
    });
    this.writable = parts.writable;
    this.readable = parts.readable.pipeThrough(new Unpacking(format)).pipeThrough(counted);
  }
};

type Told = {
  targetName?: string;
  streamId?: number;
  chunk?: { length?: number; items?: unknown[]; lastChunk?: boolean };
};

/** By the pages that are being told of. */
const steps = new Map<string, number>();
globalThis.postMessage = (told: Told, ...rest: unknown[]) => {
  const { chunk, targetName, streamId } = told;
  if (chunk) {
    const page = `${targetName} ${streamId}`;
    const sum = (steps.get(page) ?? 0) + (chunk.items?.length ?? chunk.length ?? 0);
    if (chunk.lastChunk) steps.delete(page);
    else steps.set(page, sum);
    if (sum > mostSteps) cut();
  }
  send(told, ...rest);
};
