// The Home window itself: there is one at most. It shows our own welcome and loading pages, and those of the service.

import { clamp } from '../../model/clamp.ts';
import type { Host, HostWindow, Site } from '../../platform/host.ts';
import { homeBridge } from '../home-bridge.ts';
import type { ServiceAddress } from './service-address.ts';

/** Where the browser keeps what the service's pages store. */
export const partition = 'pelliton-cloud';

export type HomePage = 'home' | 'loading';
/** May load a page of the service before the window shows anything. */
type Begin = (window: HostWindow) => Promise<void>;

export type HomeWindowOptions = {
  host: Pick<Host, 'open'>;
  /** The board's window. */
  parent(): HostWindow;
  background(): string;
  address: ServiceAddress;
  site: Omit<Site, 'origin'>;
  /** Answers whether the window may go to this address of the service. */
  mayGo(path: string): boolean;
  /** Hears where the window has arrived at the service. */
  arrived(path: string): void;
  /** The service has not answered. */
  lost(): void;
  /** Comes before a window that has shown the service closes. */
  leave(window: HostWindow): Promise<void>;
};

export type Home = ReturnType<typeof homeWindow>;

export function homeWindow(options: HomeWindowOptions) {
  const { host, parent, background, address, site, mayGo, arrived, lost, leave } = options;
  let opening: Promise<HostWindow> | undefined;
  let current: HostWindow | undefined;
  /** Settles when the window that is being left is gone. */
  let closing: Promise<void> | undefined;
  let origin = '';
  /** Ends when the user closes the window. */
  let closed = new AbortController();

  const pathOf = (place: string): string | undefined =>
    origin && place.startsWith(`${origin}/`) ? place.slice(origin.length) : undefined;

  const path = (): string | undefined => current && pathOf(current.shown());

  async function create(page: HomePage, begin?: Begin): Promise<HostWindow> {
    const { w, h } = await parent().bounds();
    const window = await host.open({
      page,
      title: 'Your boards · Quillfen',
      size: { w: clamp(w - 64, 540, 1040), h: clamp(h - 64, 460, 760) },
      least: { w: 540, h: 460 },
      background: background(),
      frame: false,
      parent: parent(),
      bridge: { name: 'welcome', members: homeBridge },
      // The welcome page needs no service, and opens faster without one.
      ...(origin && { site: { ...site, origin } }),
      ...(begin && { begin }),
    });
    window.mayGo = (place) => {
      const path = pathOf(place);
      return path !== undefined && mayGo(path);
    };
    window.on('navigated', () => {
      const path = pathOf(window.shown());
      if (path !== undefined) arrived(path);
    });
    window.on('unreachable', lost);
    window.on('closed', () => {
      if (current !== window) return;
      current = opening = undefined;
      closed.abort();
    });
    current = window;
    return window;
  }

  async function open(page: HomePage, begin?: Begin): Promise<void> {
    closed = new AbortController();
    try {
      origin = page === 'home' ? '' : address.expected();
    } catch {
      // Whoever wants to go there will hear of it.
      origin = '';
    }
    await begun(create(page, origin ? begin : undefined));
  }

  /** What fails, such as by Ctrl+W, meant for the browser's page, must not keep the next click from opening Home. */
  async function begun(window: NonNullable<typeof opening>): Promise<void> {
    opening = window;
    await window.catch((error) => {
      opening = undefined;
      throw error;
    });
  }

  /** A window has one site or none for good, so another takes its place when it needs one, or when the service has moved. */
  async function replace(old: HostWindow, begin: Begin): Promise<void> {
    current = undefined;
    await begun(create('loading', begin)).finally(() => old.destroy());
  }

  async function closeWindow(): Promise<void> {
    const window = current;
    if (window && origin) await leave(window).catch(() => {});
    await window?.destroy();
  }

  return {
    current: (): HostWindow | undefined => current,
    /** Opens the window on one of our pages, or brings it to the front as it is. Answers whether it is new. */
    async show(page: HomePage, begin?: Begin): Promise<boolean> {
      // Whoever wants it back that soon gets another one.
      await closing;
      if (!opening) {
        await open(page, begin);
        return true;
      }
      await (await opening).show();
      return false;
    },
    isClosed: (): AbortSignal => closed.signal,
    close(): Promise<void> {
      closing ??= closeWindow().finally(() => (closing = undefined));
      return closing;
    },
    /** The path of the service's page that shows, with its query; nothing while one of ours does. */
    path,
    /** Whether it is on the service's list of boards. */
    showsBoards: (): boolean => /^\/account(\?|$)/.test(path() ?? ''),
    async turnTo(page: HomePage): Promise<void> {
      if (current && current.shown() !== page) await current.load(page);
    },
    /** Shows a page of the service, unless it is there already. `prepare` comes first. */
    async visit(path: string, prepare: Begin = async () => {}): Promise<void> {
      const now = await address.origin();
      if (!current || current.shown() === now + path) return;
      const go = async (window: HostWindow) => {
        await prepare(window);
        await window.load(now + path);
      };
      if (now === origin) return go(current);
      origin = now;
      await replace(current, go);
    },
    /** Loads the page that shows anew. */
    async visitAgain(): Promise<void> {
      await current?.load(current.shown());
    },
    /** Deletes what the service has stored. */
    forget: async (): Promise<void> => {
      if (origin) await current?.clearStorage();
    },
    tell: (sentence: string): void => current?.tell(homeBridge.status.channel, sentence),
    showCode: (code: string): void => current?.tell(homeBridge.code.channel, code),
  };
}
