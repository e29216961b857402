// What is large goes to pages without a window by an address, not by the browser's control line: the browser cuts that at
// 100 MB, and nothing reaches its windows any more.

import { randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { buffer } from 'node:stream/consumers';

export class Parcels {
  readonly #open = new Map<string, Uint8Array[]>();

  /** While the work goes on, its page fetches a part at `<address><index>`, and leaves more by posting it to `address`. */
  async share<Done>(parts: Uint8Array[], work: (address: string) => Promise<Done>): Promise<Done> {
    // Any program on this computer can ask, and none can guess it.
    const key = randomBytes(24).toString('base64url');
    this.#open.set(key, parts);
    try {
      return await work(`/${key}/`);
    } finally {
      this.#open.delete(key);
    }
  }

  /** Answers whether the request was about a parcel. */
  async answer(request: IncomingMessage, response: ServerResponse): Promise<boolean> {
    const [, key = '', index = ''] = request.url!.split('/');
    const parts = this.#open.get(key);
    if (!parts) return false;
    if (request.method === 'POST') response.end(String(parts.push(await buffer(request)) - 1));
    else response.end(parts[Number(index)]);
    return true;
  }
}
