// One window of the application and its page.

import { setTimeout as wait } from 'node:timers/promises';
import type { Rect } from '../model/scene.ts';
import { hostOf } from './addresses.ts';
import { certificateFault } from './certificates.ts';
import { Course } from './course.ts';
import type { Devtools } from './devtools.ts';
import { type Edge, pulled } from './edge-resize.ts';
import { evaluate } from './evaluate.ts';
import type { Cookie, HostWindow, WindowNews, WindowOptions, WindowState } from './host.ts';
import { hostChannel, type PageState } from './page/setup.ts';
import type { PageLink } from './page-link.ts';
import { SiteLine } from './site-line.ts';
import type { Surfaces } from './surfaces.ts';
import { withResolvers } from './with-resolvers.ts';

export type WindowParts = {
  devtools: Devtools;
  surfaces: Surfaces;
  /** The window's id on the X server, where there is one. */
  surface: Promise<number | undefined>;
  /** What the browser calls it. */
  ids: { target: string; session: string; window: number; context?: string };
  options: WindowOptions;
  link: PageLink;
  /** Lets the page's bridge in. */
  token: string;
  /** Puts it on top or not, as it wants to be. */
  stack(): Promise<void>;
};

/** How often a page is asked whether it still answers, and how long it may stay silent. */
const pulse = 5000;
const patience = 15_000;
/** In milliseconds. */
const shrinking = 500;
/** For so many milliseconds, nobody has resized the window. */
const resting = 150;

export class BrowserWindow implements HostWindow {
  readonly loaded: Promise<void>;
  beforeClose?: () => boolean | Promise<boolean>;
  /** The ids of the scripts with the theme and the bridge. */
  scripts: Promise<string[]> = Promise.resolve([]);
  /** Set while the page may load again; every other wish to leave is refused. */
  mayLeave = false;
  mayGo?: (address: string) => boolean;
  readonly #parts: WindowParts;
  readonly #course: Course;
  #siteLine: SiteLine | undefined;
  readonly #listeners = new Map<WindowNews, Set<() => void>>();
  #wasFocused = false;
  #state: PageState = { focused: false, visible: false, width: 0, height: 0 };
  #pointer = { x: 0, y: 0 };
  #open = true;
  #hidden: boolean;
  #onTop: boolean;
  #beforeFullscreen: WindowState = 'normal';
  #restoredBounds: Rect | undefined;
  #closing = false;
  #pull: { from: { x: number; y: number }; bounds: Promise<Rect> } | undefined;
  #pulse: NodeJS.Timeout | undefined;
  #growing: NodeJS.Timeout | undefined;
  #silentSince = 0;
  #isLoading = false;
  #hung = false;

  constructor(parts: WindowParts) {
    this.#parts = parts;
    this.#course = new Course(parts.options);
    this.#onTop = parts.options.onTop ?? false;
    this.#hidden = parts.options.hidden ?? false;
    const { promise, resolve } = withResolvers<void>();
    this.loaded = promise;
    this.on('loaded', () => {
      resolve();
      this.#pulse ??= setInterval(() => this.#feel(), pulse).unref();
    });
  }

  get id(): string {
    return this.#parts.ids.target;
  }
  get session(): string {
    return this.#parts.ids.session;
  }
  get options(): WindowOptions {
    return this.#parts.options;
  }
  get link(): PageLink {
    return this.#parts.link;
  }
  get token(): string {
    return this.#parts.token;
  }
  get surface(): Promise<number | undefined> {
    return this.#parts.surface;
  }

  isOpen(): boolean {
    return this.#open;
  }
  isVisible(): boolean {
    return this.#open && !this.#hidden && this.#state.visible;
  }
  isFocused(): boolean {
    return this.isVisible() && this.#state.focused;
  }
  isOnTop(): boolean {
    return this.#onTop;
  }

  async show({ focus = true } = {}): Promise<void> {
    const { desktop, keepFrames } = this.#parts.surfaces;
    const surface = await this.surface;
    const wasHidden = this.#hidden;
    if (wasHidden && surface) await desktop?.show(surface);
    this.#hidden = false;
    this.#tellFocus();
    this.painted();
    if ((await this.bounds()).state === 'minimized') await this.restore();
    if (this.options.coversScreen && keepFrames) await this.#setState('fullscreen');
    if (focus) await this.focus();
    // The browser gives the keys to no page of a window that nobody has seen yet.
    if (focus && wasHidden) await this.#parts.devtools.send('Page.bringToFront', undefined, this.session, 3000);
  }

  async hide(): Promise<void> {
    if (this.#hidden) return;
    const { desktop } = this.#parts.surfaces;
    const surface = await this.surface;
    if (desktop && surface) await desktop.hide(surface);
    else if (!this.#parts.surfaces.headless) {
      await this.minimize();
      // The system shows how it shrinks.
      await wait(shrinking);
    }
    this.#hidden = true;
    this.#tellFocus();
  }

  async focus(): Promise<void> {
    const { x11 } = this.#parts.surfaces;
    const surface = await this.surface;
    if (x11 && surface) await x11.activate(surface);
    else await this.#parts.devtools.send('Page.bringToFront', undefined, this.session, 3000);
  }

  async minimize(): Promise<void> {
    await this.#setState('minimized');
  }

  async maximize(): Promise<void> {
    const { state, ...place } = await this.bounds();
    if (state === 'maximized') return this.#setState('normal');
    if (state === 'normal') this.#restoredBounds = place;
    await this.#setState('maximized');
  }

  async restore(): Promise<void> {
    await this.#setState('normal');
  }

  async setOnTop(on: boolean): Promise<void> {
    const before = this.#onTop;
    this.#onTop = on;
    await this.#parts.stack().catch((error) => {
      this.#onTop = before;
      throw error;
    });
  }

  async setFullscreen(on: boolean): Promise<void> {
    const { state } = await this.bounds();
    if ((state === 'fullscreen') === on) return;
    await this.#setState(on ? 'fullscreen' : this.#beforeFullscreen);
    this.#beforeFullscreen = state === 'maximized' ? state : 'normal';
  }

  async bounds(): Promise<Rect & { state: WindowState }> {
    const { ids, devtools } = this.#parts;
    const { bounds } = await devtools.send('Browser.getWindowBounds', { windowId: ids.window });
    const { left = 0, top = 0, width = 0, height = 0, windowState = 'normal' } = bounds;
    return { x: left, y: top, w: width, h: height, state: windowState };
  }

  async normalBounds(): Promise<Rect> {
    const { state, ...now } = await this.bounds();
    return state === 'normal' ? now : (this.#restoredBounds ?? now);
  }

  async setBounds({ x, y, w, h }: Rect): Promise<void> {
    const bounds = { left: Math.round(x), top: Math.round(y), width: Math.round(w), height: Math.round(h) };
    await this.#parts.devtools.send('Browser.setWindowBounds', { windowId: this.#parts.ids.window, bounds });
  }

  pointer(): { x: number; y: number } {
    return this.#pointer;
  }

  close(): void {
    void this.#askToClose();
  }

  async destroy(): Promise<void> {
    if (!this.#open) return;
    const { promise, resolve } = withResolvers<void>();
    this.on('closed', resolve);
    this.#parts.devtools.send('Target.closeTarget', { targetId: this.id }).catch(() => resolve());
    await promise;
  }

  async reload(): Promise<void> {
    const { promise, resolve, reject } = withResolvers<void>();
    const stops = [this.on('loaded', resolve), this.on('closed', () => reject(new Error('The window has closed.')))];
    this.mayLeave = true;
    try {
      await this.#parts.devtools.send('Page.reload', {}, this.session);
      await promise;
      // After a crash the window has the keyboard, but the new page doesn't.
      await this.#parts.devtools.send('Page.bringToFront', undefined, this.session, 3000);
    } finally {
      this.mayLeave = false;
      for (const stop of stops) stop();
    }
  }

  shown(): string {
    return this.#course.shown;
  }
  get isOutside(): boolean {
    return this.#course.isOutside;
  }

  allows(address: string): boolean {
    return this.#course.allows(address, this.mayGo);
  }

  async load(place: string): Promise<void> {
    const url = this.#course.set(place);
    const { promise: arrived, resolve } = withResolvers<void>();
    const stops = [this.on('navigated', resolve), this.on('closed', resolve)];
    this.mayLeave = true;
    this.#isLoading = true;
    try {
      const { errorText } = await this.#parts.devtools.send('Page.navigate', { url }, this.session);
      // Refused by the owner, or overtaken by another page, it is no failure.
      if (errorText === 'net::ERR_ABORTED') return;
      if (errorText) throw new Error(certificateFault(errorText, url) ?? `${new URL(url).host} could not be reached.`);
      await arrived;
    } finally {
      for (const stop of stops) stop();
      this.mayLeave = false;
      this.#isLoading = false;
    }
  }

  went(address: string, isReached = true): void {
    this.#course.went(address);
    if (isReached) this.announce('navigated');
    else if (!this.#isLoading) this.announce('unreachable');
  }

  /** The page is gone, and the script beside it. */
  endSite(): void {
    this.#siteLine?.terminate();
    this.#siteLine = undefined;
  }

  /** A message of the script beside a page of its site. */
  hearSite(text: string, context: number): void {
    if (!this.#siteLine) {
      this.#siteLine = new SiteLine(this.#parts.devtools, this.session, context);
      this.link.socket(this.#siteLine);
    }
    this.#siteLine.emit('message', text);
  }

  async setCookie({ expires, ...cookie }: Cookie): Promise<void> {
    const { devtools, options } = this.#parts;
    const until = Date.now() / 1000 + expires;
    const cookies = [{ ...cookie, url: options.site!.origin, expires: until }];
    await devtools.send('Network.setCookies', { cookies }, this.session);
  }

  async clearStorage(): Promise<void> {
    const { devtools, options } = this.#parts;
    const { origin } = new URL(options.site!.origin);
    await devtools.send('Network.clearBrowserCookies', undefined, this.session);
    await devtools.send('Storage.clearDataForOrigin', { origin, storageTypes: 'all' }, this.session);
  }

  async allow(device: 'microphone' | 'camera', may: boolean): Promise<void> {
    const origin = `http://${hostOf(this.options.page)}`;
    const { context: browserContextId } = this.#parts.ids;
    await this.#parts.devtools.send('Browser.setPermission', {
      ...{ origin, permission: { name: device }, setting: may ? 'granted' : 'denied' },
      ...(browserContextId && { browserContextId }),
    });
  }

  async freeMemory(): Promise<void> {
    await this.#parts.devtools.send('Memory.simulatePressureNotification', { level: 'critical' }, this.session);
  }

  evaluate(script: string): Promise<unknown> {
    return evaluate(this.#parts.devtools, this.session, script);
  }

  tell(channel: string, news: unknown): void {
    if (this.#open) this.link.tell(channel, news);
  }

  async ask(channel: string, data: unknown): Promise<unknown> {
    if (!this.#open) throw new Error('The window has closed.');
    return this.link.ask(channel, data);
  }

  async capture(width?: number): Promise<Uint8Array> {
    const { devtools } = this.#parts;
    const { data } = await devtools.send('Page.captureScreenshot', { optimizeForSpeed: true }, this.session, 5000);
    const { default: sharp } = await import('sharp');
    const picture = sharp(Buffer.from(data, 'base64'));
    return (width ? picture.resize({ width, withoutEnlargement: true }) : picture).png().toBuffer();
  }

  on(news: WindowNews, listener: () => void): () => void {
    const listeners = this.#listeners.get(news) ?? new Set();
    this.#listeners.set(news, listeners.add(listener));
    return () => listeners.delete(listener);
  }

  announce(news: WindowNews): void {
    if (news === 'closed') {
      this.#open = false;
      clearInterval(this.#pulse);
      this.link.end();
    }
    for (const listener of [...(this.#listeners.get(news) ?? [])]) listener();
  }

  /** What the page says of its window; the browser itself tells neither focus nor visibility. */
  heard(state: PageState): void {
    const before = this.#state;
    this.#state = state;
    this.#tellFocus();
    if (state.width === before.width && state.height === before.height) return;
    this.announce('resize');
    clearTimeout(this.#growing);
    this.#growing = setTimeout(() => this.#growBack().catch(() => {}), resting).unref();
  }

  /** A window that was hidden for a moment may come back without its page having lost the focus. */
  #tellFocus(): void {
    const isFocused = this.isFocused();
    if (isFocused === this.#wasFocused) return;
    this.#wasFocused = isFocused;
    this.announce(isFocused ? 'focus' : 'blur');
  }

  /** The system's own frame knows of no least size. */
  async #growBack(): Promise<void> {
    const { least } = this.options;
    if (!this.#open) return;
    const { state, ...now } = await this.bounds();
    if (state !== 'normal') return;
    // The desktop may maximise it without a word.
    this.#restoredBounds = now;
    if (!least || (now.w >= least.w && now.h >= least.h)) return;
    await this.setBounds({ ...now, w: Math.max(now.w, least.w), h: Math.max(now.h, least.h) });
  }

  /** The page shows something, and so may its window. */
  painted(): void {
    if (this.#hidden) return;
    void this.surface.then(async (surface) => {
      const { devtools, surfaces } = this.#parts;
      if (!surface || !surfaces.x11) return;
      void surfaces.x11.reveal(surface, this.options.background);
      // Now and then the browser gives the keys that come while a window opens, and all later ones, to nobody.
      if (!this.#state.focused && (await surfaces.x11.isActive(surface)))
        await devtools.send('Page.bringToFront', undefined, this.session, 3000).catch(() => {});
    });
  }

  pointAt([x, y]: [number, number]): void {
    this.#pointer = { x, y };
  }

  /** An edge follows the pointer; without arguments the gesture has ended. */
  async pull(edge?: Edge, x = 0, y = 0): Promise<void> {
    if (!edge) {
      this.#pull = undefined;
      return;
    }
    this.#pull ??= { from: { x, y }, bounds: this.bounds() };
    const { from, bounds } = this.#pull;
    await this.setBounds(pulled(await bounds, edge, x - from.x, y - from.y, this.options.least ?? { w: 120, h: 80 }));
  }

  answered(): void {
    this.#silentSince = 0;
    if (!this.#hung) return;
    this.#hung = false;
    this.announce('answering');
  }

  /** A page in an endless loop can't be closed by its button, so somebody has to notice. */
  #feel(): void {
    const now = performance.now();
    if (!this.#silentSince) {
      this.#silentSince = now;
      this.link.tell(hostChannel.ask, null);
    } else if (now - this.#silentSince > patience && !this.#hung) {
      this.#hung = true;
      this.announce('hung');
    }
  }

  /** The window's own button, a key of the system and `close` all end here. */
  async #askToClose(): Promise<void> {
    if (this.#closing || !this.#open) return;
    this.#closing = true;
    try {
      if ((await this.beforeClose?.()) !== false) await this.destroy();
    } catch {
      // Staying open loses nothing.
    } finally {
      this.#closing = false;
    }
  }

  async #setState(windowState: WindowState): Promise<void> {
    const { ids, devtools } = this.#parts;
    const set = (state: WindowState) =>
      devtools.send('Browser.setWindowBounds', { windowId: ids.window, bounds: { windowState: state } });
    const { state } = await this.bounds();
    // The browser refuses to go straight from one special state to another.
    if (state !== 'normal' && windowState !== 'normal' && state !== windowState) await set('normal');
    await set(windowState);
  }
}
