// A page of somebody else's that nobody sees, in a browser of its own. It reaches the web like any browser, but nothing
// of ours: no window, no bridge, no sign-in. What it keeps goes with it.

import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { credentialsOf } from '../service/proxies.ts';
import { spawnBrowser } from './browser.ts';
import type { Devtools, Protocol } from './devtools.ts';
import { evaluate } from './evaluate.ts';
import type { Download, PrivatePage, PrivatePageOptions } from './host.ts';
import { browserWishes, network } from './network.ts';
import { withResolvers } from './with-resolvers.ts';

/** In milliseconds. */
const longestAnswer = 10_000;
/**
 * Bounds the navigation in load. Scripts and mouse events have to make do with longestAnswer.
 */
const longestLoad = 45_000;

/**
 * The last entry is no switch but the address to start with, so there is a tab for firstPage to
 * find.
 */
const wishes = [
  '--headless=new',
  '--window-size=1400,1000',
  '--mute-audio',
  '--disable-features=Translate,MediaRouter',
  'about:blank',
];

/**
 * The folder belongs to this page from here on: close deletes it whole, downloads included, so a
 * file must be taken out before that.
 */
export async function openPrivatePage({ folder, mayGo }: PrivatePageOptions): Promise<PrivatePage> {
  const downloads = join(folder, 'downloads');
  await mkdir(downloads, { recursive: true, mode: 0o700 });
  const browser = spawnBrowser(join(folder, 'browser'), [...browserWishes(), ...wishes]);
  const { devtools } = browser;
  let isOpen = true;
  // A browser that ends by itself must count as closed too, even if nobody called close.
  void browser.ended.then(() => (isOpen = false));

  // The browser has to be gone before its folder is, since it may still write there. A folder that
  // can't be removed is logged and doesn't make close fail.
  async function close(): Promise<void> {
    isOpen = false;
    await browser.close();
    await rm(folder, { recursive: true, force: true, maxRetries: 5 }).catch(console.error);
  }

  try {
    const { sessionId, targetId } = await firstPage(devtools);
    // Set by the handler below and read by load, which has no other way to tell a refused
    // navigation from an unreachable site.
    let isRefused = false;
    /** The download that somebody waits for; all others are refused. */
    let awaited: { begin(id: string, name: string): boolean; hear(news: DownloadNews): void } | undefined;
    // While a download is awaited, a foreign address can pass here twice. Without a status it goes
    // on with interceptResponse, which brings it back with its answer. A 302 then goes on, and so
    // does a 200 with an attachment, but a 200 for an ordinary page is aborted.
    devtools.on('Fetch.requestPaused', (event) => {
      const { requestId, request, frameId, responseStatusCode } = event;
      // The outermost frame shares its id with the target. Frames inside the page have other ids
      // and aren't held to mayGo.
      const isOwnWay = frameId !== targetId || mayGo(request.url);
      // A file may come from anywhere, and only the answer tells whether it is one.
      const allowed = isOwnWay || (awaited && (!responseStatusCode || isFile(event)));
      isRefused ||= !allowed;
      const answer = allowed
        ? devtools.send(
            'Fetch.continueRequest',
            { requestId, ...(!isOwnWay && { interceptResponse: true }) },
            sessionId,
          )
        : // The page that stands there goes on, as if nothing had been asked.
          devtools.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }, sessionId);
      // The request may be gone by the time the answer arrives, and a rejection left alone would
      // count as unhandled.
      answer.catch(() => {});
    });
    const signedIn = new Set<string>();
    devtools.on('Fetch.authRequired', async ({ requestId, request, authChallenge }) => {
      // Nobody signs in to a site here, and a proxy that refuses the password would ask for ever.
      const isFirst = authChallenge.source === 'Proxy' && !signedIn.has(requestId);
      // Noted before the wait below, so that a second challenge for the same request is cancelled
      // even while the first is still looking for its proxy.
      signedIn.add(requestId);
      const proxy = isFirst ? await network.proxy(new URL(request.url)) : undefined;
      const known = proxy && credentialsOf(proxy);
      const authChallengeResponse = known
        ? ({ response: 'ProvideCredentials', ...known } as const)
        : ({ response: 'CancelAuth' } as const);
      devtools.send('Fetch.continueWithAuth', { requestId, authChallengeResponse }, sessionId).catch(() => {});
    });
    // An open dialog halts the page's scripts until it is answered, and nobody is here to do so.
    devtools.on('Page.javascriptDialogOpening', () => {
      devtools.send('Page.handleJavaScriptDialog', { accept: false }, sessionId).catch(() => {});
    });
    devtools.on('Inspector.targetCrashed', () => {
      isOpen = false;
      devtools.abandon(sessionId, 'The page has crashed.');
    });

    devtools.on('Browser.downloadWillBegin', ({ guid, suggestedFilename }) => {
      if (!awaited?.begin(guid, suggestedFilename)) devtools.send('Browser.cancelDownload', { guid }).catch(() => {});
    });
    devtools.on('Browser.downloadProgress', (news) => awaited?.hear(news));

    // The handlers above are in place before these commands switch their events on, so no early
    // event is missed.
    await Promise.all([
      devtools.send('Page.enable', {}, sessionId),
      devtools.send('Inspector.enable', undefined, sessionId),
      devtools.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }], handleAuthRequests: true }, sessionId),
      // All others are denied.
      devtools.send('Browser.grantPermissions', { permissions: [] }),
      devtools.send('Browser.setDownloadBehavior', {
        ...{ behavior: 'allowAndName', downloadPath: downloads, eventsEnabled: true },
      }),
    ]);

    return {
      isOpen: () => isOpen,
      close,

      async load(address) {
        // Forgets refusals from before, such as a link that a press followed in vain.
        isRefused = false;
        const { host } = new URL(address);
        // A failed navigation answers with errorText, while a timeout or a lost connection
        // rejects; both end up as errorText. A refusal causes one as well, so isRefused is looked
        // at first.
        const { errorText } = await devtools
          .send('Page.navigate', { url: address }, sessionId, longestLoad)
          .catch(({ message }: Error) => ({ errorText: message }));
        if (isRefused) throw new Error(`This link to ${host} leads to another site.`);
        if (errorText) throw new Error(`${host} could not be reached. Check your connection and try again.`);
      },

      async evaluate(script) {
        // The page can't change what the script stands on: it has a world of its own.
        const world = { frameId: targetId, worldName: 'quillfen' };
        // Asked for on every call, because a navigation destroys the contexts of the page before
        // it.
        const { executionContextId: contextId } = await devtools.send(
          'Page.createIsolatedWorld',
          world,
          sessionId,
          longestAnswer,
        );
        return evaluate(devtools, sessionId, script, { longest: longestAnswer, contextId });
      },

      async press({ x, y }) {
        const at = { x: Math.round(x), y: Math.round(y), button: 'left', clickCount: 1 } as const;
        await devtools.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...at }, sessionId, longestAnswer);
        await devtools.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...at }, sessionId, longestAnswer);
      },

      // The given begin sets the download off, usually by acting on the page. The browser's events
      // then reach awaited, which reports to watch and settles the promise.
      async download({ begin, watch, longest, late, broken }) {
        const { promise, resolve, reject } = withResolvers<void>();
        let file: (Download & { id: string }) | undefined;
        const hear = (next: Partial<Download>): void => {
          try {
            // News is laid over what is known, so id and name stay while received grows. If watch
            // throws, the download ends with that error.
            watch((file = { ...file!, ...next }));
          } catch (error) {
            reject(error as Error);
          }
        };
        awaited = {
          begin(id, name) {
            // One file for each call: false makes the handler above cancel a second one.
            if (file) return false;
            file = { id, name, received: 0, size: 0 };
            hear({});
            return true;
          },
          hear({ guid, receivedBytes, totalBytes, state }) {
            if (guid !== file?.id) return;
            hear({ received: receivedBytes, size: totalBytes });
            if (state === 'completed') resolve();
            if (state === 'canceled') reject(new Error(broken));
          },
        };
        const timer = setTimeout(() => reject(new Error(late)), longest);
        void browser.ended.then(() => reject(new Error(broken)));
        try {
          // Both must succeed: the file may be complete before begin returns, or long after.
          await Promise.all([promise, begin()]);
          // With allowAndName the browser stores the file under its guid. The suggested name is
          // passed on but never becomes part of the path.
          return { path: join(downloads, file!.id), name: file!.name };
        } catch (error) {
          if (file) {
            // Cancelled first, so that the browser no longer writes to what is deleted next.
            await devtools.send('Browser.cancelDownload', { guid: file.id }).catch(() => {});
            await rm(join(downloads, file.id), { force: true });
          }
          throw error;
        } finally {
          clearTimeout(timer);
          awaited = undefined;
        }
      },
    };
  } catch (error) {
    // A failed start leaves neither a browser nor a folder behind.
    await close();
    throw error;
  }
}

/** The one that the browser starts with. None opens another: those are closed before they can ask for anything. */
async function firstPage(devtools: Devtools): Promise<Page> {
  const { promise, resolve, reject } = withResolvers<Page>();
  let isThere = false;
  devtools.on('Target.attachedToTarget', ({ sessionId, targetInfo: { targetId } }) => {
    // It is still halted by waitForDebuggerOnStart, so it ends without having run. The first page
    // is halted likewise and has to be released below.
    if (isThere) return devtools.send('Target.closeTarget', { targetId }).catch(() => {});
    isThere = true;
    devtools.send('Runtime.runIfWaitingForDebugger', undefined, sessionId).catch(() => {});
    resolve({ sessionId, targetId });
  });
  // The first entry that matches decides: pages are attached to, and the empty exclusion catches
  // workers and the rest.
  const pages = [{ type: 'page' }, { exclude: true }];
  const attaching = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter: pages };
  devtools.send('Target.setAutoAttach', attaching).catch(reject);
  return promise;
}

/** Redirects are followed to what they lead to. A link that downloads doesn't ask as one does that shows a page. */
const isFile = ({
  request,
  responseStatusCode = 0,
  responseHeaders = [],
}: Protocol.Fetch.RequestPausedEvent): boolean =>
  (responseStatusCode >= 300 && responseStatusCode < 400) ||
  !('Upgrade-Insecure-Requests' in request.headers) ||
  responseHeaders.some(({ name, value }) => /^content-disposition$/i.test(name) && /^attachment/i.test(value));

type Page = { sessionId: string; targetId: string };
type DownloadNews = Protocol.Browser.DownloadProgressEvent;
