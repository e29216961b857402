// One window of the application and its page.

import type { Rect } from '../model/scene.ts';
import type { Devtools } from './devtools.ts';
import type { HostWindow, WindowNews, WindowOptions, WindowState } from './host.ts';
import { hostChannel, type PageState } from './page/setup.ts';
import { type PageLink, withResolvers } from './page-link.ts';

/** What the browser calls this window. */
export type WindowIds = { target: string; session: string; window: number };

export class BrowserWindow implements HostWindow {
  readonly options: WindowOptions;
  readonly link: PageLink;
  /** Lets the page's bridge in. */
  readonly token: string;
  readonly loaded: Promise<void>;
  beforeClose?: () => boolean | Promise<boolean>;
  /** The id of the script with the theme and the bridge. */
  script = '';
  /** Set while the page may leave or load again; every other wish to leave is refused. */
  mayLeave = false;
  readonly #devtools: Devtools;
  readonly #ids: WindowIds;
  readonly #listeners = new Map<WindowNews, Set<() => void>>();
  #state: PageState = { focused: false, visible: false, width: 0, height: 0 };
  #open = true;
  #onTop = false;
  #restoredBounds: Rect | undefined;
  #closing = false;

  constructor(devtools: Devtools, ids: WindowIds, options: WindowOptions, link: PageLink, token: string) {
    this.#devtools = devtools;
    this.#ids = ids;
    this.options = options;
    this.link = link;
    this.token = token;
    const { promise, resolve } = withResolvers<void>();
    this.loaded = promise;
    const stop = this.on('loaded', () => {
      stop();
      resolve();
    });
  }

  get id(): string {
    return this.#ids.target;
  }
  get session(): string {
    return this.#ids.session;
  }
  isOpen(): boolean {
    return this.#open;
  }
  isVisible(): boolean {
    return this.#open && this.#state.visible;
  }
  isFocused(): boolean {
    return this.#open && this.#state.focused;
  }
  isOnTop(): boolean {
    return this.#onTop;
  }

  async show({ focus = true } = {}): Promise<void> {
    if ((await this.bounds()).state === 'minimized') await this.restore();
    if (focus) await this.focus();
  }

  async hide(): Promise<void> {
    await this.minimize();
  }

  async focus(): Promise<void> {
    await this.#devtools.send('Page.bringToFront', undefined, this.session, 3000);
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
    this.#onTop = on;
  }

  setTitle(title: string): void {
    this.evaluate(`document.title = ${JSON.stringify(title)}; 0`).catch(() => {});
  }

  async bounds(): Promise<Rect & { state: WindowState }> {
    const { bounds } = await this.#devtools.send('Browser.getWindowBounds', { windowId: this.#ids.window });
    return {
      x: bounds.left ?? 0,
      y: bounds.top ?? 0,
      w: bounds.width ?? 0,
      h: bounds.height ?? 0,
      state: bounds.windowState ?? 'normal',
    };
  }

  async normalBounds(): Promise<Rect> {
    const { state, ...now } = await this.bounds();
    return state === 'normal' ? now : (this.#restoredBounds ?? now);
  }

  async setBounds({ x, y, w, h }: Rect): Promise<void> {
    await this.#devtools.send('Browser.setWindowBounds', {
      windowId: this.#ids.window,
      bounds: { left: x, top: y, width: w, height: h },
    });
  }

  close(): void {
    void this.askToClose();
  }

  /** The window's own button, a key of the system and `close` all end here. */
  async askToClose(): Promise<void> {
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

  async destroy(): Promise<void> {
    if (!this.#open) return;
    const { promise, resolve } = withResolvers<void>();
    this.on('closed', resolve);
    this.#devtools.send('Target.closeTarget', { targetId: this.id }).catch(() => resolve());
    await promise;
  }

  async reload(): Promise<void> {
    const { promise, resolve, reject } = withResolvers<void>();
    const stops = [this.on('loaded', resolve), this.on('closed', () => reject(new Error('The window has closed.')))];
    this.mayLeave = true;
    try {
      await this.#devtools.send('Page.reload', {}, this.session);
      await promise;
    } finally {
      this.mayLeave = false;
      for (const stop of stops) stop();
    }
  }

  async evaluate(script: string): Promise<unknown> {
    const { result, exceptionDetails } = await this.#devtools.send(
      'Runtime.evaluate',
      { expression: script, awaitPromise: true, returnByValue: true },
      this.session,
    );
    if (exceptionDetails)
      throw new Error(plainSentence(exceptionDetails.exception?.description ?? exceptionDetails.text));
    return result.value;
  }

  tell(channel: string, news: unknown): void {
    if (this.#open) this.link.tell(channel, news);
  }

  async capture(): Promise<Uint8Array> {
    const { data } = await this.#devtools.send('Page.captureScreenshot', {}, this.session, 5000);
    return Buffer.from(data, 'base64');
  }

  on(news: WindowNews, listener: () => void): () => void {
    const listeners = this.#listeners.get(news) ?? new Set();
    this.#listeners.set(news, listeners.add(listener));
    return () => listeners.delete(listener);
  }

  announce(news: WindowNews): void {
    if (news === 'closed') {
      this.#open = false;
      this.link.end();
    }
    for (const listener of [...(this.#listeners.get(news) ?? [])]) listener();
  }

  /** What the page says of its window; the browser itself tells neither focus nor visibility. */
  heard(state: PageState): void {
    const before = this.#state;
    this.#state = state;
    if (state.focused !== before.focused) this.announce(state.focused ? 'focus' : 'blur');
    if (!state.visible && before.visible) this.announce('minimize');
    if (state.width !== before.width || state.height !== before.height) this.announce('resize');
  }

  setTheme(css: string, marks: Record<string, string>): void {
    this.link.tell(hostChannel.theme, { css, marks });
  }

  async #setState(windowState: WindowState): Promise<void> {
    const set = (state: WindowState) =>
      this.#devtools.send('Browser.setWindowBounds', { windowId: this.#ids.window, bounds: { windowState: state } });
    const { state } = await this.bounds();
    // The browser refuses to go straight from one special state to another.
    if (state !== 'normal' && windowState !== 'normal' && state !== windowState) await set('normal');
    await set(windowState);
  }
}

/** The sentence of a page's error, without its name and stack. */
function plainSentence(description: string): string {
  return description.split('\n    at ')[0]!.replace(/^(Uncaught \(in promise\) )?\w*Error: /, '');
}
