// The assistant's own server and engine with a scripted model, and a board that carries out whatever it is told.

import { randomUUID } from 'node:crypto';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Attachment, OwnerState, StoredConversation } from '../src/assistant/conversation/conversation.ts';
import { pageFiles } from '../src/assistant/conversation/core/page-files.ts';
import type { RuntimeOptions } from '../src/assistant/conversation/core/parts.ts';
import { createRuntime } from '../src/assistant/conversation/core/runtime.ts';
import { startServer } from '../src/assistant/conversation/core/server.ts';
import { createTools } from '../src/assistant/conversation/core/tools/tools.ts';
import type { Publish } from '../src/assistant/conversation/requests.ts';
import type { Native } from '../src/assistant/native.ts';
import type { Allowance } from '../src/assistant/routes.ts';
import type { Fields } from '../src/model/reading.ts';
import { startModel } from './model.ts';

/**
 * Follows from what the function returns, so a new member there is known to the tests at once.
 */
export type AssistantCore = Awaited<ReturnType<typeof startAssistantCore>>;

/** `pages` is the folder with the built page. */
export async function startAssistantCore(pages: string) {
  // The model has to run before the runtime is made, because requests to the provider are sent to
  // its address. At the end it stops last.
  const model = await startModel();
  // Conversations and preferences by owner. They live in memory and are gone with this core.
  const states = new Map<string, OwnerState>();
  // What the tests may change while the core runs. The functions below read these fields when they
  // are called, so a new value counts from the next request on.
  const now = {
    owner: 'mara',
    theme: {} as Record<string, string>,
    clipboard: {} as { text?: string; html?: string; image?: Attachment },
    opened: [] as string[],
    plans: [] as Fields[],
    allowance: {
      ...{ owner: true, kestleAccess: true, configured: true, unlimited: true, remainingPercent: 100 },
      ...{ usedMicrousd: 0, allowanceMicrousd: 0, costNotice: 'Costs are estimates.', members: [], grants: [] },
      settings: { monthlyMicrousd: 0, capabilities: 3, revision: 1 },
    } as Allowance,
    linked: { 'email-link': false, 'dropbox-link': false },
    hasKey: true,
    view: undefined as Fields | undefined,
    isDetached: false,
    isDamaged: false,
  };
  // Gives out the stored object itself, not a copy, so what is changed in it stays changed. An
  // owner who is asked for the first time gets an empty state, which is put into the map for that
  // reason. While isDamaged is set, the call fails with the code for a damaged history.
  const load = async (owner: string): Promise<OwnerState> => {
    if (now.isDamaged) throw Object.assign(new Error('Damaged.'), { code: 'HISTORY_DAMAGED' });
    const state = states.get(owner) ?? { sessions: [], preferences: { approvalMode: 'automatic', paused: false } };
    states.set(owner, state);
    return state;
  };
  // The native side is a function that also has methods, so those are attached to it. The cast is
  // needed because only the parts used here are given.
  const native = Object.assign(
    async (_run: string, _key: string | null, operation: string, args: Fields) => {
      const board = { boardKey: 'halden', revision: 1, data: { boardName: 'Halden collection', items: [] } };
      // Inspecting gives the same board at each call, whatever was executed before. Other
      // operations except execute are answered as if something had been undone.
      if (operation !== 'execute') return { ok: true, value: operation === 'inspect' ? board : { undone: true } };
      // A plan is noted for the test to look at and changes nothing on the board. The guard for
      // undoing is new each time.
      now.plans.push(args['plan'] as Fields);
      return { ok: true, value: { executed: true, result: 'Done.', undoGuard: randomUUID() } };
    },
    { touch() {}, pause() {}, resume() {} },
  ) as unknown as Native;
  /** The view goes from one page to the next, once. */
  function move({ action, view }: Fields): Fields {
    // Any action but "state" leaves a view to be fetched, and the page counts as detached only
    // after "popout".
    if (action !== 'state') {
      Object.assign(now, { view, isDetached: action === 'popout' });
      return {};
    }
    // The view is left out when there is none. After a popout with view V, the first "state" gives
    // V and detached true; the second gives detached true alone, because the view is cleared below
    // and isDetached is not.
    const given = { ...(now.view && { view: now.view }), detached: now.isDetached };
    now.view = undefined;
    return given;
  }
  // Has no value until startServer has createRuntime called. That is why the result below wraps it
  // in a function, which looks it up at the time of the call.
  let publish: Publish;

  const workbench = await startServer({
    async listen(answer) {
      // Port 0 lets the system choose a free one, so several cores can run side by side. The
      // number is known only once the server listens, hence the wait.
      const server = createServer(answer);
      await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
      const close = async () => {
        // Closing waits for the connections that are still open, and a page that listens for news
        // could hold one for long. They are cut first.
        server.closeAllConnections();
        await new Promise((done) => server.close(done));
      };
      return { port: (server.address() as AddressInfo).port, close };
    },
    page: await pageFiles(pages),
    // Asked anew at each call, so a test changes the user by setting now.owner.
    getOwner: async () => now.owner,
    native,
    async createRuntime(served) {
      publish = served.publish;
      const store: RuntimeOptions['store'] = {
        load,
        // Nothing needs writing, because the sessions handed out are the ones in the map.
        save: async () => {},
        // An unknown id is an error and not an empty conversation. It is sought among those of
        // this owner alone.
        async get(owner, id) {
          const session = (await load(owner)).sessions.find((each) => each.id === id);
          if (!session) throw new Error('This conversation is no longer there.');
          return session;
        },
        // Ends the damage and leaves the states in the map, so the former conversations can be
        // loaded again.
        async beginAnew() {
          now.isDamaged = false;
        },
        async create(owner, boardKey) {
          const time = { created: Date.now(), updated: Date.now() };
          const session = { id: randomUUID(), boardKey, title: 'New conversation', messages: [], ...time };
          // The newest goes to the front, so the list runs from new to old.
          (await load(owner)).sessions.unshift(session);
          return session;
        },
      };
      const getOwner = async () => now.owner;
      const tools = createTools({ native, getOwner, legacyBusy: () => false } as Parameters<typeof createTools>[0]);
      const runtime = await createRuntime({
        ...{ store, tools, native, ...served },
        accounts: {
          'email-status': async () => ({ linked: now.linked['email-link'], email: 'mara@mail.example' }),
          'dropbox-status': async () => ({ linked: now.linked['dropbox-link'], email: 'mara@studio.example' }),
          'email-link': async () => void (now.linked['email-link'] = true),
          'dropbox-link': async () => void (now.linked['dropbox-link'] = true),
          'email-unlink': async () => void (now.linked['email-link'] = false),
          'dropbox-unlink': async () => void (now.linked['dropbox-link'] = false),
        },
        managed: {
          narrowEnabled: false,
          // So it takes the user's own key.
          status: async () => ({ ...now.allowance, configured: false }),
          // Fails with the reason that the test has set, read at the moment of the call.
          response: async () => Promise.reject(new Error(now.allowance.missing)),
        },
        // With hasKey off, or for another provider, the configuration is empty, as for a user who
        // has entered no key.
        getConfig: async (provider: string) =>
          provider === 'openai' && now.hasKey ? { key: 'k', model: 'scripted' } : {},
        // Only the last part of the path is kept: a request to /v1/responses goes to /responses at
        // the scripted model. Host and query are dropped, so nothing reaches the provider.
        fetch: (url: URL, init: RequestInit) => fetch(`${model.address}/${url.pathname.split('/').at(-1)}`, init),
        appearance: async () => now.theme,
        async clipboard(request: { action: string; text?: string }) {
          // Writing replaces the whole clipboard, so an image or HTML from before does not stay
          // beside a new text.
          if (request.action === 'write') now.clipboard = request;
          return request.action === 'write' ? {} : now.clipboard;
        },
        // The address is noted and not opened.
        onOpenExternal: async (address: string) => void now.opened.push(address),
      } as unknown as RuntimeOptions);
      // The place of the view is answered here by move, which does not look at the owner. Other
      // requests go to the real runtime.
      const route: typeof runtime.route = async (owner, name, body) =>
        name === 'surface' ? move(body) : runtime.route(owner, name, body);
      return { ...runtime, route };
    },
  });

  return {
    ...{ model, now, url: workbench.url },
    publish: ((owner, type, data) => publish(owner, type, data)) as Publish,
    // The default is worked out at each call, so it follows a change of owner. It rejects while
    // the history is set to damaged.
    conversations: async (owner = now.owner): Promise<StoredConversation[]> => (await load(owner)).sessions,
    async stop(): Promise<void> {
      // The server goes first, so no request is still on its way to the model when that stops.
      await workbench.close();
      await model.stop();
    },
  };
}
