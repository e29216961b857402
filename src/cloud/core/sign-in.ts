// Who is signed in, as Home shows and changes it: by what is stored or in the system's browser, as another account, or with
// another team.

import type { ShowDialog } from '../../chrome/core/message-box.ts';
import { answer, answerActions } from '../../core/answers.ts';
import { spoken } from '../../core/file-failure.ts';
import type { Host, HostWindow, KeyQuestions } from '../../platform/host.ts';
import { homeBridge, sitePageBridge, type Team } from '../home-bridge.ts';
import { accountRoutes, type Identity } from '../routes.ts';
import { signedInAs } from './api.ts';
import { ask } from './ask.ts';
import { type CloudFetch, readAnswer } from './cloud-fetch.ts';
import { type Home, partition } from './home-window.ts';
import { browserSignIn, startPairing } from './pairing.ts';
import { type ChosenAddress, testOrigin } from './service-address.ts';
import type { Session } from './session.ts';
import { steadily } from './steadily.ts';
import { teamDoor } from './team-door.ts';

export type SignInOptions = {
  host: Pick<Host, 'clipboard' | 'openLink' | 'prepareSite' | 'secrets'>;
  session: Session;
  cloudFetch: CloudFetch;
  address: ChosenAddress;
  showDialog: ShowDialog;
  /** Makes the canvas ready for another account. Fails with the reason when it can't be. */
  prepareSwitch(): Promise<void>;
};

const isTestUser = (): boolean => process.env['QUILLFEN_TEST_USER_VIEW'] === '1';
/** In seconds. */
const week = 604_800;

export function homeSignIn(home: Home, options: SignInOptions) {
  const { host, session, cloudFetch, address, showDialog, prepareSwitch } = options;
  const { accounts } = session;
  const door = teamDoor(cloudFetch, address);
  const browser = browserSignIn(
    async () => startPairing(cloudFetch, await address.origin(), door.invited()),
    async ({ code, page }) => {
      home.tell(`In your browser, confirm the matching code: ${code}`);
      home.showCode(code);
      // Its address can still be copied.
      await host.openLink(page).catch(() => {});
    },
  );
  let isChanging = false;

  /** Home, or another page of the service; whoever isn't signed in does that first. */
  async function show(path = '/account'): Promise<void> {
    const token = await session.token();
    if (!token) return void (await home.show('home'));
    // The service answers while the window opens, and then its page is the first that the window shows.
    let hasAnswered = false;
    const known = home.current() ? undefined : askWho(token);
    known?.then(
      ({ ok }) => (hasAnswered = ok),
      () => {},
    );
    const isNew = await home.show('loading', async (window) => {
      if (!hasAnswered || testOrigin()) return;
      await setCookie(window, token);
      await window.load(address.expected() + path).catch(() => {});
    });
    if (isNew) await enter(token, path, known).catch(fail);
  }

  /** The loading page says why Home isn't there, and offers to try again. */
  async function fail(error: unknown): Promise<void> {
    await home.turnTo('loading');
    home.tell(spoken(error));
  }

  /** Signs in with what is stored; interactively, first lets the user do so in the browser. */
  async function connect(isInteractive = false): Promise<void> {
    if (isInteractive && isTestUser()) throw new Error('Test users cannot sign in. Use Return to my account.');
    const { secrets } = host;
    const questions = keyQuestions(async (question) => (await showDialog(home.current(), question)).response === 0);
    if (!(await (isInteractive ? secrets.unlock(questions) : secrets.available()))) throw new Error(noStorage());
    let token = await session.token();
    if (!token) {
      if (!isInteractive) return;
      // What it takes to show the service can be read while the user is in the browser.
      void host.prepareSite(partition).catch(() => {});
      token = await browser.token(home.isClosed());
      if (!token) return;
      await session.keep(token);
      door.forget();
    }
    await enter(token);
    if (isInteractive) await home.current()?.show();
  }

  /** Shows what the account is to see, if the service still knows the token. */
  async function enter(token: string, path = '/account', asked = askWho(token)): Promise<void> {
    const known = await asked;
    if (known.status === 401) return leave();
    const { user } =
      (known.ok && ((await readAnswer(known).catch(() => undefined)) as Partial<Identity> | undefined)) || {};
    if (!user?.id) throw new Error('Sign in again to continue.');
    const arrive = testOrigin() ? home.turnTo('home') : home.visit(path, (window) => setCookie(window, token));
    await Promise.all([session.confirm(user, token), arrive]);
  }

  const setCookie = (window: HostWindow, value: string, expires = week): Promise<void> =>
    window.setCookie({
      ...{ name: '__Host-pn_session', value, expires },
      ...{ path: '/', secure: true, httpOnly: true, sameSite: 'Lax' },
    });

  const askWho = async (token: string, origin = testOrigin()): Promise<Response> =>
    steadily(cloudFetch, (origin ?? (await address.origin())) + accountRoutes.me.path, {
      headers: signedInAs(token),
      longest: 15_000,
    });

  /** Nobody is signed in any more; the account stays among the saved ones. */
  async function leave(): Promise<void> {
    await session.signOut();
    await home.forget();
    await home.turnTo('home');
  }

  /** A sign-in that waits in the browser is for the service before. Whoever was signed in at the new one is again. */
  async function changeTeam(change: () => unknown): Promise<Team> {
    if (home.current()?.shown() !== 'home') throw new Error('Unavailable outside the welcome page.');
    if (isTestUser()) throw new Error('Test users cannot sign in. Use Return to my account.');
    const before = address.team;
    await change();
    browser.stop();
    if (address.team !== before) {
      session.moved();
      if (await session.token()) await connect().catch(fail);
    }
    return door.team();
  }

  answerActions(homeBridge.team, {
    look: door.team,
    join: (link) => changeTeam(() => door.join(String(link))),
    leave: () => changeTeam(door.leave),
    return: () => changeTeam(door.goBack),
    async copyPage() {
      const page = await browser.page();
      if (page) await host.clipboard.write(new Map([['text/plain', page]]));
      return door.team();
    },
  });

  answer(sitePageBridge.accounts, async (action, id) => {
    if (!home.showsBoards()) throw new Error('Unavailable outside Home.');
    const current = session.user()?.id;
    if (action === 'list') return { accounts: await accounts.list(), ...(current && { current }) };
    if (isTestUser()) throw new Error('Use Return to my account to leave test-user view.');
    if (isChanging) throw new Error('Account switch is already in progress.');
    if (!['switch', 'add', 'logout'].includes(action)) throw new Error('Unknown account action.');
    isChanging = true;
    await changeAccount(action, String(id)).finally(() => (isChanging = false));
    return undefined;
  });

  async function changeAccount(action: 'switch' | 'add' | 'logout', id: string): Promise<void> {
    const token = action === 'switch' ? await accounts.token(id) : undefined;
    if (action === 'switch') {
      if (!token) throw new Error('Account is unavailable.');
      if (!(await askWho(token, await address.origin())).ok) throw new Error('This account needs to sign in again.');
    }
    await prepareSwitch();
    const user = session.user();
    if (action === 'logout') {
      // Without a connection it ends by itself in time.
      await ask(session.api, accountRoutes.signOut, {}, { longest: 3000 }).catch(() => {});
      if (user) await accounts.remove(user.id);
    }
    if (!token) {
      await leave();
      // Its answer would wait for the browser, and the page that asked has gone.
      if (action === 'add') void connect(true).catch((error) => home.tell(spoken(error)));
      return;
    }
    await home.forget();
    await session.keep(token);
    await home.turnTo('loading');
    await connect().catch(fail);
  }

  return { show, connect, fail, leave, setCookie };
}

const noStorage = (): string =>
  process.platform === 'win32'
    ? 'Windows secure credential storage is unavailable.'
    : 'Secure account storage unavailable.';

/** `ask` answers whether the user has pressed the first button. */
const keyQuestions = (ask: (question: Parameters<ShowDialog>[1]) => Promise<boolean>): KeyQuestions => ({
  triesAgain: () =>
    ask({
      title: 'Key store can’t be reached',
      message: 'Quillfen’s key is kept in your computer’s key store, which doesn’t answer.',
      detail:
        'Start the key store, or log out of your computer and in again. Until then, Quillfen works without an account.',
      ...{ buttons: ['Try again', 'Cancel'], defaultId: 0, cancelId: 1 },
    }),
  mayStartAnew: () =>
    ask({
      title: 'Encryption key not found',
      message: 'Quillfen’s key can’t be found in your key store.',
      detail:
        'With a new key you can sign in again. Your earlier sign-ins, your conversations with the assistant and your own keys for models can’t be opened any more.',
      ...{ buttons: ['Make a new key', 'Cancel'], defaultId: 1, cancelId: 1 },
    }),
});
