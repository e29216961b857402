// The pages of our windows. A page is ours only if the core asked for it; each is set up before its first script
// runs, and what it may not do is refused here in any case.

import { randomBytes } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import pLimit from 'p-limit';
import type { Rect, Size } from '../model/scene.ts';
import { addressOf, callPages, hostOf } from './addresses.ts';
import type { Watch } from './costs.ts';
import type { Devtools, Protocol } from './devtools.ts';
import { Frames, openerAddress } from './frames.ts';
import { doorOf, isAt } from './gate.ts';
import type { Answerer, Host, WindowOptions } from './host.ts';
import {
  type Answered,
  filesName,
  hostChannel,
  type LostFrame,
  type PageSetup,
  type PageState,
  type PageTheme,
  type SiteSetup,
  siteWorld,
} from './page/setup.ts';
import { PageLink } from './page-link.ts';
import { playerAt } from './players.ts';
import type { SiteProfiles } from './site-profiles.ts';
import type { Surfaces } from './surfaces.ts';
import { watchWidgets } from './widget-watch.ts';
import { BrowserWindow } from './window.ts';
import { withResolvers } from './with-resolvers.ts';

type Attached = Protocol.Target.AttachedToTargetEvent;
type Expected = { options: WindowOptions; resolve(attached: Attached): void };

export type PagesOptions = {
  devtools: Devtools;
  watch: Watch;
  /** The source of the script that runs first in every page and frame. */
  script: string;
  /** The source of the one that runs beside a site's pages. */
  siteScript(): string;
  profiles: SiteProfiles;
  secret: string;
  surfaces: Surfaces;
  answer: Answerer;
  /** In the user's own browser. */
  openLink: Host['openLink'];
  /** The window that the browser starts with, and what it is on the desktop. */
  first: WindowOptions;
  surface: Promise<number | undefined>;
};

export class Pages {
  /** By session. */
  readonly windows = new Map<string, BrowserWindow>();
  /** Resolves when the first page has been set up and may have its document. */
  readonly #firstReady = withResolvers<void>();
  /** The same for the page of a window with a site, which begins to load by itself as well. */
  #siteReady: Promise<unknown> = Promise.resolve();
  readonly #options: PagesOptions;
  /** What runs first in every page and frame. Both know the word by which a frame tells its page of a press. */
  readonly #script: string;
  readonly #frames: Frames;
  readonly #tokens = new Map<string, { host: string; link: PageLink }>();
  readonly #first = withResolvers<Attached>();
  /** Its window, made ready at once; only its document waits. */
  readonly #firstWindow: Promise<BrowserWindow>;
  #expected: Expected | undefined;
  readonly #opening = pLimit(1);
  /** Main frames that are about to leave or load again, as opposed to closing. */
  readonly #leaving = new Set<string>();
  #theme: PageTheme = { css: '', marks: {}, siteCss: '' };

  constructor(options: PagesOptions) {
    this.#options = options;
    const { devtools } = options;
    this.#script = `const PRESS=${JSON.stringify(randomBytes(24).toString('base64url'))};${options.script}`;
    this.#frames = new Frames(devtools, this.#script, (session, address) => this.#lost(session, address, 'left'));
    watchWidgets(
      devtools,
      options.watch,
      () => this.#frames.widgets(),
      ({ session, address }, how) => this.#lost(session, address, how),
    );
    // Nobody may be waiting for it when the browser ends.
    this.#first.promise.catch(() => {});
    let first = true;
    devtools.on('Target.attachedToTarget', (attached, parent) => {
      const { type } = attached.targetInfo;
      if (type === 'iframe') void this.#frames.setUp(attached, parent ?? '');
      else if (type === 'worker') this.#frames.setUpWorker(attached);
      else if (type === 'page' && first) this.#first.resolve(attached);
      else if (type === 'page') this.#admit(attached);
      first &&= type !== 'page';
    });
    devtools.on('Target.detachedFromTarget', async ({ sessionId }) => {
      // A line that is cut lets go of all windows first. They are still there, and their pages still reach the core.
      const isHeard = !this.windows.has(sessionId) || (await devtools.send('Browser.getVersion').catch(() => false));
      if (isHeard) this.#gone(sessionId);
    });
    devtools.on('Inspector.targetCrashed', (_, session) => this.#crashed(session ?? ''));
    devtools.on('Page.loadEventFired', (_, session) => this.#window(session)?.announce('loaded'));
    devtools.on('Page.domContentEventFired', (_, session) => {
      if (!session || !this.#window(session)) return;
      // A page that nobody has touched yet would close without a question.
      devtools.send('Runtime.evaluate', { expression: '0', userGesture: true }, session).catch(() => {});
      devtools.send('Input.setIgnoreInputEvents', { ignore: false }, session).catch(() => {});
    });
    devtools.on('Page.frameStartedNavigating', ({ frameId }) => this.#leaving.add(frameId));
    devtools.on('Page.frameRequestedNavigation', ({ frameId }) => this.#leaving.add(frameId));
    devtools.on('Page.frameStoppedLoading', ({ frameId }) => this.#leaving.delete(frameId));
    devtools.on('Page.frameNavigated', ({ frame }, session) => {
      this.#leaving.delete(frame.id);
      const window = this.#window(session);
      if (frame.id === window?.id) window.went(frame.unreachableUrl ?? frame.url, !frame.unreachableUrl);
    });
    devtools.on('Page.navigatedWithinDocument', ({ frameId, url }, session) => {
      const window = this.#window(session);
      if (frameId === window?.id) window.went(url);
    });
    devtools.on('Runtime.executionContextsCleared', (_, session) => this.#window(session)?.endSite());
    devtools.on('Runtime.bindingCalled', ({ name, payload, executionContextId }, session) => {
      if (name === siteWorld.say) this.#window(session)?.hearSite(payload, executionContextId);
    });
    devtools.on('Page.windowOpen', (event, session) => this.#leadsOut(event, session ?? ''));
    devtools.on('Page.javascriptDialogOpening', (event, session) => this.#dialog(event, session ?? ''));
    devtools.on('Fetch.requestPaused', (event, session) => this.#navigates(event, session ?? ''));
    const watching = devtools.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }, { exclude: true }],
    });
    this.#firstWindow = watching.then(() => this.#openFirst());
    this.#firstWindow.catch(() => {});
  }

  /** The browser's own first window becomes the application's, and has waited for this without a document. */
  async showFirst(): Promise<BrowserWindow> {
    const window = await this.#firstWindow;
    this.#firstReady.resolve();
    return window;
  }

  /** One after the other, since the browser doesn't say which of its new windows answers which request. */
  open = (options: WindowOptions): Promise<BrowserWindow> => this.#opening(() => this.#open(options));

  /** The browser is gone, and every window with it. */
  end(): void {
    this.#first.reject(new Error('The browser ended before it showed a window.'));
    for (const session of [...this.windows.keys()]) this.#gone(session);
  }

  enter(token: string, host: string): PageLink | undefined {
    const door = this.#tokens.get(token);
    return door?.host === host ? door.link : undefined;
  }

  /** Resolves when the browser may have a page's document: its window has been set up. */
  async documentReady(): Promise<void> {
    await this.#firstReady.promise;
    await this.#siteReady;
  }

  /** Whether the site of an open window stands there, or what a player in one of them needs. */
  isOpen(door: string): boolean {
    const isOfWindow = ({ options: { site, hosts } }: BrowserWindow): boolean =>
      (site && doorOf(site.origin) === door) || isAt(door, hosts);
    return [...this.windows.values()].some(isOfWindow) || this.#frames.needs(door);
  }

  async setTheme({ css, marks, siteCss }: PageTheme): Promise<void> {
    // Pages leave out their own window buttons then.
    const theme = { css, siteCss, marks: { ...marks, ...(this.#options.surfaces.keepFrames && { frame: 'system' }) } };
    this.#theme = theme;
    const themed = [...this.windows.values()].filter(({ options }) => options.themed !== false);
    await Promise.all(
      themed.map(async (window) => {
        window.link.tell(hostChannel.theme, theme);
        const before = window.scripts;
        await this.#addScripts(window);
        const { devtools } = this.#options;
        for (const identifier of await before)
          await devtools.send('Page.removeScriptToEvaluateOnNewDocument', { identifier }, window.session);
      }),
    ).catch(() => {}); // A window that closes meanwhile needs no theme.
  }

  async #openFirst(): Promise<BrowserWindow> {
    const { first, surface, devtools } = this.#options;
    const attached = await this.#first.promise;
    const [window, { screenInfos }] = await Promise.all([
      this.#setUp(attached, first, surface),
      devtools.send('Emulation.getScreenInfos', undefined, attached.sessionId).catch(() => ({ screenInfos: [] })),
    ]);
    void this.#options.surfaces.findFirst();
    const screen = screenInfos.find(({ isPrimary }) => isPrimary) ?? screenInfos[0];
    const bounds = screen ? inTheMiddle(first.size, screen) : { ...(await window.bounds()), ...first.size };
    // It takes effect before the page is there, so nobody has to wait.
    window.setBounds(bounds).catch(() => {});
    return window;
  }

  /** The window that a page or frame stands in. */
  around(session: string): BrowserWindow | undefined {
    return this.#window(this.#frames.page(session));
  }

  #window(session: string | undefined): BrowserWindow | undefined {
    return session === undefined ? undefined : this.windows.get(session);
  }

  async #open(options: WindowOptions): Promise<BrowserWindow> {
    const { devtools, surfaces } = this.#options;
    const { promise, resolve, reject } = withResolvers<Attached>();
    this.#expected = { options, resolve };
    const parent = options.parent?.isOpen() ? (options.parent as BrowserWindow) : undefined;
    const onTop = options.onTop || this.#isBoardOnTop();
    const surface = surfaces.expect({ ...options, onTop }, await parent?.surface);
    const { w, h } = options.size;
    const { x, y } = options.place ?? (await this.#centre(options.size, parent));
    const place = `left=${x},top=${y}`;
    const timer = setTimeout(() => reject(new Error('The window could not be opened.')), 10_000);
    const profile = profileOf(options);
    const expression = `window.open(${JSON.stringify(addressOf(options))}, '_blank', 'popup,noopener,width=${w},height=${h},${place}'); navigator.userActivation.isActive`;
    // Now and then the browser refuses the first window as if nobody had pressed anything. The press is unused then.
    const openPage = async () => {
      do {
        const opener = await this.#frames.opener();
        const { result } = await devtools.send('Runtime.evaluate', { expression, userGesture: true }, opener);
        if (result.value !== true) return;
        await wait(50);
      } while (this.#expected?.options === options);
    };
    const ready = withResolvers<void>();
    if (profile) this.#siteReady = ready.promise;
    try {
      (profile ? this.#options.profiles.open(profile, addressOf(options)) : openPage()).catch(reject);
      const window = await this.#setUp(await promise, options, surface);
      clearTimeout(timer);
      if (!profile) void this.#insist(window, addressOf(options));
      if (profile) {
        await window.setBounds({ x, y, w, h });
        await options.begin?.(window);
      }
      return window;
    } finally {
      clearTimeout(timer);
      ready.resolve();
      this.#expected = undefined;
    }
  }

  /**
   * An Escape that came before the window was told to take no keys has stopped its page. It would stay unseen, have the
   * keyboard, and never open again.
   */
  async #insist({ session }: BrowserWindow, url: string): Promise<void> {
    while (this.windows.has(session) && !this.#frames.shownIn(session)) {
      await wait(1000);
      if (this.windows.has(session) && !this.#frames.shownIn(session))
        await this.#options.devtools.send('Page.navigate', { url }, session).catch(() => {});
    }
  }

  get #board(): BrowserWindow | undefined {
    return [...this.windows.values()][0];
  }

  /** It would hide all other windows: they lie there with it. */
  #isBoardOnTop(): boolean {
    return !!this.#board?.isOnTop();
  }

  /** This window lies on top or not, as it wants to; if it is the board, all others go with it. */
  async #stack(asked: BrowserWindow): Promise<void> {
    const { surfaces } = this.#options;
    const put = async (window: BrowserWindow): Promise<void> =>
      surfaces.setOnTop(await window.surface, window.isOnTop() || this.#isBoardOnTop());
    const follow = async (window: BrowserWindow): Promise<void> => {
      await put(window);
      const surface = await window.surface;
      // The board has come to lie over it.
      if (surface) await surfaces.x11?.raise(surface);
    };
    await put(asked);
    if (asked !== this.#board) return;
    for (const window of this.windows.values()) if (window !== asked) void follow(window).catch(() => {});
  }

  /** Over its parent, or else over the board. */
  async #centre({ w, h }: Size, parent = this.#board): Promise<{ x: number; y: number }> {
    const over = (await parent?.bounds()) ?? { x: 0, y: 0, w, h };
    return { x: Math.round(over.x + (over.w - w) / 2), y: Math.round(over.y + (over.h - h) / 2) };
  }

  /**
   * A new page is ours if the core had asked for one, and one of our opener frames opened it. That of a window with a
   * profile of its own comes from nowhere, already on its way to the page of ours that nothing else may open.
   */
  #admit(attached: Attached): void {
    const { openerFrameId, targetId, url } = attached.targetInfo;
    const { options } = this.#expected ?? {};
    if (
      this.#expected &&
      (options && profileOf(options)
        ? !openerFrameId && url === addressOf(options)
        : this.#frames.isOpener(openerFrameId))
    ) {
      this.#expected.resolve(attached);
      this.#expected = undefined;
      return;
    }
    const { devtools } = this.#options;
    devtools.send('Target.closeTarget', { targetId }).catch(() => {});
    // Left waiting, it would hold up the page that opened it.
    devtools.send('Runtime.runIfWaitingForDebugger', undefined, attached.sessionId).catch(() => {});
  }

  async #setUp(
    { sessionId, targetInfo }: Attached,
    options: WindowOptions,
    surface: Promise<number | undefined>,
  ): Promise<BrowserWindow> {
    const { devtools, surfaces } = this.#options;
    const token = randomBytes(24).toString('base64url');
    const link: PageLink = new PageLink((channel, args) => this.#take(window, channel, args));
    this.#tokens.set(token, { host: hostOf(options.page), link });
    const { targetId: target, browserContextId: context } = targetInfo;
    const ids = { target, session: sessionId, window: 0, ...(context && { context }) };
    const window: BrowserWindow = new BrowserWindow({
      ...{ devtools, surfaces, surface, ids, options, link, token },
      stack: () => this.#stack(window),
    });
    this.windows.set(sessionId, window);
    const [{ windowId }] = await Promise.all([
      devtools.send('Browser.getWindowForTarget', {}, sessionId),
      devtools.send('Page.enable', {}, sessionId),
      devtools.send('Inspector.enable', undefined, sessionId),
      devtools.send('Page.setInterceptFileChooserDialog', { enabled: true }, sessionId),
      this.#speak(sessionId),
      this.#addScripts(window),
      ...(options.site
        ? [
            devtools.send('Runtime.enable', undefined, sessionId),
            devtools.send(
              'Runtime.addBinding',
              { name: siteWorld.say, executionContextName: siteWorld.name },
              sessionId,
            ),
          ]
        : []),
      // Else the browser would ask the user, whatever this window is for.
      ...(callPages.includes(options.page)
        ? (['microphone', 'camera'] as const).map((device) => window.allow(device, false))
        : []),
      devtools.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }, sessionId),
      // Until the page is there, Escape would stop it, and leave an unseen window that has the keyboard.
      devtools.send('Input.setIgnoreInputEvents', { ignore: true }, sessionId),
      this.#frames.attach(sessionId),
      devtools.send('Runtime.runIfWaitingForDebugger', undefined, sessionId),
    ]);
    ids.window = windowId;
    return window;
  }

  /**
   * On Linux a browser often comes without its translations, and would write dates and numbers the American way. Pages that
   * share a process share this, too: one of them has it set.
   */
  async #speak(session: string): Promise<void> {
    if (process.platform !== 'linux') return;
    // As the system has it: whoever wants its menus in English may still want dates of his own. Empty ones count for nothing.
    const { LC_ALL, LC_TIME, LANG } = process.env;
    const [locale = ''] = (LC_ALL || LC_TIME || LANG || '').split(/[.@]/);
    await this.#options.devtools.send('Emulation.setLocaleOverride', { locale }, session).catch(() => {});
  }

  async #addScripts(window: BrowserWindow): Promise<void> {
    const { options, token, session } = window;
    const { site } = options;
    const common = {
      theme: options.themed === false ? { css: '', marks: {}, siteCss: '' } : this.#theme,
      resizable: !options.frame && !this.#options.surfaces.keepFrames && options.resizable !== false,
    };
    const setup: PageSetup = {
      ...common,
      host: hostOf(options.page),
      token,
      // No site comes near the media of a board.
      secret: site ? '' : this.#options.secret,
      bridges: [options.bridge ?? []].flat(),
      opensWindows: !profileOf(options),
      ...(site && { site: new URL(site.origin).origin }),
    };
    const add = async (source: string, worldName?: string): Promise<string> => {
      const { devtools } = this.#options;
      const script = { source, ...(worldName && { worldName }) };
      return (await devtools.send('Page.addScriptToEvaluateOnNewDocument', script, session)).identifier;
    };
    const added = [add(`{const SETUP=${JSON.stringify(setup)};${this.#script}}`)];
    if (site) {
      const beside: SiteSetup = { ...common, ...(site.bridge && { bridge: site.bridge }) };
      const isThere = `window===window.top&&location.origin===${JSON.stringify(setup.site)}`;
      const source = `if(${isThere}){const SETUP=${JSON.stringify(beside)};${this.#options.siteScript()}\n${site.script ?? ''}}`;
      added.push(add(source, siteWorld.name));
    }
    window.scripts = Promise.all(added);
    await window.scripts;
  }

  #take(window: BrowserWindow, channel: string, args: unknown[]): unknown {
    switch (channel) {
      case hostChannel.state:
        return window.heard(args[0] as PageState);
      case hostChannel.pointer:
        return window.pointAt(args as [number, number]);
      case hostChannel.pull:
        return window.pull(...(args as [string?, number?, number?]));
      case hostChannel.painted:
        return window.painted();
      case hostChannel.paths:
        return this.#paths(window, Number(args[0]));
      case hostChannel.alive:
        return window.answered();
      case hostChannel.answer:
        return window.link.answered(args as Answered);
    }
    const { bridge, site } = window.options;
    const members = [(window.isOutside ? site?.bridge : bridge) ?? []]
      .flat()
      .flatMap((each) => Object.values(each.members));
    // Whatever a page does to its own object, it reaches no more than its table names.
    if (!members.some((member) => member.channel === channel && !['event', 'question'].includes(member.kind)))
      throw new Error('Unavailable.');
    return this.#options.answer({ window }, channel, args);
  }

  async #paths({ session }: BrowserWindow, batch: number): Promise<string[]> {
    const { devtools } = this.#options;
    const { result } = await devtools.send('Runtime.evaluate', { expression: `${filesName}(${batch})` }, session);
    if (!result.objectId) return [];
    const { objectId } = result;
    const listed = await devtools.send('Runtime.getProperties', { objectId, ownProperties: true }, session);
    const files = listed.result.filter(({ name }) => /^\d+$/.test(name)).map(({ value }) => value?.objectId);
    const paths = files.map((id) => (id ? devtools.send('DOM.getFileInfo', { objectId: id }, session) : { path: '' }));
    devtools.send('Runtime.releaseObject', { objectId }, session).catch(() => {});
    return (await Promise.all(paths)).map(({ path }) => path);
  }

  #dialog({ type }: Protocol.Page.JavascriptDialogOpeningEvent, session: string): void {
    const window = this.#window(session);
    if (!window) return;
    const leaving = this.#leaving.delete(window.id);
    const accept = type === 'beforeunload' && leaving && (window.mayLeave || window.isOutside);
    this.#options.devtools.send('Page.handleJavaScriptDialog', { accept }, session).catch(() => {});
    if (type === 'beforeunload' && !leaving) window.close();
  }

  /** A page stays at its own address, and a frame goes where the window's owner lets it. */
  #navigates({ requestId, request, frameId }: Protocol.Fetch.RequestPausedEvent, session: string): void {
    const { devtools } = this.#options;
    const window = this.around(session);
    const address = request.url + (request.urlFragment ?? '');
    const allowed =
      frameId === window?.id
        ? window.allows(request.url)
        : address === openerAddress || window?.options.mayShow?.(this.#frames.navigation(frameId, address));
    if (allowed && frameId !== window?.id) this.#frames.goes(frameId, address);
    const headers =
      typeof allowed === 'object' &&
      Object.entries({ ...request.headers, Referer: allowed.referrer }).map(([name, value]) => ({ name, value }));
    const answer = allowed
      ? devtools.send('Fetch.continueRequest', { requestId, ...(headers && { headers }) }, session)
      : // The page that stands there goes on, as if nothing had been asked.
        devtools.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }, session);
    answer.catch(() => {});
  }

  /** The browser tells of the windows that it refuses to players, too: where the user has pressed, it is his way to the film. */
  #leadsOut({ url, userGesture }: Protocol.Page.WindowOpenEvent, session: string): void {
    const player = playerAt(this.#frames.shownIn(session) ?? '');
    if (!userGesture || !player || !URL.canParse(url) || !isAt(doorOf(url), player.hosts)) return;
    this.#options.openLink(url).catch(() => {});
  }

  #crashed(session: string): void {
    this.#options.devtools.abandon(session, 'The page has crashed.', /^(Page|Target)\./);
    this.#window(session)?.announce('crashed');
    this.#lost(session, this.#frames.shownIn(session), 'crashed');
  }

  /** Tells the page around a frame. */
  #lost(session: string, address: string | undefined, how: LostFrame['how']): void {
    const around = this.#frames.page(session);
    if (around !== session && address) this.#window(around)?.link.tell(hostChannel.lost, { address, how });
  }

  #gone(session: string): void {
    this.#options.devtools.abandon(session, 'The window has closed.');
    this.#frames.gone(session);
    const window = this.windows.get(session);
    if (!window) return;
    this.windows.delete(session);
    this.#tokens.delete(window.token);
    for (const left of this.windows.keys()) void this.#speak(left);
    window.announce('closed');
  }
}

/** What reaches anything outside stands in a browser profile of its own. */
const profileOf = ({ site, hosts }: WindowOptions): string | undefined => site?.partition ?? (hosts && 'calls');

/** A small screen gets a smaller window. */
function inTheMiddle(size: Size, screen: Protocol.Emulation.ScreenInfo): Rect {
  const w = Math.min(size.w, screen.availWidth);
  const h = Math.min(size.h, screen.availHeight);
  return { x: screen.availLeft + (screen.availWidth - w) / 2, y: screen.availTop + (screen.availHeight - h) / 2, w, h };
}
