// Puts the conversation together, once: what is kept, what a model can do, and the server of its page.

import { randomUUID } from 'node:crypto';
import { copyFile, mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { once } from '../../../model/once.ts';
import type { AssistantCore, AssistantParts } from '../../core/parts.ts';
import type { Accounts } from '../../core/sources/accounts.ts';
import type { ImportService } from '../../imported.ts';
import { valueIn } from '../../native.ts';
import { palette } from '../appearance.ts';
import { useClipboard } from './clipboard.ts';
import { createFilms } from './films.ts';
import { managedClient } from './models/managed.ts';
import { pageFiles } from './page-files.ts';
import type { Workbench } from './parts.ts';
import { createRuntime } from './runtime.ts';
import { startServer } from './server.ts';
import { createStore } from './store.ts';
import { createSurface, type Surface } from './surface.ts';
import { createTools } from './tools/tools.ts';

/**
 * What the rest of the application hands over: its parts, and the few things made for the
 * conversation alone.
 */
type Given = AssistantParts &
  AssistantCore & {
    accounts: Accounts;
    imports: ImportService;
    /** Another part of the application works on the board for the assistant. */
    legacyBusy(): boolean;
  };

/**
 * What the application holds before and after the start. The pages' server exists only once start
 * has finished, and most members have to cope with its absence.
 */
export type WorkbenchHost = {
  start(): Promise<Workbench>;
  /** Brings the conversation's own window to the front. Answers whether it has one. */
  focusSurface(): Promise<boolean>;
  compose: Surface['compose'];
  keepFor: Surface['keepFor'];
  isBusy(): boolean;
  /** The board that is open, or its tables, are others: its pages read that anew. */
  contextChanged(): void;
  allowsFrame(address: string): boolean;
  close(): Promise<void>;
} & Pick<Workbench, 'progress' | 'pause' | 'resume'>;

export function workbenchHost(given: Given): WorkbenchHost {
  // Set when start succeeds and not cleared by close.
  let service: Workbench | undefined;
  // The surface is made before there is a server, so it gets a function for the address, not the
  // address. Calling that before start has finished would throw.
  const surface = createSurface({ ...given, url: () => service!.url });

  return {
    start: once(async () => (service = await begin(given, surface))),
    focusSurface: surface.focus,
    compose: surface.compose,
    keepFor: surface.keepFor,
    // Compared with true, so that the answer is false, not undefined, before the start.
    isBusy: () => service?.runtime.isBusy() === true,
    contextChanged: () => service?.contextChanged(),
    // The whole address must be equal, character for character; before the start nothing is.
    allowsFrame: (address) => service?.url === address,
    close: async () => service?.close(),
    progress: (news) => service?.progress(news),
    pause: () => service?.pause(),
    resume: () => service?.resume(),
  };
}

/**
 * Builds from the bottom up: the folder first, then what keeps things in it, then the tools that
 * use the films, and last the server, which asks for the runtime once it can say where it is
 * reached.
 */
async function begin(given: Given, surface: Surface): Promise<Workbench> {
  const { host, app, profile, session, events, getWindow, native, keys, accounts, getOwner, read } = given;
  const { imports, legacyBusy, stopTransfer } = given;
  const { api } = session;
  const folder = join(profile, 'assistant-workbench');
  // Must come before the script is copied into it; a folder from an earlier run is no error.
  await mkdir(folder, { recursive: true });
  const store = createStore({ folder, secrets: host.secrets, earlier: join(profile, 'assistant-conversations') });
  // A call of its own, tied to no conversation: a fresh id, and null where one would be named.
  const screenshot = async () => valueIn(await native(randomUUID(), null, 'capture', {}));
  // One store for tools, runtime and server. Tickets live inside it, so with a second one the
  // server would refuse addresses that the runtime had handed out.
  const videoStore = createFilms({ folder: join(folder, 'video-references'), secrets: host.secrets, read });
  const tools = createTools({ native, api, imports, getOwner, screenshot, videoStore, legacyBusy, stopTransfer });

  const script = join(folder, 'mcp.mjs');
  // Copied again at every start, over the old one, so the script matches the application that is
  // running.
  await copyFile(join(app, 'core/mcp.js'), script);
  // What is needed to run the Codex tool and, beside it, the script under Node. An environment
  // variable that is set but empty counts as not set.
  const codex = {
    executable: process.env['QUILLFEN_CODEX_PATH'] || 'codex',
    cwd: folder,
    node: process.env['PELLITON_NODE'] || process.execPath,
    script,
  };

  return startServer({
    listen: async (answer) => host.openDoor(answer),
    page: await pageFiles(join(app, 'pages/assistant')),
    getOwner,
    native,
    videoStore,
    tellWork: (work) => given.tell({ work }),
    createRuntime({ origin, publish }) {
      // The user has linked an account in the browser, or has taken it back there, perhaps while nothing was heard.
      events.hear(({ type }) => {
        // Other events pass by; only these two can change what the page shows of the accounts.
        if (type !== 'links' && type !== 'connected') return;
        // Whoever can't be asked now is told by the next stream.
        void getOwner().then(
          (owner) => publish(owner, 'account', {}),
          () => {},
        );
      });
      return createRuntime({
        ...{ store, tools, native, accounts, screenshot, videoStore, fetch, publish },
        codex: { ...codex, bridge: origin },
        managed: managedClient(api),
        getConfig: keys.of,
        saveConfig: keys.save,
        async appearance() {
          const window = getWindow();
          // Only an open window can be asked for its colours. Without one the palette is made from
          // an empty record.
          return palette(window.isOpen() ? ((await window.evaluate(boardColors)) as object) : {});
        },
        surface: surface.route,
        // The clipboard is taken from the host at each request.
        clipboard: (request) => useClipboard(host.clipboard, request),
        async onOpenExternal(address) {
          // An address that can't be parsed throws here as well, so neither that nor another
          // scheme, such as file:, reaches the host.
          if (new URL(address).protocol !== 'https:') throw new Error('Only HTTPS links can be opened.');
          await host.openLink(address);
        },
      });
    },
  });
}

/**
 * Sent to the board's window as text and run there, so it can use nothing from this module. The
 * value of the expression is the answer: for 'surface' it reads the property --canvas-surface, and
 * a property that isn't set gives an empty string.
 */
const boardColors = `(() => {
  const style = getComputedStyle(document.documentElement);
  const color = (name) => style.getPropertyValue('--canvas-' + name).trim();
  return { surface: color('surface'), text: color('text'), accent: color('accent'), bg: color('bg') };
})()`;
