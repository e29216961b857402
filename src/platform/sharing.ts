// What others may be shown of this computer: its screens, the application's own windows and, on X11, those of others. The
// browser could share them by itself, but lets nobody else choose what. So pictures are taken here, and the page makes a
// video of them.

import { Worker } from 'node:worker_threads';
import type { SharedPicture } from '../bridge/shared-picture.ts';
import type { Devtools } from './devtools.ts';
import type { HostWindow, Screen, Shareable, SharedView, Sharing } from './host.ts';
import type { ScreenJob } from './screen-worker.ts';
import type { Surfaces } from './surfaces.ts';
import type { BrowserWindow } from './window.ts';
import { withResolvers } from './with-resolvers.ts';

/** Of the pictures; smaller screens and windows keep their size. */
const widest = 1920;
/** In milliseconds, without anything new. */
const patience = 1000;

type Open = {
  devtools: Devtools;
  screen: Pick<Screen, 'displays' | 'capture'>;
  surfaces: Surfaces;
  /**
   * A function, not a list, so that each call sees the windows there are at that moment.
   */
  windows(): BrowserWindow[];
  openLink(address: string): Promise<void>;
};

const privacySettings = 'x-apple.systempreferences:com.apple.preference.security?Privacy_ScreenCapture';

/**
 * A class of its own, so that `list` can tell a missing permission from other failures of the
 * screens.
 */
class NotAllowed extends Error {
  override message =
    'Allow Quillfen Beta in System Settings > Privacy & Security > Screen & System Audio Recording, then quit and reopen the app before sharing.';
}

/**
 * `list` gives ids that begin with `screen:`, `window:` or `program:`, and `open` picks the kind
 * of view by them. Our own windows are pictured by the browser, screens and windows of others by a
 * worker.
 */
export function systemSharing({ devtools, screen, surfaces, windows, openLink }: Open): Sharing {
  /** By the session of its page. */
  const views = new Map<string, WindowView>();
  // One listener serves all views and finds the right one by session. A picture for a session
  // without a view is dropped.
  devtools.on('Page.screencastFrame', ({ data, sessionId }, session = '') => views.get(session)?.take(data, sessionId));

  async function screens(): Promise<Shareable[]> {
    const [pictures, { default: sharp }] = await Promise.all([screen.capture(), import('sharp')]);
    // On macOS there is none without the user's permission.
    if (pictures.some(({ png }) => !png.length)) throw new NotAllowed();
    // Thumbnails keep their proportions within 300 by 180: a screen of 1920 by 1080 becomes 300 by
    // 169.
    return Promise.all(
      pictures.map(async ({ display, png }, index) => ({
        id: `screen:${display}`,
        name: pictures.length > 1 ? `Screen ${index + 1}` : 'Entire screen',
        thumbnail: await sharp(png).resize(300, 180, { fit: 'inside' }).png().toBuffer(),
      })),
    );
  }

  // Leaves out the window given as `but` and those that are hidden. If one window fails to answer,
  // this whole part fails, and `list` goes on with the others.
  const ownWindows = (but: HostWindow): Promise<Shareable[]> =>
    Promise.all(
      windows()
        .filter((window) => window !== but && window.isVisible())
        .map(async (window) => ({
          id: `window:${window.id}`,
          name: String(await window.evaluate('document.title')),
          thumbnail: await window.capture(300),
        })),
    );

  /** Only where the desktop tells of them. */
  async function otherWindows(): Promise<Shareable[]> {
    const { x11 } = surfaces;
    const programs = (await x11?.programs()) ?? [];
    const { default: sharp } = await import('sharp');
    const found = await Promise.all(
      programs.map(async ({ window, title, process }): Promise<Shareable[]> => {
        // Our own windows are skipped here because `ownWindows` offers them already.
        if (!x11 || !title || process === surfaces.program) return [];
        // One that is minimised shows nothing.
        const seen = await x11.see(window).catch(() => undefined);
        // Reached after a failure too, since the `catch` above turns that into `undefined`.
        x11.lookAway(window);
        if (!seen) return [];
        const { colours, width, height } = seen;
        // Raw pixels carry no header, so sharp must be told the size and the three bytes for each
        // pixel.
        const picture = sharp(colours, { raw: { width, height, channels: 3 } });
        const thumbnail = await picture.resize(300, 180, { fit: 'inside' }).png().toBuffer();
        return [{ id: `program:${window}`, name: title, thumbnail }];
      }),
    );
    return found.flat();
  }

  return {
    async list(but) {
      // The parts run side by side, and one that fails doesn't take the others with it. The
      // screens must stay first, because `shown` below is taken by position.
      const parts = await Promise.allSettled([screens(), ownWindows(but), otherWindows()]);
      const [shown] = parts;
      const found = parts.flatMap((part) => (part.status === 'fulfilled' ? part.value : []));
      const reason = shown.status === 'rejected' && shown.reason;
      if (reason instanceof NotAllowed) void openLink(privacySettings);
      // A missing permission is thrown even if windows were found. Any other failure of the
      // screens is thrown only if there is nothing to offer, and failures of the two window parts
      // go unreported.
      if (reason instanceof NotAllowed || (reason && !found.length)) throw reason;
      return found;
    },
    async open(id) {
      const window = windows().find((each) => id === `window:${each.id}`);
      if (window) {
        const view = new WindowView(devtools, window, () => views.delete(window.session));
        // The old view must stop before the new one is entered: its `stop` deletes the entry of
        // this session, which would otherwise be the new view. The entry in turn comes before
        // `start`, so that the first picture finds its view.
        views.get(window.session)?.stop();
        views.set(window.session, view);
        await view.start();
        return view;
      }
      // An id of another form gives no match, and `program` stays undefined. `program:42` gives
      // the window number 42.
      const [, program] = /^program:(\d+)$/.exec(id) ?? [];
      if (program) return new ScreenView({ what: { window: Number(program) }, widest, patience });
      // Asked anew, since a screen may have been unplugged after the list was made.
      const displays = await screen.displays();
      const index = displays.findIndex((each) => id === `screen:${each.id}`);
      if (index < 0) throw new Error('This screen or window is not there any more.');
      return new ScreenView({ what: { display: displays[index]!, index }, widest, patience });
    },
  };
}

/** The browser tells each new picture of a page, and the next one only when that has been taken. */
class WindowView implements SharedView {
  readonly #devtools: Devtools;
  readonly #window: BrowserWindow;
  readonly #ended: () => void;
  /**
   * Set while a call of `next` waits for a picture.
   */
  #waiting: ((picture: SharedPicture | undefined) => void) | undefined;
  /**
   * The latest picture not yet handed over, with the number that its acknowledgement needs.
   */
  #fresh: { jpeg: string; number: number } | undefined;

  constructor(devtools: Devtools, window: BrowserWindow, ended: () => void) {
    this.#devtools = devtools;
    this.#window = window;
    this.#ended = ended;
  }

  async start(): Promise<void> {
    // The same limit goes for both sides, so a tall window is scaled down as well.
    const options = { format: 'jpeg', quality: 80, maxWidth: widest, maxHeight: widest } as const;
    await this.#devtools.send('Page.startScreencast', options, this.#window.session);
  }

  take(jpeg: string, number: number): void {
    this.#fresh = { jpeg, number };
    this.#hand();
  }

  /**
   * Gives a picture, or `undefined` if none came within `patience`, and throws once the window has
   * closed.
   */
  async next(): Promise<SharedPicture | undefined> {
    if (!this.#window.isOpen()) throw new Error('The window that was shared has closed.');
    const { promise, resolve } = withResolvers<SharedPicture | undefined>();
    this.#waiting = resolve;
    const timer = setTimeout(resolve, patience, undefined);
    // A picture that came before this call is handed over at once.
    this.#hand();
    return promise.finally(() => clearTimeout(timer));
  }

  stop(): void {
    this.#ended();
    this.#devtools.send('Page.stopScreencast', undefined, this.#window.session).catch(() => {});
  }

  /**
   * Called from both sides, by `take` and by `next`; whichever comes second completes the
   * exchange. Both fields are emptied together, so no picture is handed over twice.
   */
  #hand(): void {
    const [fresh, waiting] = [this.#fresh, this.#waiting];
    if (!fresh || !waiting) return;
    this.#fresh = this.#waiting = undefined;
    const { number: sessionId } = fresh;
    // Acknowledging only here ties the browser's pace to that of the caller. The protocol calls
    // the picture's number `sessionId`; the session of the page is the last argument.
    this.#devtools.send('Page.screencastFrameAck', { sessionId }, this.#window.session).catch(() => {});
    waiting({ jpeg: fresh.jpeg });
  }
}

/** A thread of its own looks at the screen: each picture has some megabytes. */
class ScreenView implements SharedView {
  readonly #worker: Worker;
  #ended = false;

  constructor(workerData: ScreenJob) {
    this.#worker = new Worker(new URL('./screen-worker.js', import.meta.url), { workerData });
    // Without a listener, an error in the worker would be thrown in this thread.
    this.#worker.on('error', console.error);
    this.#worker.on('exit', () => (this.#ended = true));
  }

  /**
   * To be called for one picture at a time: two calls waiting together would both be settled by
   * the same message.
   */
  next(): Promise<SharedPicture | undefined> {
    if (this.#ended) return Promise.reject(new Error('This computer lets no program take a picture of its screen.'));
    return new Promise((resolve, reject) => {
      const end = () => reject(new Error('The screen is not shared any more.'));
      this.#worker.once('exit', end);
      this.#worker.once('message', (picture: SharedPicture | undefined) => {
        // Otherwise each picture would leave another 'exit' listener on the worker.
        this.#worker.off('exit', end);
        resolve(picture);
      });
      this.#worker.postMessage('next');
    });
  }

  /**
   * Ending the worker fires 'exit', which rejects a `next` that still waits and makes later ones
   * fail at once.
   */
  stop(): void {
    void this.#worker.terminate();
  }
}
