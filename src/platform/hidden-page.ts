// An empty page without a window, for what only a page can do: the clipboard, the list of screens and notices. It is
// made when it is first needed.

import type { Devtools } from './devtools.ts';
import { evaluate } from './evaluate.ts';
import { openerAddress } from './frames.ts';

export class HiddenPage {
  readonly #devtools: Devtools;
  #session: Promise<string> | undefined;

  constructor(devtools: Devtools) {
    this.#devtools = devtools;
  }

  /** Calls a function in the page, with arguments and an answer that JSON can carry. */
  run<Args extends unknown[], Value>(work: string, ...args: Args): Promise<Value> {
    return this.runFor(10_000, work, ...args);
  }

  /** The same for what may take longer, in milliseconds; without a limit, for ever. */
  async runFor<Args extends unknown[], Value>(limit: number | undefined, work: string, ...args: Args): Promise<Value> {
    const session = await this.#open();
    const expression = `(${work})(${args.map((arg) => JSON.stringify(arg)).join(', ')})`;
    const options = { longest: limit, userGesture: true };
    return (await evaluate(this.#devtools, session, expression, options)) as Value;
  }

  async ready(): Promise<void> {
    await this.#open();
  }

  #open(): Promise<string> {
    this.#session ??= this.#create();
    this.#session.catch(() => (this.#session = undefined));
    return this.#session;
  }

  async #create(): Promise<string> {
    const devtools = this.#devtools;
    await devtools.send('Browser.grantPermissions', {
      origin: new URL(openerAddress).origin,
      permissions: ['clipboardReadWrite', 'clipboardSanitizedWrite', 'windowManagement', 'notifications'],
    });
    const { targetId } = await devtools.send('Target.createTarget', { url: openerAddress, hidden: true });
    const { sessionId } = await devtools.send('Target.attachToTarget', { targetId, flatten: true });
    // The clipboard answers only a page that has the focus.
    await devtools.send('Emulation.setFocusEmulationEnabled', { enabled: true }, sessionId);
    return sessionId;
  }
}
