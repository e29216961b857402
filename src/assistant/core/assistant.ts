// The assistant's part of the core: who may use it, what the board's page asks for it, and the conversation that it opens
// when somebody first wants one.

import { type Api, isPassing } from '../../cloud/core/api.ts';
import { ask } from '../../cloud/core/ask.ts';
import type { Session } from '../../cloud/core/session.ts';
import { accountRoutes } from '../../cloud/routes.ts';
import { answer, answerActions, type Handlers } from '../../core/answers.ts';
import { readAcquisitionPolicy } from '../../imports/acquisition-policy.ts';
import { intactAsset } from '../../media/core/intact.ts';
import { once } from '../../model/once.ts';
import { demand } from '../../model/reading.ts';
import { type AssistantActions, assistantMembers, type SurfaceNews, type WorkNews } from '../bridge.ts';
import type { WorkbenchHost } from '../conversation/core/host.ts';
import type { AssistantProgress } from '../imported.ts';
import { Refusal } from '../refusal.ts';
import { assistantRoutes } from '../routes.ts';
import { nativeRequests } from './native.ts';
import type { AssistantCore, AssistantParts } from './parts.ts';
import { providerKeys } from './provider-keys.ts';
import { accountActions } from './sources/accounts.ts';

export type AssistantService = {
  /** While it works, nobody may switch accounts. */
  isBusy(): boolean;
  /** Is this the address of its page? */
  allowsFrame(address: string): boolean;
  /** Ends what is under way, as well as it can. */
  close(): Promise<void>;
};

export function assistantService(parts: AssistantParts): AssistantService {
  const { host, profile, session, getWindow } = parts;
  const { api } = session;
  let opened: WorkbenchHost | undefined;
  /** Files on their way to the board or away from it. */
  let transfers = 0;
  let stopping = new AbortController();

  const tell = (news: AssistantProgress | SurfaceNews | WorkNews) =>
    getWindow().tell(assistantMembers.onAssistantProgress.channel, news);

  /** It is shown, and what waits for the transfer goes on waiting. */
  const progress = (news: AssistantProgress): void => {
    tell(news);
    opened?.progress(news);
    core.native.touch(earlier.run() ?? '');
  };

  const getImports = once(async () => {
    const { startImports } = await import('./imports/start.ts');
    return startImports(parts, {
      progress,
      // Nothing is late while the user looks at files.
      pause() {
        opened?.pause();
        core.native.pause(earlier.run() ?? '');
      },
      resume() {
        opened?.resume();
        core.native.resume(earlier.run() ?? '');
      },
    });
  });

  const core: AssistantCore = {
    ...{ host, profile, api, tell, getImports },
    native: nativeRequests(getWindow),
    keys: providerKeys(profile, host.secrets, fetch),
    getOwner: () => ownerOf(session),
    isConversing: () => opened?.isBusy() === true,
    isTransferring: () => transfers > 0,
    stopTransfer: () => stopping.abort(new Refusal('Stopped.', 'STOPPED')),
  };
  const earlier = parts.earlier(core);

  /** Beside today's conversation. */
  const isWorking = (): boolean => transfers > 0 || !!earlier.run();
  const refuseIf = (holds: boolean): void => demand(!holds, 'Wait for the current Assistant operation.');

  /** One at a time: whoever comes second is refused, and doesn't wait. */
  async function transfer<Result>(work: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
    refuseIf(transfers > 0);
    transfers++;
    stopping = new AbortController();
    try {
      return await work(stopping.signal);
    } finally {
      transfers--;
    }
  }

  const accounts = accountActions(api, host.openLink, () => refuseIf(isWorking()));

  /** All of it is loaded when somebody first wants it. */
  const open = once(async () => {
    const [{ workbenchHost }, imports] = await Promise.all([import('../conversation/core/host.ts'), getImports()]);
    opened = workbenchHost({ ...parts, ...core, accounts, imports, legacyBusy: isWorking });
    return opened;
  });

  const handlers: Handlers<AssistantActions> = {
    ...accounts,
    async 'workbench-capture'() {
      const window = getWindow();
      // Nothing of it is drawn then, and whoever waits for a picture does so in vain.
      if ((await window.bounds()).state === 'minimized')
        throw new Error('The board can’t be seen while its window is minimized. Open the window, and try again.');
      const { captureForModel } = await import('./model-pictures.ts');
      const data = Buffer.from(await captureForModel(await window.capture())).toString('base64');
      return { content: [{ type: 'image', mimeType: 'image/png', data }] };
    },
    async 'workbench-open'() {
      const workbench = await open();
      const { url, runtime } = await workbench.start();
      return { url, detached: await workbench.focusSurface(), work: runtime.work() };
    },
    'workbench-waits': (news) => opened?.progress(news),
    'workbench-context': () => opened?.contextChanged(),
    'workbench-compose': async ({ prompt, email }) => (await open()).compose(prompt, email),
    'import-media': ({ ids, policy, ...options }) =>
      transfer(async (signal) =>
        (await getImports()).import(ids, { ...options, policy: readAcquisitionPolicy(policy), signal }),
      ),
    'dropbox-upload': (asked) =>
      transfer(async (signal) => {
        const { upload } = await import('./sources/upload.ts');
        return upload({ ...asked, api, progress, signal, getAsset: intactAsset });
      }),
  };

  // Whoever has signed out leaves no conversation open. The board's page may ask a good while later.
  session.onChange(
    () =>
      void core.getOwner().then(
        (owner) => opened?.keepFor(owner),
        () => {},
      ),
  );
  answer(assistantMembers.kestleEntitlement, async () => {
    const isAllowed = !!(await session.token()) && (await askEntitled(api));
    await opened?.keepFor(isAllowed ? await core.getOwner() : undefined);
    return isAllowed;
  });
  answerActions(assistantMembers.ai, guarded({ ...earlier.handlers, ...handlers }, api));

  return {
    isBusy: () => isWorking() || core.isConversing(),
    allowsFrame: (address) => opened?.allowsFrame(address) === true,
    close: async () => opened?.close(),
  };
}

/** The service decides, each time anew. Whoever isn't signed in, or can't ask, may not. */
const isEntitled = (api: Api): Promise<boolean> => askEntitled(api).catch(() => false);

/** Fails where the service can't say it now. */
const askEntitled = (api: Api): Promise<boolean> =>
  ask(api, assistantRoutes.status, {}).then(
    ({ owner, kestleAccess }) => owner === true || kestleAccess === true,
    (error) => {
      if (isPassing(error)) throw error;
      return false;
    },
  );

function guarded<Table extends object>(handlers: Table, api: Api): Table {
  const guard =
    (handler: (...args: unknown[]) => unknown) =>
    async (...args: unknown[]) => {
      if (!(await isEntitled(api))) throw new Error('Kestle is not enabled for this account.');
      return handler(...args);
    };
  return Object.fromEntries(Object.entries(handlers).map(([name, handler]) => [name, guard(handler)])) as Table;
}

/** Whose conversations are shown: those of the account, or of this computer where nobody is signed in. */
async function ownerOf(session: Session): Promise<string> {
  if (!(await session.token())) return 'local-device';
  return (await session.accountId()) ?? (await ask(session.api, accountRoutes.me, {})).user.id;
}
