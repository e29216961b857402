// Which pages and frames there are, and which of them may be. A page is ours only if the core asked for it; each
// is set up before its first script runs, and what it may not do is refused here in any case.

import { randomBytes } from 'node:crypto';
import type { Devtools, Protocol } from './devtools.ts';
import type { Answerer, WindowOptions } from './host.ts';
import { filesName, hostChannel, type PageSetup, type PageState } from './page/setup.ts';
import { PageLink, withResolvers } from './page-link.ts';
import { BrowserWindow } from './window.ts';

type Expected = { options: WindowOptions; resolve(window: BrowserWindow): void };

export type PagesOptions = {
  devtools: Devtools;
  /** The source of the script that runs first in every page and frame. */
  script: string;
  secret: string;
  answer: Answerer;
  openLink(address: string): void;
};

export const hostOf = (page: string): string => (page === 'board' ? 'board.localhost' : 'shell.localhost');

export function addressOf({ page, query }: Pick<WindowOptions, 'page' | 'query'>): string {
  const search = query ? `?${new URLSearchParams(query)}` : '';
  return `http://${hostOf(page)}/${page}/${search}`;
}

export class Pages {
  readonly windows = new Map<string, BrowserWindow>();
  /** Resolves when the first page has been set up and may have its document. */
  readonly firstReady = withResolvers<void>();
  readonly #options: PagesOptions;
  readonly #tokens = new Map<string, { host: string; link: PageLink }>();
  /** Sessions of frames in a process of their own, by session: the page they belong to, and the frame's id. */
  readonly #frames = new Map<string, { page: string; frame: string }>();
  readonly #openers = new Map<string, string>();
  readonly #expected: Expected[] = [];
  readonly #leaving = new Set<string>();
  #theme = { css: '', marks: {} as Record<string, string> };
  #first: Promise<Protocol.Target.AttachedToTargetEvent>;

  constructor(options: PagesOptions) {
    this.#options = options;
    const first = withResolvers<Protocol.Target.AttachedToTargetEvent>();
    this.#first = first.promise;
    let seen = false;
    const { devtools } = options;
    devtools.on('Target.attachedToTarget', (event, parent) => {
      const { type } = event.targetInfo;
      if (type === 'iframe') void this.#setUpFrame(event, parent ?? '');
      else if (type !== 'page') return;
      else if (seen) void this.#admit(event);
      else {
        seen = true;
        first.resolve(event);
      }
    });
    devtools.on('Target.detachedFromTarget', ({ sessionId }) => this.#gone(sessionId));
    devtools.on('Inspector.targetCrashed', (_, session) => this.#crashed(session ?? ''));
    devtools.on('Page.loadEventFired', (_, session) => this.#window(session)?.announce('loaded'));
    devtools.on('Page.domContentEventFired', (_, session) => {
      // A page that nobody has touched yet would close without a question.
      if (session && this.#window(session))
        devtools.send('Runtime.evaluate', { expression: '0', userGesture: true }, session).catch(() => {});
    });
    devtools.on('Page.frameStartedNavigating', ({ frameId }) => this.#leaving.add(frameId));
    devtools.on('Page.frameRequestedNavigation', ({ frameId }) => this.#leaving.add(frameId));
    devtools.on('Page.frameStoppedLoading', ({ frameId }) => this.#leaving.delete(frameId));
    devtools.on('Page.frameNavigated', ({ frame }) => this.#leaving.delete(frame.id));
    devtools.on('Page.javascriptDialogOpening', (event, session) => this.#dialog(event, session ?? ''));
    devtools.on('Fetch.requestPaused', (event, session) => this.#document(event, session ?? ''));
  }

  async start(): Promise<void> {
    await this.#options.devtools.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }, { exclude: true }],
    });
  }

  /** The browser's own first window becomes the application's; it has waited for this without a document. */
  async openFirst(options: WindowOptions): Promise<BrowserWindow> {
    const event = await this.#first;
    const window = await this.#setUp(event, options);
    const { x, y } = options.place ?? (await window.bounds());
    await window.setBounds({ x, y, ...options.size });
    this.firstReady.resolve();
    return window;
  }

  async open(options: WindowOptions): Promise<BrowserWindow> {
    const { w, h } = options.size;
    const opener = await this.#opener();
    const { promise, resolve, reject } = withResolvers<BrowserWindow>();
    const expected = { options, resolve };
    this.#expected.push(expected);
    const timer = setTimeout(() => reject(new Error('The window could not be opened.')), 10_000);
    const place = options.place ? `,left=${options.place.x},top=${options.place.y}` : '';
    this.#options.devtools
      .send(
        'Runtime.evaluate',
        {
          expression: `window.open(${JSON.stringify(addressOf(options))}, '_blank', 'popup,noopener,width=${w},height=${h}${place}'); 0`,
          userGesture: true,
        },
        opener,
      )
      .catch(reject);
    try {
      return await promise;
    } finally {
      clearTimeout(timer);
      const index = this.#expected.indexOf(expected);
      if (index >= 0) this.#expected.splice(index, 1);
    }
  }

  enter(token: string, host: string): PageLink | undefined {
    const door = this.#tokens.get(token);
    return door?.host === host ? door.link : undefined;
  }

  async setTheme(css: string, marks: Record<string, string>): Promise<void> {
    this.#theme = { css, marks };
    await Promise.all(
      [...this.windows.values()].map(async (window) => {
        if (window.options.themed === false) return;
        window.setTheme(css, marks);
        const old = window.script;
        await this.#addScript(window);
        await this.#options.devtools.send(
          'Page.removeScriptToEvaluateOnNewDocument',
          { identifier: old },
          window.session,
        );
      }),
    ).catch(() => {});
  }

  #window(session: string | undefined): BrowserWindow | undefined {
    return session === undefined ? undefined : this.windows.get(session);
  }

  /** A new page is ours if one of our opener frames opened it and the core had asked for one. */
  async #admit(event: Protocol.Target.AttachedToTargetEvent): Promise<void> {
    const { openerFrameId, targetId } = event.targetInfo;
    const ours = openerFrameId && [...this.#openers.values()].includes(openerFrameId);
    const expected = ours ? this.#expected.shift() : undefined;
    if (expected) return expected.resolve(await this.#setUp(event, expected.options));
    const { devtools } = this.#options;
    devtools.send('Target.closeTarget', { targetId }).catch(() => {});
    // Left waiting, it would hold up the page that opened it.
    devtools.send('Runtime.runIfWaitingForDebugger', undefined, event.sessionId).catch(() => {});
  }

  async #setUp(
    { sessionId, targetInfo }: Protocol.Target.AttachedToTargetEvent,
    options: WindowOptions,
  ): Promise<BrowserWindow> {
    const { devtools } = this.#options;
    const token = randomBytes(24).toString('base64url');
    const link: PageLink = new PageLink((channel, args) => this.#take(window, channel, args));
    this.#tokens.set(token, { host: hostOf(options.page), link });
    const ids = { target: targetInfo.targetId, session: sessionId, window: 0 };
    const window: BrowserWindow = new BrowserWindow(devtools, ids, options, link, token);
    this.windows.set(sessionId, window);
    const [{ windowId }] = await Promise.all([
      devtools.send('Browser.getWindowForTarget', {}, sessionId),
      devtools.send('Page.enable', {}, sessionId),
      devtools.send('Inspector.enable', undefined, sessionId),
      this.#addScript(window),
      devtools.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }, sessionId),
      this.#attachFrames(sessionId),
      devtools.send('Runtime.runIfWaitingForDebugger', undefined, sessionId),
    ]);
    ids.window = windowId;
    return window;
  }

  #attachFrames(session: string): Promise<void> {
    return this.#options.devtools.send(
      'Target.setAutoAttach',
      {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'iframe' }, { exclude: true }],
      },
      session,
    );
  }

  async #addScript(window: BrowserWindow): Promise<void> {
    const { options, token, session } = window;
    const setup: PageSetup = {
      host: hostOf(options.page),
      token,
      secret: this.#options.secret,
      theme: options.themed === false ? { css: '', marks: {} } : this.#theme,
      ...(options.bridge && { bridge: options.bridge }),
    };
    const { identifier } = await this.#options.devtools.send(
      'Page.addScriptToEvaluateOnNewDocument',
      { source: `{const SETUP=${JSON.stringify(setup)};${this.#options.script}}` },
      session,
    );
    window.script = identifier;
  }

  async #setUpFrame({ sessionId, targetInfo }: Protocol.Target.AttachedToTargetEvent, parent: string): Promise<void> {
    const { devtools, script } = this.#options;
    const page = this.#frames.get(parent)?.page ?? parent;
    this.#frames.set(sessionId, { page, frame: targetInfo.targetId });
    await Promise.all([
      devtools.send('Page.enable', {}, sessionId),
      devtools.send(
        'Page.addScriptToEvaluateOnNewDocument',
        { source: `{const SETUP=undefined;${script}}` },
        sessionId,
      ),
      this.#attachFrames(sessionId),
      devtools.send('Runtime.runIfWaitingForDebugger', undefined, sessionId),
    ]).catch(() => {});
  }

  async #opener(): Promise<string> {
    for (const [session] of this.#openers) return session;
    throw new Error('No window to open another from.');
  }

  #take(window: BrowserWindow, channel: string, args: unknown[]): unknown {
    switch (channel) {
      case hostChannel.state:
        return window.heard(args[0] as PageState);
      case hostChannel.link:
        return this.#options.openLink(String(args[0]));
      case hostChannel.paths:
        return this.#paths(window, Number(args[0]));
      case hostChannel.alive:
        return undefined;
    }
    const members = window.options.bridge?.members ?? {};
    if (!Object.values(members).some((member) => member.channel === channel && member.kind !== 'event'))
      throw new Error('Unavailable.');
    return this.#options.answer({ window, address: addressOf(window.options) }, channel, args);
  }

  async #paths(window: BrowserWindow, batch: number): Promise<string[]> {
    const { devtools } = this.#options;
    const { session } = window;
    const { result } = await devtools.send('Runtime.evaluate', { expression: `${filesName}(${batch})` }, session);
    if (!result.objectId) return [];
    const { result: properties } = await devtools.send(
      'Runtime.getProperties',
      { objectId: result.objectId, ownProperties: true },
      session,
    );
    const files = properties.filter(({ name }) => /^\d+$/.test(name));
    return Promise.all(
      files.map(async ({ value }) =>
        value?.objectId ? (await devtools.send('DOM.getFileInfo', { objectId: value.objectId }, session)).path : '',
      ),
    );
  }

  #dialog({ type }: Protocol.Page.JavascriptDialogOpeningEvent, session: string): void {
    const window = this.#window(session);
    if (!window) return;
    const leaving = this.#leaving.delete(window.id);
    const accept = type === 'beforeunload' && leaving && window.mayLeave;
    this.#options.devtools.send('Page.handleJavaScriptDialog', { accept }, session).catch(() => {});
    if (type === 'beforeunload' && !leaving) window.close();
  }

  #document({ requestId, request, frameId }: Protocol.Fetch.RequestPausedEvent, session: string): void {
    const window = this.#window(session);
    const isMain = frameId === window?.id;
    const allowed = !isMain || request.url.split('?')[0] === addressOf({ page: window.options.page });
    const { devtools } = this.#options;
    void (
      allowed
        ? devtools.send('Fetch.continueRequest', { requestId }, session)
        : devtools.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }, session)
    ).catch(() => {});
  }

  #crashed(session: string): void {
    this.#options.devtools.abandon(session, 'The page has crashed.', /^(Page|Target)\./);
    this.#window(session)?.announce('crashed');
  }

  #gone(session: string): void {
    this.#options.devtools.abandon(session, 'The window has closed.');
    this.#frames.delete(session);
    this.#openers.delete(session);
    const window = this.windows.get(session);
    if (!window) return;
    this.windows.delete(session);
    this.#tokens.delete(window.token);
    window.announce('closed');
  }
}
