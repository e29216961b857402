// Carries the messages of a site's page, or rather of our script beside it, through the browser: the service's policy
// would let no socket through.

import { EventEmitter } from 'node:events';
import type { Devtools } from './devtools.ts';
import { siteWorld } from './page/setup.ts';

export class SiteLine extends EventEmitter {
  readonly OPEN = 1;
  readyState = 1;
  readonly #devtools: Devtools;
  readonly #session: string;
  /** The script's world, which goes with its page. */
  readonly #context: number;
  #parts: Buffer[] = [];

  constructor(devtools: Devtools, session: string, context: number) {
    super();
    this.#devtools = devtools;
    this.#session = session;
    this.#context = context;
  }

  send(part: string | Uint8Array, { fin = true } = {}): void {
    this.#parts.push(Buffer.from(part as string));
    if (!fin) return;
    const text = Buffer.concat(this.#parts.splice(0)).toString();
    const expression = `${siteWorld.hear}(${JSON.stringify(text)}); 0`;
    this.#devtools
      .send('Runtime.evaluate', { expression, contextId: this.#context }, this.#session)
      .catch(() => this.terminate());
  }

  terminate(): void {
    if (this.readyState !== this.OPEN) return;
    this.readyState = 3;
    this.emit('close');
  }
}
