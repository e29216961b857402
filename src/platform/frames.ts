// The frames inside the pages: what each shows, which may go where, and from which of them windows open.

import type { Devtools, Protocol } from './devtools.ts';
import { isAt } from './gate.ts';
import type { FrameNavigation } from './host.ts';
import { playerAt } from './players.ts';
import type { WidgetFrame } from './widget-watch.ts';

type Frame = {
  address: string;
  parent: string | undefined;
  session: string;
  /** Where it has been let go. Its page may act there before anybody tells that it has come. */
  next?: string;
};
const placeOf = (frame: Frame | undefined): string => frame?.next ?? frame?.address ?? '';

export const openerAddress = 'http://quillfen.localhost/';

export class Frames {
  readonly #devtools: Devtools;
  /** The script that guards the keys in every frame. */
  readonly #script: string;
  readonly #frames = new Map<string, Frame>();
  /** Which page's session a frame's own session belongs to. */
  readonly #pages = new Map<string, string>();
  /** Who waits for a frame that opens windows. */
  #waiting: (() => void)[] = [];

  /** `left` hears of a frame that has gone from its address to one that can't be shown. */
  constructor(devtools: Devtools, script: string, left: (session: string, address: string) => void) {
    this.#devtools = devtools;
    this.#script = script;
    devtools.on('Page.frameNavigated', ({ frame }, session) => {
      const before = this.#frames.get(frame.id);
      if (before && frame.unreachableUrl) left(before.session, before.address);
      this.#frames.set(frame.id, { address: frame.url, parent: frame.parentId, session: session ?? '' });
      if (frame.url === openerAddress) for (const go of this.#waiting.splice(0)) go();
    });
    devtools.on('Page.frameAttached', ({ frameId, parentFrameId }, session) => {
      if (!this.#frames.has(frameId))
        this.#frames.set(frameId, { address: '', parent: parentFrameId, session: session ?? '' });
    });
    devtools.on('Page.frameDetached', ({ frameId, reason }) => {
      if (reason === 'remove') this.#frames.delete(frameId);
    });
  }

  /** Attaches to the frames of a page or frame that run in a process of their own, and to its workers, which wait too. */
  async attach(session: string): Promise<void> {
    await this.#devtools.send(
      'Target.setAutoAttach',
      {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'iframe' }, { type: 'worker' }, { exclude: true }],
      },
      session,
    );
  }

  async setUp({ sessionId }: Protocol.Target.AttachedToTargetEvent, parent: string): Promise<void> {
    this.#pages.set(sessionId, this.page(parent));
    const ask = this.#devtools;
    await Promise.all([
      ask.send('Page.enable', {}, sessionId),
      ask.send('Inspector.enable', undefined, sessionId),
      ask.send('Page.setInterceptFileChooserDialog', { enabled: true }, sessionId),
      ask.send(
        'Page.addScriptToEvaluateOnNewDocument',
        { source: `{const SETUP=undefined;${this.#script}}` },
        sessionId,
      ),
      ask.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }, sessionId),
      this.attach(sessionId),
      ask.send('Runtime.runIfWaitingForDebugger', undefined, sessionId),
    ]).catch(() => {}); // A frame may be gone before it was there.
  }

  /** A worker needs nothing of ours but the word to begin. */
  setUpWorker({ sessionId }: Protocol.Target.AttachedToTargetEvent): void {
    this.#devtools.send('Runtime.runIfWaitingForDebugger', undefined, sessionId).catch(() => {});
  }

  /** The session of the page that a page or frame belongs to. */
  page(session: string): string {
    return this.#pages.get(session) ?? session;
  }

  /** What the frame with this session shows. */
  shownIn(session: string): string | undefined {
    return [...this.#frames.values()].find((frame) => frame.session === session)?.address;
  }

  /** Those of widgets that have a process of their own. */
  widgets(): WidgetFrame[] {
    return [...this.#frames.values()].flatMap(({ session, address }) =>
      address.startsWith('http://vqwidget-') ? { session, address, page: this.page(session) } : [],
    );
  }

  gone(session: string): void {
    this.#pages.delete(session);
    for (const [id, frame] of this.#frames) if (frame.session === session) this.#frames.delete(id);
  }

  /** The session of a frame that opens windows even while its page is busy. Each page has one soon after it has loaded. */
  async opener(): Promise<string> {
    for (;;) {
      for (const { address, session } of this.#frames.values()) if (address === openerAddress) return session;
      await new Promise<void>((resolve) => this.#waiting.push(resolve));
    }
  }

  isOpener(frame: string | undefined): boolean {
    return frame !== undefined && this.#frames.get(frame)?.address === openerAddress;
  }

  goes(frame: string, address: string): void {
    const known = this.#frames.get(frame);
    if (known) known.next = address;
  }

  /** Whether a frame shows something that needs this door. */
  needs(door: string): boolean {
    return [...this.#frames.values()].some((frame) => isAt(door, playerAt(placeOf(frame))?.hosts));
  }

  navigation(frame: string, address: string): FrameNavigation {
    const around: string[] = [];
    const known = this.#frames.get(frame);
    for (let parent = known?.parent; parent; parent = this.#frames.get(parent)?.parent)
      around.push(privateAddress(placeOf(this.#frames.get(parent))));
    return { address: privateAddress(address), shown: privateAddress(placeOf(known)), around };
  }
}

/** The address as records and handlers know it: the reverse of `loadable` in src/page/loadable.ts. */
export function privateAddress(address: string): string {
  const [, scheme, rest] =
    /^http:\/\/(pelmedia|vqchat|vqwidget)(?:-[\w-]+)?\.localhost\/[^/]*\/(.*)$/.exec(address) ?? [];
  return scheme ? `${scheme}://${rest}` : address;
}
