// The Home window itself: there is one at most. It shows our own welcome and loading pages, and those of the service.

import type { Host, HostWindow, Site } from '../../platform/host.ts';
import { homeBridge } from '../../shell/home-bridge.ts';
import type { ServiceAddress } from './service-address.ts';

export type HomePage = 'home' | 'loading';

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
};

export function homeWindow(options: HomeWindowOptions) {
  const { host, parent, background, address, site, mayGo, arrived, lost } = options;
  let opening: Promise<HostWindow> | undefined;
  let current: HostWindow | undefined;
  let origin = '';
  /** Ends when the user closes the window. */
  let closed = new AbortController();

  const pathOf = (place: string): string | undefined =>
    origin && place.startsWith(`${origin}/`) ? place.slice(origin.length) : undefined;

  async function create(page: HomePage): Promise<HostWindow> {
    const { w, h } = await parent().bounds();
    const window = await host.open({
      page,
      title: 'Your boards · Quillfen',
      size: { w: Math.max(540, Math.min(1040, w - 64)), h: Math.max(460, Math.min(760, h - 64)) },
      least: { w: 540, h: 460 },
      background: background(),
      frame: false,
      parent: parent(),
      bridge: { name: 'welcome', members: homeBridge },
      // Local boards need no service, not even one whose address makes sense.
      ...(origin && { site: { ...site, origin } }),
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

  async function open(page: HomePage): Promise<void> {
    closed = new AbortController();
    try {
      origin = address.expected();
    } catch {
      origin = '';
    }
    opening = create(page);
    await opening.catch((error) => {
      opening = undefined;
      throw error;
    });
  }

  return {
    current: (): HostWindow | undefined => current,
    /** Opens the window on one of our pages, or brings it to the front as it is. Answers whether it is new. */
    async show(page: HomePage): Promise<boolean> {
      if (!opening) {
        await open(page);
        return true;
      }
      await (await opening).show();
      return false;
    },
    isClosed: (): AbortSignal => closed.signal,
    close: async (): Promise<void> => current?.destroy(),
    /** Where the service is. A window shows one site for good, so another takes its place if the service has moved. */
    async reachService(): Promise<string> {
      const now = await address.origin();
      const old = current;
      if (!old || now === origin) return now;
      origin = now;
      current = undefined;
      opening = create(old.shown() === 'home' ? 'home' : 'loading');
      await opening;
      await old.destroy();
      return now;
    },
    /** The path of the service's page that shows, with its query; nothing while one of ours does. */
    path: (): string | undefined => current && pathOf(current.shown()),
    async turnTo(page: HomePage): Promise<void> {
      if (current && current.shown() !== page) await current.load(page);
    },
    visit: async (path: string): Promise<void> => current?.load(origin + path),
    tell: (sentence: string): void => current?.tell(homeBridge.status.channel, sentence),
  };
}
